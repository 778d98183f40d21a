/*
 * Pins down how Markdown lines become blocks and runs, and which input is refused. Inline cases
 * flatten the runs into one string, while block cases compare only the fields they list. The edit
 * cases also pass the block's old text, since signs found there must come through as plain
 * characters.
 */
import { expect, test } from "vitest";
import { parseBlocks, parseEditLine, parseInline } from "./edit-lines.ts";

// Asterisks pair from left to right, whatever stands beside them: "2 * 3 * 4" gets an italic " 3
// ", and bold nested in italic falls apart into three italic runs.
test.each([
  ["a **b** \\*c\\*", "a |B:b| *c*"],
  ["***x***", "BI:x"],
  ["**§ 4**<br>**Law**<br/>a", "B:§ 4|\n|B:Law|\na"],
  ["*a **b** c*", "I:a |I:b|I: c"],
  ["2 * 3 * 4", "2 |I: 3 | 4"],
  ["1.1 <u>a</u> **<u>b</u> c** <u>*d*</u>", "1.1 |U:a| |BU:b|B: c| |IU:d"],
])("the runs of %j", (text, runs) => {
  const written = parseInline(text).map(({ text, bold, italic, underline }) => {
    const emphasis = `${bold ? "B" : ""}${italic ? "I" : ""}${underline ? "U" : ""}`;
    return emphasis ? `${emphasis}:${text}` : text;
  });
  expect(written.join("|")).toBe(runs);
});

// Two spaces make a level, rounded down, so three give level 1. A tab is no such indent, and its
// line stays a paragraph.
test.each([
  ["   - item", { list: { kind: "bullet", level: 1 }, runs: [{ text: "item" }] }],
  ["1)  step\r\n\n", { list: { kind: "numbered", level: 0, marker: "1)  " } }],
  ["### Title ", { style: "Heading 3", runs: [{ text: "Title " }] }],
  ["# ", { style: "Heading 1", runs: [] }],
  ["####### deep", { style: null, runs: [{ text: "####### deep" }] }],
  ["31. März 2027 ist", { list: null, runs: [{ text: "31. März 2027 ist" }] }],
  ["24. 12. 2026: Ende", { list: null, runs: [{ text: "24. 12. 2026: Ende" }] }],
  ["1. bis 3. maja", { list: null, runs: [{ text: "1. bis 3. maja" }] }],
  ["2. Quartal: 500 Euro", { list: null, runs: [{ text: "2. Quartal: 500 Euro" }] }],
  ["4\\. Miete", { list: null, runs: [{ text: "4. Miete" }] }],
  ["1. 3 Monate Frist", { list: { marker: "1. " }, runs: [{ text: "3 Monate Frist" }] }],
  ["\t- item", { list: null, runs: [{ text: "- item" }] }],
])("the block of %j", (markdown, block) => {
  expect(parseBlocks(markdown)).toMatchObject([block]);
});

// A line with "+" or "=" before a figure marks the whole text as a sum, which keeps the minus of
// "- 50 Euro Rabatt"; without one, the hyphens are bullets.
test("the signs of a sum stay, and a list's figures need none", () => {
  const textsOf = (markdown: string) => parseBlocks(markdown).map(({ runs }) => runs[0]?.text);
  const sum = ["900 Euro", "- 50 Euro Rabatt", "+ 19 % MwSt.", "= 1.011,50 Euro"];
  expect(textsOf(sum.join("\n"))).toEqual(sum);
  expect(textsOf("- 900 Euro Miete\n- 50 Euro Strom")).toEqual(["900 Euro Miete", "50 Euro Strom"]);
});

// Each change puts new punctuation or words around the old text, because words are matched with
// their outer punctuation stripped.
test.each([
  [String.raw`C:\Users\<name>\AppData`, (old: string) => `${old}, then`],
  [String.raw`C:\Temp\*.txt and C:\*.*`, (old: string) => `(${old}), "${old}"`],
  [String.raw`\<u>, Mieter*innen*`, (old: string) => `${old}.`],
  [String.raw`\-x`, (old: string) => `${old} y`],
])("an edit's line has the signs of the old text as they are: %s", (old, change) => {
  expect(parseEditLine(change(old), old).runs).toMatchObject([{ text: change(old) }]);
});

test("an edit's line keeps list syntax as text", () => {
  expect(parseEditLine("- item")).toMatchObject({ list: null, runs: [{ text: "- item" }] });
});

// Blank lines are dropped before counting, so "a\n\nb" is 2 lines.
test.each([
  [parseBlocks, "a\n | a | b |", "a Markdown table cannot be inserted"],
  [parseBlocks, " \n\n", "there is nothing to insert"],
  [parseEditLine, " ", "an edit needs the block's new text"],
  [parseEditLine, "a\n\nb", "this is 2 lines"],
])("refusal %#", (parse, markdown, message) => {
  expect(() => parse(markdown)).toThrow(message);
});
