import { expect, test } from "vitest";
import { readableError } from "./provider-errors.ts";

test.each([
  ['Gateway API error (402): {"error":{"message":"No credits left."}}', "No credits left."],
  ['400: {"message":"The model is not loaded."}', "The model is not loaded."],
  ["502: <html>", "502: <html>"],
  ["fetch failed", "fetch failed"],
  ["Connection error.: connect ECONNREFUSED", "Connection error: connect ECONNREFUSED"],
])("%s is shown as %s", (reported, shown) => {
  expect(readableError(reported)).toBe(shown);
});
