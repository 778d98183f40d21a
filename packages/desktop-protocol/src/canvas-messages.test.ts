/*
 * Probes the limits of what a canvas page can send: payload size and depth, triggers, document
 * paths and whole messages. Many cases come in pairs, one at a limit and one just past it.
 * Submissions are tested through `parseCanvasSubmitFields`, through `parseCanvasMessage`, which
 * calls it, and through the schema that applies the same check again. The last tests cover the
 * text that the agent reads.
 */
import { expect, test } from "vitest";
import {
  CanvasSubmissionSchema,
  describeCanvasSubmission,
  isCanvasDocPath,
  parseCanvasMessage,
  parseCanvasSubmitFields,
} from "./canvas-messages.ts";

const pageId = "p1";

/**
 * The number ends up `levels` below the outermost value: `nested(2)` is `[[1]]`, with the 1 at
 * level 2.
 */
function nested(levels: number): unknown {
  return levels === 0 ? 1 : [nested(levels - 1)];
}

// The quotes count too: 16,382 letters and 2 quotes make 16,384 bytes. An "é" takes two bytes, so
// 8,192 of them pass the running estimate, which counts characters, and fail only the final
// measure at 16,386. Iterating over a hole yields undefined, which is refused like any absent
// value.
test.each([
  ["8 levels below its top", nested(8), true],
  ["9 levels below its top", nested(9), false],
  ["16384 bytes of JSON", "x".repeat(16_382), true],
  ["16385 bytes of JSON", "x".repeat(16_383), false],
  ["16384 bytes in fewer characters", "é".repeat(8191), true],
  ["too many bytes in fewer characters", "é".repeat(8192), false],
  ["a number that JSON can't hold", { a: [Number.NaN] }, false],
  ["an absent value", { a: undefined }, false],
  ["a list with a hole", new Array(1), false],
  ["a date", { at: new Date(0) }, false],
  ["nothing", undefined, false],
])("a payload with %s: %#", (_, payload, accepted) => {
  expect(parseCanvasSubmitFields("run", "button", payload) !== undefined).toBe(accepted);
});

test.each([
  ["long", "x".repeat(1_000_000)],
  ["empty", ""],
])("a payload that holds one %s text in very many places is refused without a copy", (_, text) => {
  let payload: unknown = text;
  // Each round refers to the same inner list 1,000 times, so little memory stands for 1000^8
  // places. Only a budget that is spent during the copy can stop this early.
  for (let level = 0; level < 8; level++) payload = new Array(1000).fill(payload);
  const data = { type: "canvas:submit", pageId, mode: "run", trigger: "t" };
  // Even empty texts cost 2 each for their quotes: 9,000 of them need 18,000, more than the budget
  // of 16,384.
  expect(parseCanvasMessage({ ...data, payload: new Array(9000).fill(text) })).toBeUndefined();
  expect(parseCanvasMessage({ ...data, payload })).toBeUndefined();
});

test("a payload is copied, with members named like built-ins", () => {
  // `JSON.parse` makes "__proto__" an own member, whereas an object literal would set the
  // prototype.
  const payload = JSON.parse('{"__proto__":{"admin":true},"constructor":1}');
  const copy = parseCanvasSubmitFields("note", "form", payload)?.payload;
  expect(JSON.stringify(copy)).toBe('{"__proto__":{"admin":true},"constructor":1}');
  // `admin` would be readable here if the copy had taken the member as its prototype.
  expect((copy as { admin?: boolean }).admin).toBeUndefined();
});

test.each(["", "x".repeat(65)])("a trigger of %j is refused", (trigger) => {
  expect(parseCanvasSubmitFields("run", trigger, null)).toBeUndefined();
});

// Dots are refused only as a whole path segment, so "a..b/c..pdf" passes. In "a\n/../b.pdf" the
// line break keeps the pattern's `.*` from reaching the "..", and the ban on control characters
// refuses it instead.
test.each([
  ["a.pdf", true],
  ["a..b/c..pdf", true],
  ["", false],
  ["..", false],
  ["../a.pdf", false],
  ["a/../b.pdf", false],
  ["a/..", false],
  ["file:/a.pdf", false],
  ["a\\b.pdf", false],
  ["a\u2028.pdf", false],
  ["a\n/../b.pdf", false],
  ["x".repeat(1025), false],
  [7, false],
])("%j names a document: %s", (path, ok) => {
  expect(isCanvasDocPath(path)).toBe(ok);
});

// Unknown members are left out, not refused. NaN fails both height comparisons. "toString" must be
// stopped by the list of types, since a plain lookup among the readers would find the inherited
// method.
test.each([
  [
    { type: "canvas:resize", pageId, height: 100_000, extra: 1 },
    { type: "canvas:resize", pageId, height: 100_000 },
  ],
  [{ type: "canvas:resize", pageId, height: 100_001 }, undefined],
  [{ type: "canvas:resize", pageId, height: -1 }, undefined],
  [{ type: "canvas:resize", pageId, height: Number.NaN }, undefined],
  [{ type: "canvas:ready", pageId: "" }, undefined],
  [{ type: "toString", pageId }, undefined],
  [{ type: "canvas:viewer-announced", pageId, docPath: "a.md", kind: "markdown" }, undefined],
  [[], undefined],
  [null, undefined],
])("the message %j is read as %j", (data, message) => {
  expect(parseCanvasMessage(data)).toEqual(message);
});

test("a long error message is cut", () => {
  const data = { type: "canvas:error", pageId, message: "e".repeat(5000) };
  expect(parseCanvasMessage(data)).toEqual({ ...data, message: "e".repeat(2000) });
});

test("the agent reads where a submission comes from and whether it must act", () => {
  const submission = { pageTitle: "Costs", mode: "note", trigger: "tick", payload: { a: 1 } };
  expect(describeCanvasSubmission(CanvasSubmissionSchema.parse(submission))).toBe(
    'The canvas page "Costs" sent data from the trigger "tick". It is telling you this happened; nothing is waiting on you.\n{"a":1}',
  );
  // `.` does not match a line break, so the whole description must stand on the first line, ahead
  // of the payload.
  expect(describeCanvasSubmission({ ...submission, mode: "run", sourceFile: "c.html" })).toMatch(
    /^The canvas page "Costs" \(c\.html\) sent .* It is asking you to act on this now\.\n/,
  );
});

test("a submission out of bounds is refused as a whole", () => {
  // An empty trigger satisfies `z.string()`, so only the schema's final check can refuse it, and
  // its message comes first.
  const submission = { pageTitle: "Costs", mode: "run", trigger: "", payload: null };
  expect(CanvasSubmissionSchema.safeParse(submission).error?.issues[0]?.message).toBe(
    "not a canvas submission: mode, trigger or payload is out of bounds",
  );
});
