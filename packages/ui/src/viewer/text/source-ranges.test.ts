import { expect, test } from "vitest";
import {
  citedLinesNow,
  computeReplacement,
  replacementsAround,
  resolveCitationLines,
} from "./source-ranges.ts";

test.each([
  ["abc", "abc", null],
  ["abc", "abXc", { from: 2, to: 2, insert: "X" }],
  ["aaa", "aa", { from: 2, to: 3, insert: "" }],
  ["abc", "abc!", { from: 3, to: 3, insert: "!" }],
  ["abc", "", { from: 0, to: 3, insert: "" }],
  ["x😀y", "x😃y", { from: 1, to: 3, insert: "😃" }],
  ["x\u{1F600}y", "x\u{1FA00}y", { from: 1, to: 3, insert: "\u{1FA00}" }],
])("%j becomes %j by one replacement", (current, next, replacement) => {
  expect(computeReplacement(current, next)).toEqual(replacement);
});

test.each([
  ["a word in every line", "A pays.\nA |ate.\nA goes.\n", "Bo pays.\nBo |ate.\nBo goes.\n"],
  ["words of one line", "A pays, and| A goes", "Bo pays, and| Bo goes"],
  ["lines around it", "old\nmi|ne\nend", "1\n2\nmi|ne\n3\nend!"],
  ["equal lines", "-\n-\n|\n-\n", "-\n+\n|\n+\n"],
  ["lines that have changed places", "a\nb\nmine|\nc\n", "b\nmine|\nc\na\n"],
  ["the line above, and add one", "a\n|mine\nb\n", "b\nnew\n|mine\nb\n"],
  ["nothing, but add a line above", "a\n|mine\nb\n", "a\nnew\n|mine\nb\n"],
  ["the place of its line", "a\nb.\nmine|.\nc\n", "a\nmine|.\nb.\nc\n"],
  ["the place of its line, the last", "a\nmine|.\nb.", "a\nb.\nmine|."],
  ["the end, where it stands", "a\nmine|", "b\nmine|\nc\nd"],
  ["the line itself", "a\nmine| is old\nb", "c\nd\nmine| is new\ne\nf"],
])("a caret stays beside its words when others change %s", (_, before, after) => {
  const [current, next] = [before, after].map((text) => text.replace("|", "")) as [string, string];
  const changes = replacementsAround(before.indexOf("|"), current, next);
  let marked = before;
  for (const { from, to, insert } of changes.toReversed()) {
    const shift = from >= before.indexOf("|") ? 1 : 0;
    marked = marked.slice(0, from + shift) + insert + marked.slice(to + shift);
  }
  expect(marked).toBe(after);
});

test.each([
  [0, 3, 1, 3],
  [8, 20, 8, 10],
  [15, 20, 10, 10],
  [-3, 0, 1, 1],
])("lines %i to %i of ten are lines %i to %i", (start, end, first, last) => {
  expect(resolveCitationLines(10, { lines: { start, end } })).toEqual({ start: first, end: last });
});

test("a citation without usable lines is refused", () => {
  expect(() => resolveCitationLines(10, {})).toThrow("citation has no line range");
  expect(() => resolveCitationLines(0, { lines: { start: 1, end: 1 } })).toThrow("of 0 lines");
  expect(() => resolveCitationLines(10, { lines: { start: 5, end: 3 } })).toThrow("lines 5–3");
});

const DRAFT = "# Rivers\n\nLead falls slowly.\nCadmium falls fast.\n\nFloods bring it back.\n";

test.each([
  ["as they were", DRAFT, [3, 4]],
  ["below new ones", `---\ntitle: A\n---\n${DRAFT}`, [6, 7]],
  ["above new ones", DRAFT.replace("Floods", "New.\n\nFloods"), [3, 4]],
  [
    "with more words",
    DRAFT.replace("slowly", "very slowly, as we saw").replace("#", "A\n#"),
    [4, 5],
  ],
  ["with others between", DRAFT.replace("Cadmium", "Zinc falls, too.\nCadmium"), [3, 5]],
  ["at the end", "Lead falls slowly.\nCadmium falls fast.", [1, 2]],
])("cited lines are found %s", (_, text, [start, end]) => {
  const lines = { start: 3, end: 4 };
  const found = { start, end };
  expect(citedLinesNow({ lines, shown: { first: 1, text: DRAFT } }, text)).toEqual(found);
  const part = "Lead falls slowly.\nCadmium falls fast.";
  expect(citedLinesNow({ lines, shown: { first: 3, text: part } }, text)).toEqual(found);
  const joined = { first: 3, text: part.replace("\n", " ") };
  expect(citedLinesNow({ lines, shown: joined }, text)).toMatchObject({ start });
});

const REPEATED = "Yes.\nNay.\nHum.\n".repeat(50);

test.each([
  ["where nothing has changed", REPEATED, 31],
  ["below a new line", `New.\n${REPEATED}`, 32],
  ["above where it was", REPEATED.replace("Yes.\n", ""), 30],
  ["at the end of a shorter text", REPEATED.slice(0, 90), 16],
])("of several lines like a cited one the nearest is found: %s", (_, text, line) => {
  const lines = { start: 31, end: 31 };
  const found = { start: line, end: line };
  expect(citedLinesNow({ lines, shown: { first: 31, text: "Yes." } }, text)).toEqual(found);
  const part = { first: 29, text: "Nay.\nHum.\nYes." };
  expect(citedLinesNow({ lines, shown: part }, text)).toEqual(found);
});

test("the lines of a passage that a search has shown are found among similar ones", () => {
  const days = Array.from({ length: 40 }, (_, day) => [
    `## Day ${day}`,
    "",
    "- The bank was dry, and the gauge stood still.",
    `  - Sample F${day} was taken at noon.`,
    "- The bank was wet, and the gauge stood still.",
    "",
  ]);
  const text = days.flat().join("\n");
  const lines = { start: 6 * 30 + 3, end: 6 * 30 + 5 };
  // A search joins the lines.
  const passage = days[30]!
    .slice(2, 5)
    .map((line) => line.trim())
    .join(" ");
  const found = (shown: string, now: string) =>
    citedLinesNow({ lines, shown: { first: lines.start, text: shown } }, now);
  const part = `[9 characters before] …${passage.slice(9, -9)}… [9 more characters]`;
  for (const shown of [passage, part]) {
    expect(found(shown, text)).toEqual(lines);
    expect(found(shown, text.slice(0, text.indexOf("\n\n## Day 31")))).toEqual(lines);
  }
  const reworded = text.replace("Sample F30 was taken", "Sample F30 was drawn, as always,");
  const moved = { start: lines.start + 2, end: lines.end + 2 };
  for (const now of [text, reworded]) {
    expect(found(passage, `# Notes\n\n${now}`)).toEqual(moved);
  }
});

test("a cited line of which nothing is left isn't looked for at the text's end", () => {
  const lines = { start: 3, end: 3 };
  expect(citedLinesNow({ lines, shown: { first: 3, text: "Zinc" } }, DRAFT)).toEqual(lines);
});

test("a cited line that was written anew with those around it isn't looked for below them", () => {
  const shown = { first: 1, text: "Begin\nZinc\nLead\nGold\nIron\nEnd" };
  const text = "Begin\n10\n11\n20\n21\n30\n31\n40\n41\nEnd";
  const found = [2, 3, 4, 5].map(
    (line) => citedLinesNow({ lines: { start: line, end: line }, shown }, text)?.start,
  );
  expect(found).toEqual([2, 4, 6, 9]);
});
