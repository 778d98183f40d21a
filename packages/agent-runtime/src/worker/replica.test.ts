/*
 * Checks how `reduceFrame` folds frames into job snapshots, above all what happens to a
 * conversation's history. Small builders make the entries and the view and ops frames, for
 * conversation 1 unless told otherwise. `reduced` folds frames from an empty snapshot, and
 * `historyOf` reads back the list to compare. Earlier snapshots are kept and compared again after
 * later frames.
 */
import type { WireEntry } from "@kyr/agent-protocol/wire.ts";
import { expect, test } from "vitest";
import { initialSnapshot, type JobSnapshot, reduceFrame, type StateFrame } from "./replica.ts";

const entry = (id: number, kind = "pi.user"): WireEntry => ({ id, kind });

function view(entries: WireEntry[], history = entries, conversationId = 1): StateFrame {
  const value = { conversation: { id: conversationId }, entries, docs: { d: {} } };
  return { type: "view", conversationId, value, history };
}

const ops = (...ops: [string, ...unknown[]][]): StateFrame => ({
  type: "ops",
  conversationId: 1,
  ops,
});

function reduced(...frames: StateFrame[]): JobSnapshot {
  // `start` is declared further down, which works because `reduced` first runs inside a test, once
  // the module has been evaluated.
  return frames.reduce((snapshot, frame) => reduceFrame(snapshot, frame).snapshot, start);
}

const start = initialSnapshot("job");
/**
 * Reads conversation 1 only, so a view of it must have been applied first; otherwise `get` gives
 * undefined and this throws.
 */
const historyOf = (snapshot: JobSnapshot) => snapshot.replicas.get(1)!.history;

test("the history holds every entry that the view has held, in its latest form", () => {
  // The history names entry 1 twice, and the first form wins over "again".
  const shown = reduced(view([entry(2)], [entry(1), entry(2), entry(1, "again")]));
  expect(historyOf(shown)).toEqual([entry(1), entry(2)]);
  // Entry 2 leaves the view but stays in the history. Entry 3 has no place yet and goes to the
  // end, while entry 1 is replaced at index 0.
  const changes: StateFrame = ops(
    ["drop-entry", 2],
    ["entry", entry(3)],
    ["entry", entry(1, "new")],
  );
  const { snapshot, update } = reduceFrame(shown, changes);
  expect(update).toEqual({ kind: "ops", conversationId: 1 });
  expect(historyOf(snapshot)).toEqual([entry(1, "new"), entry(2), entry(3)]);
  // The older snapshot must not see the change, so the merge has to copy the list before writing
  // to it.
  expect(historyOf(shown)).toEqual([entry(1), entry(2)]);
  // A view frame brings its own history, which replaces the old one instead of being merged into
  // it.
  expect(historyOf(reduceFrame(snapshot, view([entry(9)])).snapshot)).toEqual([entry(9)]);
});

test("a change to a document leaves the history the same list", () => {
  const shown = reduced(view([entry(1)]));
  const { snapshot } = reduceFrame(shown, ops(["set", ["d", "text"], "a"]));
  // `toBe` compares identity: equal contents in a new list would fail here.
  expect(historyOf(snapshot)).toBe(historyOf(shown));
});

test("documents and the agent replace their earlier frames", () => {
  const job = (activeConversationId: number | null): StateFrame => ({
    type: "doc",
    kind: "tessary.job",
    value: { activeConversationId },
  });
  const prompts: StateFrame = {
    type: "doc",
    kind: "tessary.prompts",
    value: { pending: {}, resolved: {} },
  };
  const agent: StateFrame = { type: "agent", model: null, thinkingLevel: "low" };
  // The view belongs to conversation 7, yet the active conversation stays 4, as a view frame only
  // touches the replicas.
  expect(reduced(job(4), prompts, agent, view([], [], 7))).toMatchObject({
    activeConversationId: 4,
    prompts: { pending: {}, resolved: {} },
    agent: { model: null, thinkingLevel: "low" },
  });
  expect(reduced(job(4), job(null)).activeConversationId).toBeNull();
});
