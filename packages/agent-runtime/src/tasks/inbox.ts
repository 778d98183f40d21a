import type { InboxItem } from "@kyr/agent-protocol/domain.ts";
import type { AgentRuntime } from "./job-chat.ts";

/** An event of a job that affects its inbox. */
export interface InboxEvent {
  agentId: string;
  title: string;
  previous: AgentRuntime;
  runtime: AgentRuntime;
  /** The ids of the requests that still wait on the person. */
  pendingIds: ReadonlySet<string>;
  now: number;
  /** Makes the id of a new item; a question has the id of its request. */
  newId: () => string;
}

export interface InboxChange {
  inbox: InboxItem[];
  /** Something new needs the person's attention. */
  needsAttention: boolean;
  /** Whether inbox-updated must be emitted. */
  changed: boolean;
}

/** The inbox of a job after an event. Resolved items are kept. */
export function updatedInbox(inbox: readonly InboxItem[], event: InboxEvent): InboxChange {
  const { runtime, previous, pendingIds } = event;
  const current = inbox.map((item) => {
    const isAnswered = item.kind === "question" && !item.resolved && !pendingIds.has(item.id);
    return isAnswered ? { ...item, resolved: true } : item;
  });
  const added = newQuestion(event) ?? newEnd(event);
  if (added) return { inbox: withItem(current, added), needsAttention: true, changed: true };
  const hasChangedState = runtime.state !== previous.state;
  const changed = hasChangedState || current.some((item, place) => item !== inbox[place]);
  return { inbox: current, needsAttention: false, changed };
}

/** The item for a request that has just become the pending one. */
function newQuestion({ agentId, previous, runtime, now }: InboxEvent): InboxItem | undefined {
  const request = runtime.state === "needs-input" ? runtime.pendingRequest : undefined;
  const isKnown = previous.state === "needs-input" && previous.pendingRequest?.id === request?.id;
  if (!request || isKnown) return undefined;
  const { id, title, message } = request;
  const detail = message === undefined ? {} : { detail: message };
  return { id, agentId, kind: "question", title, ...detail, createdAt: now, resolved: false };
}

/** The item of a job that has just finished or failed. */
function newEnd({ agentId, title, previous, runtime, now, newId }: InboxEvent) {
  const { state, error } = runtime;
  if (state === previous.state || (state !== "done" && state !== "error")) return undefined;
  const item = { id: newId(), agentId, createdAt: now, resolved: false };
  if (state === "done") return { ...item, kind: "review", title: `${title} finished` } as const;
  const detail = error === undefined ? {} : { detail: error };
  return { ...item, kind: "notify", title: `${title} failed`, ...detail } as const;
}

function withItem(inbox: readonly InboxItem[], item: InboxItem): InboxItem[] {
  const place = inbox.findIndex(({ id }) => id === item.id);
  return place < 0 ? [...inbox, item] : inbox.with(place, item);
}
