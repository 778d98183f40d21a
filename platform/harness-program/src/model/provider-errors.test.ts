import { expect, test } from "vitest";
import { readableError } from "./provider-errors.ts";

test.each([
  ['Gateway API error (402): {"error":{"message":"No credits left."}}', "No credits left."],
  ['400: {"message":"The model is not loaded."}', "The model is not loaded."],
  [
    '401 {"type":"error","error":{"type":"authentication_error","message":"invalid x-api-key"}}',
    "invalid x-api-key",
  ],
  ['{"type":"error","error":{"type":"overloaded_error","message":"Overloaded"}}', "Overloaded"],
  [
    '{"detail":"Unauthorized"}',
    "The sign-in is no longer valid. Sign in to the provider again in the settings.",
  ],
  ["502: <html>", "502: <html>"],
  ["502 <html><head><title>502 Bad Gateway</title></head><body>…</body></html>", "502 Bad Gateway"],
  ["fetch failed", "fetch failed"],
  ["Connection error.: connect ECONNREFUSED", "Connection error: connect ECONNREFUSED"],
])("%s is shown as %s", (reported, shown) => {
  expect(readableError(reported)).toBe(shown);
});
