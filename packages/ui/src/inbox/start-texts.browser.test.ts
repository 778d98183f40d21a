/*
 * Pins the wording and the rounding limits of the small labels around the inbox: job titles, ages,
 * sizes, a folder's last use and file counts. The inputs sit on both sides of a limit, so a
 * shifted comparison or another way of rounding fails here.
 */
import { expect, test } from "vitest";
import { fileCountLabel, lastUsedLabel } from "../files/recent-desk.tsx";
import { relativeTime, sizeLabel } from "./session-row.tsx";
import { deriveJobTitle } from "./start-state.ts";

// The title limit counts UTF-16 units. In the third case 78 letters, an emoji of two units and "y"
// make 81, the cut at 79 splits the emoji, and the leftover half is dropped.
test.each([
  ["x".repeat(80), "x".repeat(80)],
  ["x".repeat(81), `${"x".repeat(79)}…`],
  [`${"x".repeat(78)}😀y`, `${"x".repeat(78)}…`],
  ["\n one\r\ntwo", "one\r"],
])("the title of %j", (request, title) => {
  expect(deriveJobTitle(request)).toBe(title);
});

test.each([
  [-60, "just now"],
  [29, "just now"],
  [30, "1 min ago"],
  [59.5 * 60, "1 h ago"],
  [23.5 * 3600, "yesterday"],
  [35 * 3600, "yesterday"],
  [36 * 3600, "2 days ago"],
])("a conversation of %d seconds ago is from %s", (seconds, age) => {
  expect(relativeTime(0, seconds * 1000)).toBe(age);
});

test("sizes are decimal, and never nothing", () => {
  const labels = [0, 1499, 1500, 999_500, 12_345_678].map(sizeLabel);
  expect(labels).toEqual(["1 KB", "1 KB", "2 KB", "1000 KB", "12.3 MB"]);
});

test("a folder's last use counts calendar days", () => {
  // Two minutes lie between 23:59 and 00:01, yet the label must already say "yesterday".
  const used = new Date(2026, 2, 20, 23, 59);
  const labelAfter = (days: number) => lastUsedLabel(+used, +new Date(2026, 2, 20 + days, 0, 1));
  expect([0, 1, 6, 7, 13, 14].map(labelAfter)).toEqual([
    ...["today", "yesterday", "6 days ago", "last week", "last week"],
    used.toLocaleDateString(),
  ]);
});

test.each([
  [0, false, "No files"],
  [0, true, "0+ files"],
  [1, true, "1+ files"],
  [1204, false, "1,204 files"],
])("a folder of %d files, truncated %s, has %s", (count, truncated, label) => {
  expect(fileCountLabel(count, truncated)).toBe(label);
});
