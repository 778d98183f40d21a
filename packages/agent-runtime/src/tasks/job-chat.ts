import type { AgentDescriptor, ChatPart, PendingUiRequest } from "@kyr/agent-protocol/domain.ts";
import { createProjector, type ProjectedMessage } from "@kyr/agent-protocol/projection.ts";
import type { WireView } from "@kyr/agent-protocol/wire.ts";
import {
  linkedDocuments,
  missingDocuments,
  validateDocumentLinks,
} from "../citations/citation-link-validator.ts";
import type { JobSnapshot, Replica } from "../worker/replica.ts";

/** A job's current activity. */
export interface AgentRuntime {
  state: NonNullable<AgentDescriptor["state"]>;
  pendingRequest?: PendingUiRequest;
  error?: string;
  notice?: string;
}

export interface ProjectedChat {
  conversationId: number;
  messages: ProjectedMessage[];
  runtime: AgentRuntime;
  /** The ids of the requests that still wait on the person. */
  pendingIds: ReadonlySet<string>;
}

/** How a job's process ended, with the last problem that it reported. */
export interface ProcessEnd {
  code: number | null;
  fault?: string | undefined;
}

/**
 * The chat of one job. Messages that did not change between two projections are the same objects in
 * both, so that a long chat costs little while a reply streams in; don't change them.
 */
export class JobChat {
  readonly #agentId: string;
  readonly #workspaceRoot: string;
  readonly #onLookedUp: () => void;
  readonly #project = createProjector();
  /** The validated form of each finished text, so that a text never changes once it is shown. */
  readonly #validatedTexts = new Map<string, string>();
  /** The finished texts whose linked documents are being looked up. Until then they count as growing. */
  readonly #lookups = new Set<string>();
  readonly #shown = new WeakMap<ProjectedMessage, ProjectedMessage>();
  #conversationId: number | undefined;

  /** `onLookedUp` is called when a new projection would show texts that the last one didn't finish. */
  constructor(agentId: string, workspaceRoot: string, onLookedUp: () => void) {
    this.#agentId = agentId;
    this.#workspaceRoot = workspaceRoot;
    this.#onLookedUp = onLookedUp;
  }

  /** The chat of a worker's snapshot; `end` is given once the worker's process has ended. */
  project(snapshot: JobSnapshot, end?: ProcessEnd): ProjectedChat {
    const { conversationId, view, history } = this.#replicaToShow(snapshot, end !== undefined);
    const { messages, pendingRequests, ...projected } = this.#project({
      view: end ? withoutRun(view) : view,
      history,
      prompts: end ? withoutPending(snapshot.prompts) : snapshot.prompts,
    });
    this.#conversationId = conversationId;
    return {
      conversationId,
      messages: messages.map((message) => this.#finished(message, end !== undefined)),
      runtime: end ? endedRuntime(end, projected.error) : projected,
      pendingIds: new Set(pendingRequests.map(({ id }) => id)),
    };
  }

  /** A process that ended between two conversations leaves the last one on show. */
  #replicaToShow({ activeConversationId: active, replicas }: JobSnapshot, ended: boolean): Replica {
    const last = ended ? replicas.get(this.#conversationId ?? Number.NaN) : undefined;
    const replica = active === null ? last : (replicas.get(active) ?? last);
    if (replica) return replica;
    const problem =
      active === null
        ? "has not said which conversation it shows"
        : `holds no replica of conversation ${active}`;
    throw new Error(`agent ${this.#agentId}: the worker ${problem}`);
  }

  /** The message with its links validated, and without growing texts if the process has ended. */
  #finished(message: ProjectedMessage, ended: boolean): ProjectedMessage {
    if (message.role !== "assistant") return message;
    const known = this.#shown.get(message);
    if (known) return known;
    const parts = message.parts.map((part) => this.#finishedPart(part, ended));
    const finished = { ...message, parts };
    const isWaiting = message.parts.some(
      (part) => part.kind === "text" && this.#lookups.has(part.text),
    );
    if (!isWaiting) this.#shown.set(message, finished);
    return finished;
  }

  #finishedPart(part: ChatPart, ended: boolean): ChatPart {
    if (part.kind !== "text" || (part.streaming && !ended)) return part;
    const text = this.#validated(part.text);
    if (text === undefined) return { kind: "text", text: part.text, streaming: true };
    return { kind: "text", text };
  }

  /** The validated text; undefined while its documents are looked up. */
  #validated(text: string): string | undefined {
    const known = this.#validatedTexts.get(text);
    if (known !== undefined || this.#lookups.has(text)) return known;
    const documents = linkedDocuments(text, this.#workspaceRoot);
    if (documents.size === 0) return this.#validate(text, documents);
    this.#lookups.add(text);
    void missingDocuments(documents).then((missing) => {
      this.#validate(text, missing);
      this.#lookups.delete(text);
      if (this.#lookups.size === 0) this.#onLookedUp();
    });
    return undefined;
  }

  #validate(text: string, missing: ReadonlySet<string>): string {
    const { text: validated } = validateDocumentLinks(text, this.#workspaceRoot, missing);
    this.#validatedTexts.set(text, validated);
    return validated;
  }
}

/** The view of a process that has ended: no turn is running any more. */
function withoutRun(view: WireView): WireView {
  const { "pi.live": live, ...docs } = view.docs;
  if (!live) return view;
  const { run: _, ...rest } = live;
  return { ...view, docs: { ...docs, "pi.live": rest } };
}

/** The questions of a process that has ended: nobody waits for an answer any more. */
function withoutPending(prompts: JobSnapshot["prompts"]): JobSnapshot["prompts"] {
  return prompts && { pending: {}, resolved: { ...prompts.resolved, ...prompts.pending } };
}

/** The state of a job whose process has ended. */
function endedRuntime(end: ProcessEnd, projectedError?: string): AgentRuntime {
  const error = end.fault ?? projectedError;
  if (error !== undefined) return { state: "error", error };
  if (end.code === 0) return { state: "done" };
  const reason = end.code === null ? "terminated by signal" : `exited with code ${end.code}`;
  return { state: "error", error: `process ${reason}` };
}
