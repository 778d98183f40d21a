/*
 * Checks that `describeError` gives a text for any value, including objects that JSON or `String`
 * can't convert.
 */
import { expect, test } from "vitest";
import { describeError } from "./errors.ts";

const circular: Record<string, unknown> = {};
// The self-reference makes `JSON.stringify` throw, which forces the fallback to the default text.
circular.self = circular;

test.each([
  [new TypeError("bad"), "bad"],
  ["text", "text"],
  [null, "null"],
  [undefined, "undefined"],
  [7, "7"],
  [{ code: 1 }, '{"code":1}'],
  [{}, "[object Object]"],
  [circular, "[object Object]"],
  [Object.create(null), "[object Object]"],
])("%o reads %j", (value, text) => {
  expect(describeError(value)).toBe(text);
});
