import type {
  AgentDescriptor,
  ChatMessage,
  ChatPart,
  InboxItem,
} from "@kyr/agent-protocol/domain.ts";
import type { ProjectedMessage } from "@kyr/agent-protocol/projection.ts";
import type { WorkerLink } from "../worker/worker-launch.ts";
import type { AgentEvents } from "./agent-events.ts";
import { chatChange } from "./chat-change.ts";
import { type WorkspaceTests, workspaceKind } from "./descriptors.ts";
import { updatedInbox } from "./inbox.ts";
import { type AgentRuntime, JobChat, type ProjectedChat } from "./job-chat.ts";
import { JobProcess, type RelaunchServices } from "./job-process.ts";
import type { SpawnOptions } from "./launcher.ts";

/** How often the time of the last activity is published at most, if nothing else changes. */
const ACTIVITY_INTERVAL_MS = 1000;

/** What an open job needs from its manager. */
export interface JobServices extends RelaunchServices, WorkspaceTests {
  events: AgentEvents;
  /** Emits the inbox of all open jobs. */
  emitInboxUpdated(): void;
  now(): number;
  idFactory(): string;
}

/**
 * A job that is open in this run of the app. It follows its process, keeps the chat, the state and
 * the inbox that result from it, and emits what has changed in them.
 */
export class OpenJob {
  readonly id: string;
  readonly process: JobProcess;
  /** How often the application has prompted the agent since the person last had a part in it. */
  unattendedPrompts = 0;
  /** When the person last stopped the agent, in milliseconds since the Unix epoch. */
  stoppedAt = Number.NEGATIVE_INFINITY;
  readonly #identity: Pick<AgentDescriptor, "id" | "title" | "workspaceRoot">;
  readonly #services: JobServices;
  readonly #chat: JobChat;
  /** The projection that was published last. */
  #projected: ProjectedChat;
  #inbox: InboxItem[] = [];
  #seen = true;
  /** Milliseconds since the Unix epoch. */
  #lastActivityAt: number;
  /** The last published descriptor, in its serialised form and without the time of activity. */
  #published = "";
  #publishedActivityAt = 0;

  /** Throws when the worker shows no conversation. Nothing is emitted before `announce`. */
  constructor(id: string, options: SpawnOptions, link: WorkerLink, services: JobServices) {
    const { title, workspaceRoot } = options;
    this.id = id;
    this.#identity = { id, title, workspaceRoot, ...workspaceKind(workspaceRoot, services) };
    this.#services = services;
    this.#lastActivityAt = services.now();
    this.#chat = new JobChat(id, workspaceRoot, () => {
      if (!this.process.isClosed) this.refresh();
    });
    this.process = new JobProcess(id, options, link, services, {
      onChange: () => this.refresh(),
      onRelaunch: () => this.#handleRelaunch(),
    });
    this.#projected = this.#project();
  }

  get state(): AgentRuntime["state"] {
    return this.#projected.runtime.state;
  }

  /** The messages as they were published last. Callers must not change them. */
  get messages(): readonly ProjectedMessage[] {
    return this.#projected.messages;
  }

  get inbox(): readonly InboxItem[] {
    return this.#inbox;
  }

  /** A deep copy of the chat, which the caller may keep or change. */
  copyChat(): ChatMessage[] {
    return structuredClone(this.#projected.messages);
  }

  /** An open job counts as "running" whether or not its process still runs. */
  toDescriptor(): AgentDescriptor {
    const { state, ...details } = this.#projected.runtime;
    const { model, thinkingLevel } = this.process.worker.snapshot().agent ?? {};
    return {
      ...this.#identity,
      status: "running",
      accessMode: this.process.accessMode,
      state,
      lastActivityAt: this.#lastActivityAt,
      seen: this.#seen,
      ...details,
      ...(model && { model: model.modelId }),
      ...(typeof thinkingLevel === "string" && { thinkingLevel }),
    };
  }

  /** Emits the job's inbox, descriptor and whole chat, once the manager has registered it. */
  announce(): void {
    this.#syncInbox({ state: "idle" });
    this.emitAgentUpdated();
    this.#services.events.chatSeeded.call(this.id, this.copyChat());
  }

  markSeen(): void {
    this.#seen = true;
    this.emitAgentUpdated();
  }

  noteActivity(): void {
    this.#lastActivityAt = this.#services.now();
    this.emitAgentUpdated();
  }

  emitAgentUpdated(): void {
    const descriptor = this.toDescriptor();
    this.#published = withoutActivity(descriptor);
    this.#publishedActivityAt = descriptor.lastActivityAt;
    this.#services.events.agentUpdated.call(descriptor);
  }

  /** Projects the worker's replica again, and emits what that changed. */
  refresh(): void {
    const { activeConversationId, replicas } = this.process.worker.snapshot();
    const awaitsReplica = activeConversationId !== null && !replicas.has(activeConversationId);
    if (awaitsReplica && !this.process.end) return;
    const previous = this.#projected;
    this.#projected = this.#project();
    const hasChatChanged = this.#publishChat(previous);
    if (hasChatChanged || previous.runtime.state !== this.state) {
      this.#lastActivityAt = this.#services.now();
    }
    this.#syncInbox(previous.runtime);
    if (this.#hasNews()) this.emitAgentUpdated();
  }

  /** While a reply streams in, the descriptor changes with each word, but only in its time. */
  #hasNews(): boolean {
    if (withoutActivity(this.toDescriptor()) !== this.#published) return true;
    return this.#lastActivityAt - this.#publishedActivityAt >= ACTIVITY_INTERVAL_MS;
  }

  #project(): ProjectedChat {
    return this.#chat.project(this.process.worker.snapshot(), this.process.end);
  }

  #handleRelaunch(): void {
    this.#inbox = [];
    this.#services.emitInboxUpdated();
    this.refresh();
    this.emitAgentUpdated();
  }

  /** Emits what is new in the chat; returns whether there was anything. */
  #publishChat(previous: ProjectedChat): boolean {
    const { chatRewound, chatUpdated, chatAppended } = this.#services.events;
    const change = chatChange(previous.messages, this.messages);
    if (previous.conversationId !== this.#projected.conversationId || change.kind === "rewound") {
      chatRewound.call(this.id, this.copyChat());
      return true;
    }
    for (const { id, parts } of change.updated) {
      chatUpdated.call(this.id, id, parts.map(copyPart));
    }
    for (const message of change.appended) {
      if (message.role === "assistant") this.#seen = false;
      chatAppended.call(this.id, structuredClone(message));
    }
    return change.updated.length + change.appended.length > 0;
  }

  #syncInbox(previous: AgentRuntime): void {
    const { runtime, pendingIds } = this.#projected;
    const { inbox, needsAttention, changed } = updatedInbox(this.#inbox, {
      agentId: this.id,
      title: this.#identity.title,
      previous,
      runtime,
      pendingIds,
      now: this.#services.now(),
      newId: this.#services.idFactory,
    });
    this.#inbox = inbox;
    if (needsAttention) this.#seen = false;
    if (changed) this.#services.emitInboxUpdated();
  }
}

/** Both copies hold the same string, so a growing text costs no more with its length. */
function copyPart(part: ChatPart): ChatPart {
  return part.kind === "text" ? { ...part } : structuredClone(part);
}

function withoutActivity({ lastActivityAt: _, ...descriptor }: AgentDescriptor): string {
  return JSON.stringify(descriptor);
}
