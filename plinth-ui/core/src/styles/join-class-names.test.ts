/*
 * Checks how mixed parts become one class text: nesting is flattened, duplicates stay, and values
 * without a name vanish, even truthy ones like 7.
 */
import { expect, test } from "vitest";
import { joinClassNames } from "./join-class-names.ts";

test.each<[unknown[], string]>([
  [["a", null, { b: true, c: false }, ["d", "e"]], "a b d e"],
  [["a b", "a"], "a b a"],
  [["a", ["b", [{ c: 1 }]]], "a b c"],
  [[], ""],
  [[false, null, undefined, 0, Number.NaN, ""], ""],
  [[true, 7, () => "a"], ""],
])("%j gives %j", (parts, expected) => {
  expect(joinClassNames(...parts)).toBe(expected);
});
