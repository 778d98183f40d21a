import { applyViewOps } from "@kyr/agent-protocol/view-patch.ts";
import {
  dedupeEntries,
  type Frame,
  type FrameOf,
  PROMPTS_DOC_KIND,
  PROTOCOL_VERSION,
  type PromptsDoc,
  type WireEntry,
  type WireView,
} from "@kyr/agent-protocol/wire.ts";

/**
 * What a harness process has reported of its job so far. Snapshots are values: each frame gives a
 * new one, which shares with the old one whatever the frame did not change.
 */
export interface JobSnapshot {
  jobId: string;
  /** The conversation that the agent shows. */
  activeConversationId: number | null;
  replicas: ReadonlyMap<number, Replica>;
  prompts?: PromptsDoc;
  agent?: Pick<FrameOf<"agent">, "model" | "thinkingLevel">;
}

export interface Replica {
  conversationId: number;
  view: WireView;
  /** Every entry that the view has held, in its latest form, in the order of first sight. */
  history: WireEntry[];
}

/** What a frame changed. */
export type ReplicaUpdate =
  | { kind: "hello" | "prompts" | "job" | "agent" }
  | { kind: "view" | "ops"; conversationId: number };

/** The frames of which a snapshot is made. */
export type StateFrame = Extract<Frame, { type: "hello" | "view" | "ops" | "doc" | "agent" }>;

export function initialSnapshot(jobId: string): JobSnapshot {
  return { jobId, activeConversationId: null, replicas: new Map() };
}

/** Applies one frame; throws with the reason when it doesn't fit the snapshot. */
export function reduceFrame(
  snapshot: JobSnapshot,
  frame: StateFrame,
): { snapshot: JobSnapshot; update: ReplicaUpdate } {
  switch (frame.type) {
    case "hello":
      return { snapshot: greeted(snapshot, frame), update: { kind: "hello" } };
    case "view": {
      const { conversationId, value: view } = frame;
      const history = dedupeEntries(frame.history);
      return withReplica(snapshot, "view", { conversationId, view, history });
    }
    case "ops":
      return withReplica(snapshot, "ops", patchedReplica(snapshot, frame));
    case "doc":
      if (frame.kind === PROMPTS_DOC_KIND) {
        return { snapshot: { ...snapshot, prompts: frame.value }, update: { kind: "prompts" } };
      }
      return { snapshot: { ...snapshot, ...frame.value }, update: { kind: "job" } };
    case "agent": {
      const { model, thinkingLevel } = frame;
      return {
        snapshot: { ...snapshot, agent: { model, thinkingLevel } },
        update: { kind: "agent" },
      };
    }
  }
}

function greeted(snapshot: JobSnapshot, frame: FrameOf<"hello">): JobSnapshot {
  const { protocol, jobId, conversationId } = frame;
  if (protocol !== PROTOCOL_VERSION) {
    throw new Error(
      `the worker speaks protocol ${protocol}; this desktop speaks ${PROTOCOL_VERSION}`,
    );
  }
  if (jobId !== snapshot.jobId) {
    throw new Error(`the worker is running job ${jobId}, not ${snapshot.jobId}`);
  }
  return { ...snapshot, activeConversationId: conversationId };
}

function withReplica(snapshot: JobSnapshot, kind: "view" | "ops", replica: Replica) {
  const { conversationId } = replica;
  const replicas = new Map(snapshot.replicas).set(conversationId, replica);
  return { snapshot: { ...snapshot, replicas }, update: { kind, conversationId } };
}

function patchedReplica(snapshot: JobSnapshot, { conversationId, ops }: FrameOf<"ops">): Replica {
  const replica = snapshot.replicas.get(conversationId);
  if (!replica) {
    throw new Error(
      `ops for conversation ${conversationId}, which the worker never sent a view of`,
    );
  }
  const view = applyViewOps(replica.view, ops);
  const unchanged = view.entries === replica.view.entries;
  const history = unchanged ? replica.history : absorbEntries(replica.history, view);
  return { conversationId, view, history };
}

/** Merges the view's entries into the history. Returns the same list when none is new. */
function absorbEntries(history: WireEntry[], view: WireView): WireEntry[] {
  const places = new Map(history.map(({ id }, place) => [id, place]));
  let absorbed = history;
  for (const entry of view.entries) {
    const place = places.get(entry.id) ?? absorbed.length;
    if (absorbed[place] === entry) continue;
    if (absorbed === history) absorbed = [...history];
    absorbed[place] = entry;
    places.set(entry.id, place);
  }
  return absorbed;
}
