/*
 * Covers both kinds of build from a test run that has none of the constants: `BUILD_INFO` shows
 * the development case, and the packaged case is reached by calling the parsers directly.
 */
import { expect, test } from "vitest";
import { BUILD_INFO, parseBakedBuildInfo, parseBakedConfig } from "./build-info.ts";

test("a build without constants is a development build", () => {
  expect(BUILD_INFO).toEqual({ mode: "dev", packCommit: null, buildDate: null });
  expect(parseBakedConfig(undefined)).toBeNull();
});

test("a packaged build names its commit and date, or fails", () => {
  // A null commit is a valid value, while undefined means that the constant was never baked in.
  expect(parseBakedBuildInfo(null, "2026-01-02")).toEqual({
    mode: "packaged",
    packCommit: null,
    buildDate: "2026-01-02",
  });
  expect(() => parseBakedBuildInfo("abc", undefined)).toThrow("must --define all three together");
});

test("baked configuration keeps the path and text of each file", () => {
  expect(parseBakedConfig('[{"rel":"AGENTS.md","content":"Hi","mode":1}]')).toEqual([
    { rel: "AGENTS.md", content: "Hi" },
  ]);
});

// Each row fails one check later than the row before: JSON syntax, array, object, field types.
test.each([
  ["{", "__HARNESS_BAKED_CONFIG__ is not valid JSON: "],
  ["{}", "__HARNESS_BAKED_CONFIG__ must be a JSON array of { rel, content }"],
  ["[null]", "__HARNESS_BAKED_CONFIG__[0] must be an object with rel/content"],
  ['[{"rel":1}]', "__HARNESS_BAKED_CONFIG__[0] must be { rel: string, content: string }"],
])("baked configuration %s is refused", (raw, message) => {
  expect(() => parseBakedConfig(raw)).toThrow(`build-info: ${message}`);
});
