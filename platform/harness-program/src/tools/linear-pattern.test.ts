import { expect, test } from "vitest";
import { pathPattern } from "./linear-pattern.ts";

const PATHS = ["a.md", "b.pdf", "notes/a.md", "notes/2024/c (1).pdf", "notes/2024/{d}.txt"];

test.each([
  ["**/*", PATHS],
  ["*.md", ["a.md", "notes/a.md"]],
  ["./notes/*.md", ["notes/a.md"]],
  ["notes/**/*.{pdf,md}", ["notes/a.md", "notes/2024/c (1).pdf"]],
  ["**/2024/**", ["notes/2024/c (1).pdf", "notes/2024/{d}.txt"]],
  ["?.[mp]d*", ["a.md", "b.pdf", "notes/a.md"]],
  ["[!a].*", ["b.pdf"]],
  ["c (1).pdf", ["notes/2024/c (1).pdf"]],
  ["{d*", ["notes/2024/{d}.txt"]],
  ["*é😀.x", []],
  ["a", []],
  ["notes", []],
])("finds by %s", (pattern, found) => {
  expect(PATHS.filter(pathPattern(pattern))).toEqual(found);
});

test("no pattern holds up the process", () => {
  expect(pathPattern(`${"*a".repeat(30)}b`)("a".repeat(250))).toBe(false);
});
