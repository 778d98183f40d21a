/*
 * Runs both compilers on small inputs and compares what they find with exact lists. Content
 * patterns are judged by the text between the offsets that a finder yields, globs by which paths
 * of one shared list they let through. The rows stand mostly where RE2 alone would differ: other
 * spaces, letters beyond a to z, accents and escapes.
 */
import { expect, test } from "vitest";
import { linearPattern, pathPattern } from "./linear-pattern.ts";

/**
 * Cuts from the text as given, not from the copy that is searched, so a replacement that changed
 * the length would show up as a shifted slice.
 */
const matchesIn = (text: string, pattern: string, ignoreCase = true) =>
  Array.from(linearPattern(pattern, ignoreCase)(text), ([start, end]) => text.slice(start, end));

test.each([
  [String.raw`\bdeposit\b`, "No deposits. The Deposit is due.", ["Deposit"]],
  [
    "notice.{0,50}thirty days",
    "A notice of at least thirty days.",
    ["notice of at least thirty days"],
  ],
  [String.raw`§\s?12`, "§\u00a012 and § 12", ["§\u00a012", "§ 12"]],
  ["v Praze", "V\u00a0Praze", ["V\u00a0Praze"]],
  ["istanbul", "İstanbul", ["İstanbul"]],
  [String.raw`m\w+ller|[\w.-]+@x`, "Müller, jörg.ä@x", ["Müller", "jörg.ä@x"]],
  [String.raw`\p{Lu}\p{Greek}+`, "ο Λόγος", ["Λόγος"]],
  [
    String.raw`caf\u00e9|[\§\u20ac]|\u002E|\\u0041`,
    "café §€. \\u0041",
    ["café", "§", "€", ".", "\\u0041"],
  ],
  ["(?<=EUR )[0-9,]+", "EUR 1,200", ["1,200"]],
  ["(?P<year>20[0-9]{2})|x*", "b2024", ["", "2024", ""]],
])("%s finds its matches in “%s”", (pattern, text, matches) => {
  expect(matchesIn(text, pattern)).toEqual(matches);
});

test("capital letters count when they are to match, and also within one pattern", () => {
  expect(matchesIn("Rent, rent", "rent", false)).toEqual(["rent"]);
  // The flag inside the pattern wins over the `false` that is passed.
  expect(matchesIn("Rent, rent", "(?i)rent", false)).toEqual(["Rent", "rent"]);
});

test.each([
  [String.raw`(a)\1`, "invalid escape sequence: `\\1`"],
  ["a(?!b)", "no lookahead"],
  [String.raw`\b\u0434`, "works only beside the letters a to z"],
  [String.raw`\bдоговор\b`, "works only beside the letters a to z"],
])("%s is refused with a reason", (pattern, reason) => {
  expect(() => linearPattern(pattern, true)).toThrow(reason);
});

const PATHS = ["a.md", "b.pdf", "notes/a.md", "notes/2024/c (1).pdf", "notes/2024/{d}.txt"];

// A glob must cover whole names up to the end of the path. So `*.md` finds `notes/a.md` in its
// folder, while `a` and `notes` find nothing. A brace that is never closed, as in `{d*`, stands
// for itself.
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

test("finds a name however its accents are encoded", () => {
  expect(pathPattern("Über?icht*")("Übersicht.md".normalize("NFD"))).toBe(true);
  expect(pathPattern("Ü*".normalize("NFD"))("Übersicht.md")).toBe(true);
});

// A matcher that backtracks would try a huge number of ways to share 250 letters among 30 stars
// before it gave up on the final "b".
test("no pattern holds up the process", () => {
  expect(pathPattern(`${"*a".repeat(30)}b`)("a".repeat(250))).toBe(false);
});
