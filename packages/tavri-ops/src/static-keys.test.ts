/*
 * Checks that a key counts only when its variable holds a non-empty text, and that a key set for
 * one product is not handed out for the other.
 */
import { expect, test } from "vitest";
import { hasStaticTavriKey, staticKey } from "./static-keys.ts";

test.each([
  [{}, false],
  [{ VELTRANE_TAVRI_PROCESSOR_API_KEY: "", VELTRANE_TAVRI_EXTRACTION_API_KEY: "" }, false],
  [{ VELTRANE_TAVRI_PROCESSOR_API_KEY: "key" }, true],
  [{ VELTRANE_TAVRI_EXTRACTION_API_KEY: "key" }, true],
])("%o: %s", (env, hasKey) => {
  expect(hasStaticTavriKey(env)).toBe(hasKey);
});

test("each product has its own key", () => {
  const env = { VELTRANE_TAVRI_EXTRACTION_API_KEY: "key" };
  expect([staticKey(env, "extraction"), staticKey(env, "processor")]).toEqual(["key", undefined]);
});
