import { expect, test } from "vitest";
import { parseBlocks, parseEditLine, parseInline } from "./edit-lines.ts";

test.each([
  ["a **b** \\*c\\*", "a |B:b| *c*"],
  ["***x***", "BI:x"],
  ["*a **b** c*", "I:a |I:b|I: c"],
  ["2 * 3 * 4", "2 |I: 3 | 4"],
])("the runs of %j", (text, runs) => {
  const written = parseInline(text).map(({ text, bold, italic }) =>
    bold || italic ? `${bold ? "B" : ""}${italic ? "I" : ""}:${text}` : text,
  );
  expect(written.join("|")).toBe(runs);
});

test.each([
  ["   - item", { list: { kind: "bullet", level: 1 }, runs: [{ text: "item" }] }],
  ["1)  step\r\n\n", { list: { kind: "numbered", level: 0, marker: "1)  " } }],
  ["### Title ", { style: "Heading 3", runs: [{ text: "Title " }] }],
  ["# ", { style: "Heading 1", runs: [] }],
  ["####### deep", { style: null, runs: [{ text: "####### deep" }] }],
  ["\t- item", { list: null, runs: [{ text: "- item" }] }],
])("the block of %j", (markdown, block) => {
  expect(parseBlocks(markdown)).toMatchObject([block]);
});

test("an edit's line keeps list syntax as text", () => {
  expect(parseEditLine("- item")).toMatchObject({ list: null, runs: [{ text: "- item" }] });
});

test.each([
  [parseBlocks, "a\n | a | b |", "a Markdown table cannot be inserted"],
  [parseBlocks, " \n\n", "there is nothing to insert"],
  [parseEditLine, " ", "an edit needs the block's new text"],
  [parseEditLine, "a\n\nb", "this is 2 lines"],
])("refusal %#", (parse, markdown, message) => {
  expect(() => parse(markdown)).toThrow(message);
});
