/*
 * Checks both directions of the line protocol: harness output goes through `parseFrame`, and a
 * request goes through `serializeRequest` and is compared with its exact text. The frame tests
 * cover three outcomes: a typed frame, a thrown error and the `unhandled` wrapper. The cases share
 * no state.
 */
import { expect, test } from "vitest";
import { answerSchema, parseFrame, parseRewindResult, serializeRequest } from "./wire.ts";

// `z.object` strips `extra`, while `z.looseObject` lets `at` and `content` through, though no
// schema names them.
test("unknown members of a hello are dropped; those of entries and messages are kept", () => {
  expect(
    parseFrame('{"type":"hello","protocol":2,"jobId":"j","conversationId":1,"extra":1}'),
  ).toEqual({ type: "hello", protocol: 2, jobId: "j", conversationId: 1 });
  const entry = { id: 1, kind: "pi.user", at: 5, model: [{ role: "user", content: "Hi" }] };
  const value = { conversation: { id: 1, title: "t" }, entries: [entry], docs: {} };
  const view = { type: "view", conversationId: 1, value, history: [entry] };
  expect(parseFrame(JSON.stringify(view))).toEqual(view);
});

// A prompt id such as `constructor` is an own member of the record and has to survive like any
// other.
test.each([
  '{"type":"doc","kind":"tessary.job","value":{"activeConversationId":null}}',
  '{"type":"doc","kind":"tessary.prompts","value":{"pending":{"constructor":{"method":"confirm","title":"?","createdAt":1}},"resolved":{}}}',
  '{"type":"response","id":"1","ok":true}',
  '{"type":"response","id":"1","ok":false,"error":"no"}',
  '{"type":"agent","model":null,"thinkingLevel":null}',
  '{"type":"ops","conversationId":1,"ops":[["append",["a"],"b"]]}',
])("reads %s", (line) => {
  expect(parseFrame(line)).toEqual(JSON.parse(line));
});

// `toThrow` looks for a substring, so a message that ends in a colon leaves zod's wording open.
// `ops.0.0` is the path to the first change's name, here the number 1.
test.each([
  ["{}", 'malformed worker frame (missing string "type"): {}'],
  ["[1]", 'malformed worker frame (missing string "type"): [1]'],
  ["null", 'malformed worker frame (missing string "type"): null'],
  ['{"type":"doc","kind":"other","value":{}}', "malformed doc frame: "],
  ['{"type":"response","id":"1"}', "malformed response frame: "],
  ['{"type":"response","id":"1","ok":false}', "malformed response frame: "],
  ['{"type":"hello","protocol":2,"conversationId":1}', "malformed hello frame: jobId: "],
  ['{"type":"ops","conversationId":1,"ops":[[1]]}', "malformed ops frame: ops.0.0: "],
  ['{"type":"ops"', "JSON"],
])("refuses %s", (line, message) => {
  expect(() => parseFrame(line)).toThrow(message);
});

// Plain objects inherit a `constructor`, so a lookup with `in` would take that type for a known
// frame; `Object.hasOwn` doesn't.
test.each(["ping", "constructor", "unhandled"])("passes over a frame of type %s", (type) => {
  expect(parseFrame(JSON.stringify({ type, n: 1 }))).toEqual({
    type: "unhandled",
    raw: { type, n: 1 },
  });
});

test("a request is one line", () => {
  expect(serializeRequest({ id: "1", type: "prompt", text: "a\nb" })).toBe(
    '{"id":"1","type":"prompt","text":"a\\nb"}\n',
  );
});

// The `value` form comes first in the union and strips `confirmed`.
test("an answer is read in the first form that fits", () => {
  expect(answerSchema.parse({ value: "A", confirmed: true })).toEqual({ value: "A" });
});

test("a rewind's answer names a conversation", () => {
  expect(parseRewindResult({ conversationId: 7 })).toEqual({ conversationId: 7 });
  for (const data of [undefined, { conversationId: "7" }]) {
    expect(() => parseRewindResult(data)).toThrow("malformed rewind response: ");
  }
});
