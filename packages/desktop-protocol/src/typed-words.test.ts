/*
 * Checks that a change between two texts is minimal and reproduces the second, and that merging
 * two writers' versions of one base keeps the words of both.
 */
import { expect, test } from "vitest";
import { changeBetween, mergedText, withChange } from "./typed-words.ts";

test.each([
  ["", "a"],
  ["aaa", "aa"],
  ["one two", "one, two"],
  ["😀", "😁"],
  ["long ".repeat(9), ""],
])("the change from %j to %j is small and leads there", (before, after) => {
  const change = changeBetween(before, after);
  // The change goes through JSON because it has to survive as plain data, even when it holds half
  // a surrogate pair.
  expect(withChange(before, JSON.parse(JSON.stringify(change)))).toBe(after);
  // The two emoji share their first UTF-16 unit, so one unit is removed and one inserted, making
  // 2.
  expect(change.removed + change.inserted.length).toBe(
    before === "" || after === "" ? before.length + after.length : before === "😀" ? 2 : 1,
  );
});

// In "both went on", both insert at 2; mine moves behind their one character, to 3, giving "abYX".
// Overlapping changes replace their joint range, 1 to 4, with "Y" then "X".
test.each([
  ["typed before the kept text was known", "", "new", "kept", "kept\n\nnew"],
  ["an unsent message returned meanwhile", "and", "and so", "Why?\n\nand", "Why?\n\nand so"],
  ["a blank was typed there", "", "", " ", " "],
  ["both went on", "ab", "abX", "abY", "abYX"],
  ["mine is earlier", "a b", "a1 b", "a b2", "a1 b2"],
  ["mine is later", "a b", "a b2", "a1 b", "a1 b2"],
  ["neighbours were replaced", "abc", "aXc", "abY", "aXY"],
  ["sent here, gone on there", "sent", "", "sent more", " more"],
  ["the same change", "ab", "abc", "abc", "abc"],
  ["overlapping changes", "abcd", "aXd", "abY", "aYX"],
])("two writers: %s", (_, base, mine, theirs, merged) => {
  expect(mergedText(base, mine, theirs)).toBe(merged);
});
