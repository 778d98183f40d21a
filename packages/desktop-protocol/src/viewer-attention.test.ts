/*
 * Checks how a page's report of the person's attention is cut to the text budget, cleared of
 * malformed parts and judged empty or not.
 */
import { expect, test } from "vitest";
import { hasAttention, parseAttention } from "./viewer-attention.ts";

const text = (length: number) => "x".repeat(length);

// Exactly 600 characters are still whole; 601 are cut. A page's own truncated flag survives even
// for a short text, and the string "2" costs only that index.
test.each([
  [{ text: text(600) }, { text: text(600), truncated: false }],
  [{ text: text(601) }, { text: text(600), truncated: true }],
  [
    { text: "short", truncated: true, startPageIndex: 2, endPageIndex: "2" },
    { text: "short", truncated: true, startPageIndex: 2 },
  ],
])("a selection is cut to the budget: %#", (selection, expected) => {
  expect(parseAttention({ selection })).toEqual({ selection: expected });
});

test("a malformed part is left out, the others stay", () => {
  const cursor = { line: 3, column: 1 };
  const annotation = { kind: "note", pageIndex: 0 };
  // The strict comparison also fails on members that are present but undefined, so dropped parts
  // must be missing altogether.
  expect(
    parseAttention({
      selection: { text: "" },
      cursor,
      annotation: { ...annotation, contents: { text: "" } },
      tool: 7,
    }),
  ).toStrictEqual({ cursor, annotation });
});

test.each([null, "selection", undefined])("%j is no attention", (value) => {
  expect(parseAttention(value)).toBeNull();
  expect(hasAttention(parseAttention(value))).toBe(false);
});

test("an attention without parts counts as none", () => {
  expect(hasAttention(parseAttention({}))).toBe(false);
  expect(hasAttention(parseAttention({ tool: "highlighter" }))).toBe(true);
});
