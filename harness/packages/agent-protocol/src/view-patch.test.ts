/*
 * Checks that the ops computed from two views turn the first into the second, and that applying
 * them keeps untouched parts as the same objects. Small builders make the views, and the ops go
 * through JSON before they are applied. The later tests write their ops by hand to reach special
 * member names and malformed input.
 */
import { expect, test } from "vitest";
import { applyViewOps, viewOps } from "./view-patch.ts";
import type { JsonObject, WireEntry, WireView } from "./wire.ts";

const entry = (id: number, text = ""): WireEntry => ({
  id,
  kind: "pi.user",
  model: [{ role: "user", content: text }],
});
const one = entry(1);
const two = entry(2);

function view(entries: WireEntry[], docs: Record<string, JsonObject> = {}): WireView {
  return { conversation: { id: 1 }, entries, docs };
}

/** The ops as the other side receives them. */
function sent(before: WireView, after: WireView) {
  // The round trip drops undefined members and shared references, so ops that lean on either fail
  // here.
  return JSON.parse(JSON.stringify(viewOps(before, after)));
}

const reply = (text: string, more: JsonObject = {}) => ({
  "pi.live": { run: 1, generation: { message: { content: [{ type: "text", text }] } }, ...more },
});

// The last column is the exact number of ops, so a patch that gives the right view in more steps
// fails too. Growing `[1]` to `[1, 2, 3]` takes two, for example. The `constructor` row guards
// against lookups that find inherited members instead of own ones.
test.each<[string, WireView, WireView, number]>([
  ["nothing", view([one], reply("a")), view([one], reply("a")), 0],
  ["a new entry", view([one]), view([one, two]), 1],
  ["a changed entry", view([one, two]), view([entry(1, "new"), two]), 1],
  ["an entry that left", view([one, two]), view([two]), 1],
  ["the first piece of a reply", view([one]), view([one], reply("a")), 1],
  ["a growing reply", view([one], reply("a")), view([one], reply("a b")), 1],
  ["a text that changed", view([], reply("a b")), view([], reply("b")), 1],
  ["a list that grew", view([], { d: { l: [1] } }), view([], { d: { l: [1, 2, 3] } }), 2],
  ["a list that shrank", view([], { d: { l: [1, 2] } }), view([], { d: { l: [1] } }), 1],
  ["a member that came and one that went", view([], { d: { a: 1 } }), view([], { d: { b: 1 } }), 2],
  ["a document that went", view([], reply("a")), view([]), 1],
  [
    "names that every object answers to",
    view([], { constructor: {} }),
    view([], { constructor: { toString: "x" } }),
    1,
  ],
])("carries over %s", (_, before, after, count) => {
  const ops = sent(before, after);
  expect(ops).toHaveLength(count);
  expect(applyViewOps(before, ops)).toEqual(after);
});

test("a growing reply sends only what was added and leaves the entries the same list", () => {
  const before = view([one], reply("a".repeat(10_000)));
  const after = view([one], reply(`${"a".repeat(10_000)} word`));
  const ops = sent(before, after);
  // Sending the whole text again would take over 10,000 characters; the limit leaves room for the
  // path and the added ` word`.
  expect(JSON.stringify(ops).length).toBeLessThan(100);
  expect(applyViewOps(before, ops).entries).toBe(before.entries);
});

test("an added or changed entry leaves the others the same objects", () => {
  const before = view([one, two], { d: {} });
  const after = applyViewOps(before, [
    ["entry", entry(1, "new")],
    ["entry", entry(3)],
  ]);
  // A known id replaces its entry in place, and an unknown one goes to the end.
  expect(after.entries.map(({ id }) => id)).toEqual([1, 2, 3]);
  expect(after.entries[1]).toBe(two);
  expect(after.docs).toBe(before.docs);
  // The earlier view must stay as it was.
  expect(before.entries).toEqual([one, two]);
});

test("a member named __proto__ stays a member", () => {
  const after = applyViewOps(view([], { d: {} }), [
    ["set", ["d", "__proto__"], { polluted: true }],
  ]);
  // A plain assignment would replace the prototype of `d`, and `polluted` would then be read
  // through it.
  expect((after.docs.d as { polluted?: boolean }).polluted).toBeUndefined();
});

test.each([
  [["swap", 1, 2], /malformed view change/],
  [["swap", ["d"], 2], /unknown view change/],
  [["entry", { kind: "pi.user" }], /malformed view entry/],
  [["append", ["d", "missing"], "x"], /no place .* at d\.missing/],
  [["set", ["d", "text", 3], "x"], /no place/],
  [["set", ["d", "list", 7], "x"], /no place/],
  [["set", []], /malformed view change/],
])("refuses %j", (op, message) => {
  // `text` is a string, so it has no place for a member 3, and index 7 lies beyond the empty list.
  const start = view([], { d: { text: "a", list: [] } });
  expect(() => applyViewOps(start, [op as [string, ...unknown[]]])).toThrow(message);
});
