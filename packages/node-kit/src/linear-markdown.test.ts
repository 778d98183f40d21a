/*
 * Parses Markdown with and without the extension to compare the trees, then checks when its count
 * of marks stops the parser. The count belongs to one paragraph and may not pass 2000. So the
 * failing texts gather their marks in one paragraph, while the passing ones spread them over
 * blocks, close them or place them where they count little.
 */
import { fromMarkdown } from "mdast-util-from-markdown";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { gfm } from "micromark-extension-gfm";
import type { Extension } from "micromark-util-types";
import { expect, test } from "vitest";
import { LINEAR_MARKDOWN } from "./linear-markdown.ts";

function parse(markdown: string, ...more: Extension[]) {
  return fromMarkdown(markdown, {
    extensions: [gfm(), ...more],
    mdastExtensions: [gfmFromMarkdown()],
  });
}

test.each([
  "Who has signed [the **new** lease](a.pdf#page=1)? Both! See ![it](b.png).",
  "Write to anna_b@example.com, www.example.com or https://example.com/_a_ now",
  "Stray ] and [ and < and & and \\ marks, &amp; a snake_case ~~word~~",
  "A hard break  \nand a soft one \n\tafter a tab",
  "- [x] done[^note]\n\n[^note]: with `code` 😀",
  "| a b | c |\n|-|-|\n| one *two* | [ref] |\n\n[ref]: a.pdf",
])("the tree and its positions stay the same: %j", (markdown) => {
  expect(parse(markdown, LINEAR_MARKDOWN)).toEqual(parse(markdown));
});

/**
 * Both `*` and `_` count here, which makes 800 marks a row: three rows in one paragraph reach
 * 2400, while a list item or table cell of its own stays at 800.
 */
const marks = "*a_ ".repeat(400);
const rows = (start: string) => `${start}${marks}\n`.repeat(15);

// Five runs of 500 stars make 2500. An unclosed `<!`, `<?` or `](` counts 20, so the 101st of them
// passes 2000.
test.each([
  ["lines with a no-break space", rows("x\n\u00A0\n")],
  ["numbers that start no list", `x\n${rows("2. ")}`],
  ["bars of no table", `| a |\n|-|-|\n${rows("| ")}`],
  ["long runs", `x\n${`| ${"*".repeat(500)}a\n`.repeat(5)}`],
  ["closing brackets", "a] ".repeat(3000)],
  ["comments without an end", `x ${"<!-- a ".repeat(3000)}`],
  ["instructions without an end", `x ${"<? a ".repeat(3000)}`],
  ["titles without an end", "[](a (b ".repeat(3000)],
])("the parser stops at thousands of open marks in one paragraph: %s", (_, markdown) => {
  expect(() => parse(markdown, LINEAR_MARKDOWN)).toThrow("too intricate");
});

// A run before a space, a line end or the end of the text counts once, even with a million tildes,
// and `<` before a space counts nothing.
test.each([
  ["a list", rows("- ")],
  ["a table", `| a | b |\n|-|-|\n${rows("| ")}`],
  ["links", "[1](a.pdf#page=1) ".repeat(3000)],
  ["a form to fill in", `Name: ${"_".repeat(40)}\n`.repeat(100)],
  ["one long run", `x ${"~".repeat(1_000_000)}`],
  ["comments", `x ${"<!-- a --> ".repeat(3000)}`],
  ["signs for less", "a < b ".repeat(3000)],
])("the parser reads any number of marks in the parts of %s", (_, markdown) => {
  expect(() => parse(markdown, LINEAR_MARKDOWN)).not.toThrow();
});
