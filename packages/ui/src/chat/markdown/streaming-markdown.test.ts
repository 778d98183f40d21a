/*
 * Checks the two steps that turn a text part into the Markdown to render: withholding an
 * unfinished end while it streams, and bracketing link destinations with spaces. Each step has a
 * table of texts that change and one of texts that must come back as they are.
 */
import { expect, test } from "vitest";
import { bracketSpacedLinkDestinations, safeStreamingMarkdown } from "./streaming-markdown.ts";

test.each([
  ["See [the report](docs/rep", "See "],
  ["See [the report]", "See "],
  ["![alt](img.png", "!"],
  ["[a](<b c>", ""],
  ["[a](<b) c", ""],
  ["[a](b (c)", ""],
  ["[a](b\\)", ""],
  ["Visit https://e", "Visit "],
  ["see [x](y) WWW.e", "see [x](y) "],
  ["This is **bold", "This is "],
  ["[a](b) ***x", "[a](b) "],
  ["x __init", "x "],
  ["Use `code", "Use "],
  ["Use `a` and `b", "Use `a` and "],
  ["```\ncode\n```\nThen [a](b", "```\ncode\n```\nThen "],
  ["~~~\n[x](y", "~~~\n"],
])("while %j streams, %j is shown", (text, shown) => {
  expect(safeStreamingMarkdown(text, true)).toBe(shown);
  expect(safeStreamingMarkdown(text, false)).toBe(text);
});

// In "****x" the two pairs of asterisks make an even count, so none is open. A cut before the last
// line break is ignored.
test.each([
  "See [the report",
  "See [1] and",
  "[a](<b c>)",
  "[a](b (c))",
  "[a](https://example.com)",
  "Visit https://example.com today",
  "Visit https://",
  "This is ** not",
  "[a](b) ****x",
  "foo__bar",
  "Use `**` here",
  "Line one **bold\nline two",
  "**a\n",
  "```\n[x](y",
])("nothing is withheld from %j", (text) => {
  expect(safeStreamingMarkdown(text, true)).toBe(text);
});

// A quoted title stays outside the brackets, while one in parentheses after a spaced path becomes
// part of the path.
test.each([
  ["[R](docs/My Report.pdf#page=2&block=ab)", "[R](<docs/My Report.pdf#page=2&block=ab>)"],
  ["![p](my pic.png)", "![p](<my pic.png>)"],
  ["[a]( My File.pdf )", "[a](<My File.pdf>)"],
  ['[a](My File.pdf "T")', '[a](<My File.pdf> "T")'],
  ["[a](My File.pdf  'T')", "[a](<My File.pdf> 'T')"],
  ["[a](My File.pdf (T))", "[a](<My File.pdf (T)>)"],
  ["[a](x y)\n\n[b](z w)", "[a](<x y>)\n\n[b](<z w>)"],
  ["````\n```\n[a](x y)\n````\n[a](x y)", "````\n```\n[a](x y)\n````\n[a](<x y>)"],
])("%j is repaired to %j", (text, repaired) => {
  expect(bracketSpacedLinkDestinations(text)).toBe(repaired);
});

// A colon before any "#" rules out a repair, as does a fragment that doesn't begin with letters
// and "=".
test.each([
  '[a](file.pdf "A title")',
  "[a](file.pdf (A title))",
  "[a](<x y>)",
  "[a](mailto:x y)",
  "[a](C:\\My Files\\a.pdf)",
  "[a](My File.pdf#Section 2)",
  "[a](x y#1=2)",
  "`[a](x y)`",
  "~~~\n[a](x y)\n~~~",
  "\\[a](x y)",
  "[a\n \nb](x y)",
  "[a](x\ny)",
])("%j needs no repair", (text) => {
  expect(bracketSpacedLinkDestinations(text)).toBe(text);
});
