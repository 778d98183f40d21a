/*
 * Checks that cutting a text into sections leaves its Markdown meaning intact. Short texts are
 * parsed both whole and by section, and the blocks are compared. Overlong blocks are cut inside,
 * where a piece may repeat an opening such as a table head, so those tests compare the kind of
 * block and the text after the opening.
 */
import { fromMarkdown } from "mdast-util-from-markdown";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { gfm } from "micromark-extension-gfm";
import { expect, test } from "vitest";
import { markdownSections } from "./markdown-sections.ts";

/** The top-level blocks of a text, with their content and their places in the whole. */
function blocksOf(markdown: string, offset = 0) {
  const tree = fromMarkdown(markdown, {
    extensions: [gfm()],
    mdastExtensions: [gfmFromMarkdown()],
  });
  // Positions inside a block are dropped, since they count from the start of the parsed text and
  // would differ between a section and the whole. The outer start and end are shifted by the
  // offset instead.
  return tree.children.map(({ position, ...block }) => ({
    start: offset + position!.start.offset!,
    end: offset + position!.end.offset!,
    block: JSON.stringify(block, (key, value) => (key === "position" ? undefined : value)),
  }));
}

// The number is the count of sections, which can be lower than that of blocks, as one section may
// hold several.
test.each([
  [
    "paragraphs and headings",
    "One.\ntwo\n\n# Head\n\nÜber\n===\n \t\n**Three** [1](a.pdf#page=1).",
    4,
  ],
  ["a list whose items are apart", "- One\n\n  more\n\n- Two\n\n1. Three\n\nAfter.\n\n2) Four", 2],
  ["a quotation and a table", "> One\n\nTwo\n\n| a | b |\n|---|---|\n| c | d |\n\nThree", 3],
  ["a fenced block", "One\n\n~~~md\nTwo\n\nThree\n~~~\n\nFour\n\n```\nFive\n\nSix", 2],
  ["a fenced block in a list", "- One\n\n  ```\n  Two\n\n  Three\n  ```\n\nFour", 2],
  ["code by indentation", "One\n\n    two\n\n    Three\n\nFour", 2],
  [
    "a definition for the whole text",
    "See [one] and [^1].\n\nTwo\n\n[one]: a.pdf\n\n[^1]: Three",
    1,
  ],
  ["brackets before a colon that define nothing", "`a[i]: n`, **[Party A]:**\n\nTwo", 2],
  ["a definition in a list and one over two lines", "[a] [b\nc]\n\nTwo\n\n- [b\n  c]: d", 1],
  ["a comment with blank lines", "One\n\n<!-- two\n\nThree -->\n\nFour", 1],
  ["nothing", "", 1],
])("%s: its sections give the same blocks as the whole", (_, markdown, count) => {
  const sections = markdownSections(markdown);
  expect(sections).toHaveLength(count);
  expect(sections.map(({ text }) => text).join("")).toBe(markdown);
  expect(sections.flatMap(({ text, offset }) => blocksOf(text, offset))).toEqual(
    blocksOf(markdown),
  );
});

/**
 * At five marks for a line end and four characters for a mark, 3000 line ends weigh 60,000, well
 * over the limit of 20,000. The paragraph, joined by spaces, gets past it with 25,889 characters.
 */
const lines = (line: (index: number) => string) => Array.from({ length: 3000 }, (_, n) => line(n));

test("a long list after a table is cut as a list", () => {
  const table = `| a | b | c |\n|---|---|---|\n${"| 1 | 2 | 3 |\n".repeat(30)}`;
  const [first, ...later] = markdownSections(`${table}${"- One\n".repeat(5000)}`);
  expect(first!.text).toContain(table);
  // A table head repeated by mistake would show up in these six characters, and so would a doubled
  // list marker.
  expect(later.map(({ text }) => text.slice(0, 6))).toEqual(later.map(() => "- One\n"));
});

test.each([
  ["a paragraph", "", lines((n) => `word${n}`).join(" "), "paragraph"],
  ["a list", "", lines((n) => `- One ${n}\n  - two`).join("\n"), "list"],
  ["code", "~~~~js\n", lines((n) => `~~~ ${n}\n\n  - x`).join("\n"), "code"],
  ["a table", "| [a](b.pdf) | c |\n|---|:-:|\n", lines((n) => `| d | ${n} |`).join("\n"), "table"],
])("%s without an end is cut, and each piece is read as what it was", (_, head, body, type) => {
  const sections = markdownSections(head + body);
  // The limit of 20,000 holds for the new text alone; the repeated opening comes on top.
  expect(Math.max(...sections.map(({ text }) => text.length))).toBeLessThan(21_000);
  expect(
    sections.flatMap(({ text }) => blocksOf(text)).map(({ block }) => JSON.parse(block).type),
  ).toEqual(sections.map(() => type));
  // An offset lies before the new text by the length of the opening. With 7 characters of opening
  // before text from 10,000, it is 9,993, and slicing off 7 leaves what is new.
  const ends = sections.map(({ offset, text }) => offset + text.length);
  for (const [index, { text, offset }] of sections.entries()) {
    const start = ends[index - 1] ?? 0;
    expect(text.slice(start - offset)).toBe((head + body).slice(start, ends[index]));
  }
  // Only the last piece changes with the next word.
  expect(markdownSections(`${head}${body} more`).slice(0, -1)).toEqual(sections.slice(0, -1));
});

test.each([
  ["short items", "- a\n", "list"],
  ["lists in every line", `${"- ".repeat(20)}a\n`, "list"],
  ["short rows", "|1|2|\n", "table"],
])(
  "a long text of %s is cut sooner than ordinary text, because drawing it takes longer",
  (_, line, type) => {
    const head = type === "table" ? "|a|b|\n|-|-|\n" : "";
    // A line "- a" counts six marks, so 834 lines weigh 20,016 and pass the limit, though they
    // have only 3,336 characters.
    const sections = markdownSections(head + line.repeat(2500));
    for (const { text } of sections) {
      expect(text.split("\n").length).toBeLessThan(1010);
      expect(blocksOf(text).map(({ block }) => JSON.parse(block).type)).toEqual([type]);
    }
  },
);

// In the outline, lines after the first are indented, so a piece needs the markers of its open
// items repeated, or its tabs would read as code.
test.each([
  ["a quoted text with lists", (n: number) => (n % 9 ? "> words\n" : "> - item\n"), "blockquote"],
  ["an outline below one item", (n: number) => `${n ? "\t".repeat(1 + (n % 4)) : ""}- a\n`, "list"],
  ["items that go on without indentation", (n: number) => `1. a\nwords ${n}\n`, "list"],
])("%s is cut into pieces of its kind", (_, line, type) => {
  const sections = markdownSections(lines(line).join(""));
  expect(sections.length).toBeGreaterThan(2);
  expect(
    sections.flatMap(({ text }) => blocksOf(text)).map(({ block }) => JSON.parse(block).type),
  ).toEqual(sections.map(() => type));
});
