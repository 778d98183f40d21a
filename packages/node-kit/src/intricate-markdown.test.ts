import { expect, test } from "vitest";
import { isIntricateMarkdown } from "./intricate-markdown.ts";

const lines = (count: number, line: (index: number) => string) =>
  Array.from({ length: count }, (_, index) => line(index)).join("\n");

test.each([
  ["quotations in one line", `${">".repeat(100)} a`],
  ["lists in one line", `${"1. ".repeat(40)}a`],
  ["lists in the items of the lines before", lines(40, (n) => `${"  ".repeat(n)}- a`)],
  [
    "lists that go on after a line of text",
    lines(80, (n) => (n % 2 ? "text" : `${"  ".repeat(n)}- a`)),
  ],
  ["lists in many lines", lines(200, () => `${"- ".repeat(25)}a`)],
  ["a paragraph of open emphasis", "*a_ ".repeat(2000)],
  ["a paragraph of closing brackets", "a] ".repeat(3000)],
  ["lists after code in a list", `- \`\`\`\n  a\n  \`\`\`\n\n${"- ".repeat(40)}a`],
  ["lists after code that ended with its list", `- a\n  \`\`\`\n\n${"- ".repeat(40)}a`],
  ["lists after a code span", `\`\`\` a\`b\n\n${"- ".repeat(40)}a`],
  ["lists after a fence in HTML", `<div>\n\`\`\`\n\n${"- ".repeat(40)}a`],
  ["lists after a line that ends in CR", `a\r\r${"- ".repeat(40)}a`],
  ["headings by underlining", "a\n===\n".repeat(2000)],
  ["quotations", "> a\n\n".repeat(3000)],
  ["lists of two kinds", "- a\n\n1. b\n\n".repeat(2000)],
  ["lists between paragraphs", "- a\n\nb\n\n".repeat(2000)],
  ["a web address that goes on after dots", `www.a.example${".".repeat(10_000)}b`],
])("parsing would take too long: %s", (_, markdown) => {
  expect(isIntricateMarkdown(`Before\n\n${markdown}`)).toBe(true);
});

test.each([
  ["a rule", `${"- ".repeat(100)}\n\n${"* ".repeat(100)}`],
  ["deep indentation", lines(100, (n) => `${" ".repeat(n)}a`)],
  ["a long list with emphasis", "- *a* and _b_\n".repeat(5000)],
  ["a long list with blank lines", "- a\n\n".repeat(5000)],
  ["a long list with lists in it", "- a\n  - b\n  - c\n".repeat(500)],
  ["a long outline", lines(3000, (n) => `${"  ".repeat(n % 6)}- a`)],
  ["a long quotation", "> a\n>\n".repeat(5000)],
  ["a long table with emphasis", "| *a* | _b_ |\n".repeat(5000)],
  ["lists that end again", "- a\n  - b\n    - c\n\nText\n\n".repeat(50)],
  ["code", `\`\`\`\n${"*a_ ".repeat(2000)}\n\`\`\``],
  ["a form to fill in", `Name: ${"_".repeat(40)}\n`.repeat(100)],
  [
    "web addresses with dots up to their page",
    `https://a.example/b${".".repeat(100)} 7\n`.repeat(1000),
  ],
  ["links", "[1](a.pdf#page=1) ".repeat(3000)],
])("is drawn: %s", (_, markdown) => {
  expect(isIntricateMarkdown(markdown)).toBe(false);
});
