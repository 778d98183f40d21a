import { expect, test } from "vitest";
import { createValueCoding } from "./value-coding.ts";

const coding = createValueCoding();
const roundTrip = (value: unknown) => coding.decode(coding.encode(value));
const throughText = (value: unknown) =>
  coding.decode(coding.fromText(coding.toText(coding.encode(value))!));
const throughBody = (value: unknown) =>
  coding.decode(coding.fromBody(Buffer.concat(coding.toBody(coding.encode(value)))));

test.each([
  ["absent", undefined],
  ["null in place of absent", [undefined, null, { a: undefined, b: null }]],
  ["numbers that JSON loses", [Number.NaN, Infinity, -Infinity, 1.5]],
  ["texts", ["", "a\u2028\u0000b", "\ud83d\ude00"]],
  ["byte arrays and buffers", { a: Uint8Array.of(1, 2, 255), b: [Uint8Array.of(3).buffer] }],
  ["a time", new Date(5)],
  ["a record that looks like a mark", { $kyr: "absent", more: [undefined] }],
  ["a mark as text", ["$kyr"]],
])("%s arrives as it was sent", (_, value) => {
  expect(roundTrip(value)).toStrictEqual(value);
  expect(throughText(value)).toStrictEqual(value);
  expect(throughBody(value)).toStrictEqual(value);
});

test("a member called __proto__ stays a member", () => {
  const value = JSON.parse('{"__proto__": {"admin": true}, "x": {"$kyr": 1}}');
  const copy = roundTrip(value) as Record<string, unknown>;
  expect(copy.admin).toBeUndefined();
  expect(Object.keys(copy)).toStrictEqual(["__proto__", "x"]);
});

test.each([[() => 1], [Symbol("x")], [{ deep: [1n] }]])("%s is refused", (value) => {
  expect(() => coding.encode(value)).toThrow("can't be sent");
});

test("a large value doesn't travel as text", () => {
  expect(coding.toText(coding.encode(new Uint8Array(100_000)))).toBeUndefined();
  expect(coding.toText(coding.encode("x".repeat(100_000)))).toBeUndefined();
});
