/*
 * Checks the texts made from tool calls and thinking, mostly as tables of input and expected
 * output. The functions under test are called directly with literal values, so a new case is
 * usually one more row.
 */
import { expect, test } from "vitest";
import { formatToolPayload } from "./tool-payload.ts";
import { summarizeToolCall, summaryLine, tallyToolCalls } from "./tool-summary.ts";

// The "constructor" row would fail if verbs were looked up in a plain object, which inherits a
// member of that name. A blank path is passed over for the next key, and 200 letters are cut to 95
// plus the ellipsis, 96 in all. Only a bash command is shortened to its script, and only if it has
// no pipe, substitution or redirection to a file.
test.each<[string, unknown, string, string]>([
  ["search_documents", { limit: 3, query: " notice\n period" }, "Search", "notice period"],
  ["mcp__notes__createPage", { path: " ", file: "a.md" }, "Create page", "a.md"],
  ["do_thing", { count: 3 }, "Do thing", "3"],
  ["constructor", { a: "x", b: "y" }, "Constructor", ""],
  ["_-.", ["a"], "Tool", ""],
  ["read", "x".repeat(200), "Read", `${"x".repeat(95)}…`],
  ["read", "node a.js", "Read", "node a.js"],
  ["bash", { command: "node scripts/build.mjs 2>&1" }, "Run", "build.mjs"],
  ["bash", { command: 'node "my dir/a b.js" \\\n --x 2> /dev/null' }, "Run", "a b.js"],
  ["bash", { command: "node a.js | tee log" }, "Run", "node a.js | tee log"],
  ["bash", { command: "node a.js $(rm x)" }, "Run", "node a.js $(rm x)"],
  ["bash", { command: "node a.js > out" }, "Run", "node a.js > out"],
  ["bash", { command: "node a.ts" }, "Run", "node a.ts"],
])("%s with %j reads %s %s", (toolName, args, verb, detail) => {
  expect(summarizeToolCall(toolName, args)).toEqual({ verb, detail });
});

// The last bold line wins, but "**--**" has neither letter nor digit and is passed over.
test.each([
  ["**First**\nText\n**Checking clause 5** \nMore\n**--**", "Checking clause 5"],
  ["---\n## A *plain* start\nMore", "A plain start"],
  ["- 条款", "条款"],
  ["...\n", ""],
])("the headline of %j is %j", (thinking, headline) => {
  expect(summaryLine(thinking)).toBe(headline);
});

test("tools that share a phrase share a count, in the order first met", () => {
  // "a" and "b" have no phrase of their own and count together as "used 2 tools", as grep and find
  // do for searches.
  expect(tallyToolCalls(["read", "grep", "read", "edit", "find", "a", "b"])).toBe(
    "Read 2 files, searched 2 times, made 1 edit, used 2 tools",
  );
});

const blocks = ["\x1b[31mred\x1b[0m", "plain"].map((text) => ({ type: "text", text }));

// An empty array is printed as JSON because it holds no text blocks, and an array with null must
// not throw while it is tested for them.
test.each<[unknown, string]>([
  [undefined, ""],
  [{}, ""],
  [null, "null"],
  [[], "[]"],
  [[null], "[\n  null\n]"],
  [blocks, "red\nplain"],
  [
    { a: "x", b: "y\nz", c: blocks, d: 1, e: undefined },
    "a: x\n\nb:\ny\nz\n\nc:\nred\nplain\n\nd: 1\n\ne: ",
  ],
])("the payload %j is shown as %j", (payload, text) => {
  expect(formatToolPayload(payload)).toBe(text);
});
