import { randomUUID } from "node:crypto";
import type { AgentDescriptor } from "@kyr/agent-protocol/domain.ts";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { DEFAULT_THINKING_LEVEL } from "@kyr/desktop-protocol/records.ts";
import type { JobWorkerCore } from "../worker/job-worker-core.ts";
import type { ReplicaUpdate } from "../worker/replica.ts";
import { linkWhenReady, type WorkerLink } from "../worker/worker-launch.ts";
import { AgentEvents } from "./agent-events.ts";
import type { AgentRecord, SpawnOptions } from "./agent-record.ts";
import { chatChange } from "./chat-change.ts";
import { toDescriptor, toIdleDescriptor, workspaceKind } from "./descriptors.ts";
import { updatedInbox } from "./inbox.ts";
import { NO_SESSION_STORE, type SessionStore, type SessionSummary } from "./session-store.ts";
import { type AgentRuntime, type ProjectedChat, TaskChat } from "./task-chat.ts";

export interface AgentManagerOptions {
  /** Starts the process of a task. */
  workerFactory(agentId: string, options: SpawnOptions): Promise<JobWorkerCore>;
  sessionStore?: SessionStore;
  /** Makes a new unique id. */
  idFactory?: () => string;
  /** Milliseconds since the Unix epoch. */
  now?: () => number;
  /** Describes what is on screen for a task; put before what the person writes. */
  turnContext?: (agentId: string) => Promise<string | null>;
  /** Does what has to be done before the agent takes a turn, such as saving open documents. */
  beforeTurn?: (agentId: string) => Promise<void>;
  /** Whether a folder holds links to documents that were picked by hand. */
  isLinkedRoot?: (root: string) => boolean;
  /** Whether the app made a folder for a task that had none. */
  isEmptyWorkspaceRoot?: (root: string) => boolean;
}

/** What a process may reach, as it was when the process was started. */
type Policy = Pick<AgentRecord, "executorRevision" | "accessMode">;

/**
 * The open tasks and their processes: starts and ends them, follows what they tell, and passes on
 * what that changes. `AgentManager` adds what can be done with a task.
 */
export class OpenTasks extends AgentEvents {
  protected readonly options: Required<AgentManagerOptions>;
  protected readonly store: SessionStore;
  protected readonly agents = new Map<string, AgentRecord>();
  /** The processes that are not ready yet. */
  readonly #starting = new Set<JobWorkerCore>();
  /** The ends of processes that are on their way, by task. */
  readonly #stops = new Map<string, Promise<void>>();

  constructor(options: AgentManagerOptions) {
    super();
    this.options = {
      sessionStore: NO_SESSION_STORE,
      idFactory: randomUUID,
      now: Date.now,
      turnContext: async () => null,
      beforeTurn: async () => {},
      isLinkedRoot: () => false,
      isEmptyWorkspaceRoot: () => false,
      ...options,
    };
    this.store = this.options.sessionStore;
  }

  protected requireRecord(agentId: string): AgentRecord {
    const record = this.agents.get(agentId);
    if (!record) throw new Error(`no agent registered with id ${agentId}`);
    return record;
  }

  #isOpen(record: AgentRecord): boolean {
    return this.agents.get(record.id) === record;
  }

  protected async findSaved(agentId: string): Promise<SessionSummary | undefined> {
    const saved = await this.store.listAll();
    return saved.find((summary) => summary.agentId === agentId);
  }

  async #launch(id: string, options: SpawnOptions): Promise<WorkerLink> {
    const worker = await this.options.workerFactory(id, options);
    this.#starting.add(worker);
    try {
      const link = await linkWhenReady(worker);
      if (this.#starting.has(worker)) return link;
      await discard(link);
      throw new Error("This task was closed while it was starting.");
    } finally {
      this.#starting.delete(worker);
    }
  }

  protected async spawnRecord(id: string, options: SpawnOptions): Promise<AgentRecord> {
    const { thinkingLevel = options.resume ? undefined : DEFAULT_THINKING_LEVEL } = options;
    const link = await this.#launch(id, {
      ...options,
      ...(thinkingLevel !== undefined && { thinkingLevel }),
    });
    const record = this.#newRecord(id, options, link);
    this.#bind(record, link);
    let projected: ProjectedChat;
    try {
      projected = this.#project(record);
    } catch (error) {
      await discard(record);
      throw error;
    }
    this.agents.set(id, record);
    const previous = record.runtime;
    record.runtime = projected.runtime;
    this.#syncInbox(record, previous, projected);
    record.conversationId = projected.conversationId;
    record.chat = projected.messages;
    this.emitAgentUpdated(record);
    this.emitChatSeeded(id, record.chat);
    return record;
  }

  #newRecord(id: string, options: SpawnOptions, link: WorkerLink): AgentRecord {
    const { title, workspaceRoot, unsafe } = options;
    return {
      id,
      title,
      workspaceRoot,
      workspaceKind: workspaceKind(workspaceRoot, this.options),
      accessMode: unsafe ? "full-access" : "sandboxed",
      executorRevision: 0,
      executorStale: false,
      seen: true,
      lastActivityAt: this.options.now(),
      worker: link.worker,
      unsubscribe: link.unsubscribe,
      processExited: false,
      taskChat: new TaskChat(id, workspaceRoot),
      conversationId: null,
      chat: [],
      runtime: { state: "idle" },
      inbox: [],
      published: "",
    };
  }

  /** Makes the record the one that the worker's news is for. */
  #bind(record: AgentRecord, link: WorkerLink) {
    const missed = link.bind({
      onUpdate: (update) => this.#handleUpdate(record, update),
      onFault: (message) => {
        record.fault = message;
      },
      onExit: (code) => this.#handleExit(record, code),
    });
    record.fault = missed.fault;
    record.exit = missed.exit;
    record.processExited = missed.exit !== undefined;
  }

  /** Opens a saved task. */
  protected async reopen(summary: SessionSummary): Promise<AgentRecord> {
    // Two processes would write the same conversation.
    await this.#stops.get(summary.agentId);
    return this.spawnRecord(summary.agentId, resumed(summary));
  }

  /** Ends every process, whatever it is at, without a word to the listeners. */
  async disposeAll(): Promise<void> {
    const records = [...this.agents.values()];
    const starting = [...this.#starting];
    this.agents.clear();
    this.#starting.clear();
    await Promise.all([
      ...records.map(discard),
      ...starting.map((worker) => worker.dispose()),
      ...this.#stops.values(),
    ]);
  }

  protected async stopProcess(record: AgentRecord): Promise<void> {
    this.agents.delete(record.id);
    const stop = discard(record);
    this.#stops.set(record.id, stop);
    await stop;
    this.#stops.delete(record.id);
    this.#emitInboxUpdated();
  }

  /**
   * Does what follows on the stop of a task's process. When the store fails, the listeners are told
   * that the task is idle before the failure is passed on.
   */
  protected async afterStop<Result>(
    record: AgentRecord | undefined,
    work: () => Promise<Result>,
  ): Promise<Result> {
    try {
      return await work();
    } catch (error) {
      if (record) this.emitDescriptorUpdated(this.describeIdle({ ...record, agentId: record.id }));
      throw error;
    }
  }

  /** Starts a new process if the old one has ended or no longer answers. */
  protected async ensureLiveProcess(record: AgentRecord): Promise<void> {
    if (record.recovery) await record.recovery;
    else if (record.processExited || record.worker.isUnresponsive) await this.#recover(record);
  }

  /** Starts a new process for as long as what the task may reach differs from what it had. */
  protected async ensureCurrentExecutor(record: AgentRecord): Promise<void> {
    for (;;) {
      await record.recovery;
      if (!record.executorStale) return;
      await this.#recover(record);
    }
  }

  /** Lets everyone who needs the process meanwhile wait for this relaunch. */
  async #recover(record: AgentRecord): Promise<void> {
    const { executorRevision, accessMode } = record;
    const recovery = this.#relaunchExecutor(record, { executorRevision, accessMode });
    record.recovery = recovery;
    try {
      await recovery;
    } finally {
      if (record.recovery === recovery) record.recovery = undefined;
    }
  }

  async #relaunchExecutor(record: AgentRecord, policy: Policy): Promise<void> {
    if (!record.processExited) {
      await discard(record);
      record.processExited = true;
    }
    await this.#recoverProcess(record, policy);
  }

  async #recoverProcess(record: AgentRecord, policy: Policy): Promise<void> {
    let link: WorkerLink;
    try {
      link = await this.#relaunch(record, policy);
    } catch (error) {
      if (this.#isOpen(record)) {
        record.exit ??= { code: null };
        record.fault = describeError(error);
        this.refresh(record);
      }
      throw error;
    }
    if (!this.#isOpen(record)) {
      await discard(link);
      throw closedWhileReconnecting();
    }
    record.unsubscribe();
    record.worker = link.worker;
    record.unsubscribe = link.unsubscribe;
    record.executorStale = record.executorRevision !== policy.executorRevision;
    record.inbox = [];
    this.#bind(record, link);
    this.#emitInboxUpdated();
    this.refresh(record);
    this.emitAgentUpdated(record);
  }

  async #relaunch(record: AgentRecord, policy: Policy): Promise<WorkerLink> {
    const summary = await this.findSaved(record.id);
    if (!this.#isOpen(record)) throw closedWhileReconnecting();
    if (!summary) {
      throw new Error(
        "This task stopped before its conversation was saved. Start a new task to continue.",
      );
    }
    return this.#launch(record.id, {
      ...resumed(summary),
      title: record.title,
      workspaceRoot: record.workspaceRoot,
      unsafe: policy.accessMode === "full-access",
    });
  }

  #handleUpdate(record: AgentRecord, update: ReplicaUpdate) {
    if (!this.#isOpen(record)) return;
    const { activeConversationId } = record.worker.snapshot();
    const isElsewhere =
      "conversationId" in update && update.conversationId !== activeConversationId;
    if (!isElsewhere) this.refresh(record);
  }

  #handleExit(record: AgentRecord, code: number | null) {
    record.processExited = true;
    record.exit = { code };
    if (this.#isOpen(record)) this.refresh(record);
  }

  #project(record: AgentRecord): ProjectedChat {
    const { processExited, exit, fault } = record;
    const end = processExited ? { code: exit?.code ?? null, fault } : undefined;
    return record.taskChat.project(record.worker.snapshot(), end);
  }

  /** Takes over what the worker has told, and tells the listeners what that changed. */
  protected refresh(record: AgentRecord) {
    const { activeConversationId, replicas } = record.worker.snapshot();
    const isOnItsWay = activeConversationId !== null && !replicas.has(activeConversationId);
    if (isOnItsWay && !record.processExited) return;
    const previous = record.runtime;
    const projected = this.#project(record);
    const hasChatChanged = this.#publishChat(record, projected);
    record.runtime = projected.runtime;
    if (hasChatChanged || previous.state !== record.runtime.state) {
      record.lastActivityAt = this.options.now();
    }
    this.#syncInbox(record, previous, projected);
    this.#emitIfChanged(record);
  }

  /** Tells what is new in the chat; returns whether there was anything. */
  #publishChat(record: AgentRecord, { conversationId, messages }: ProjectedChat): boolean {
    const isSameConversation = record.conversationId === conversationId;
    const change = chatChange(record.chat, messages);
    record.conversationId = conversationId;
    record.chat = messages;
    if (!isSameConversation || change.kind === "rewound") {
      this.emitChatRewound(record.id, messages);
      return true;
    }
    for (const message of change.updated) this.emitChatUpdated(record.id, message);
    for (const message of change.appended) {
      if (message.role === "assistant") record.seen = false;
      this.emitChatAppended(record.id, message);
    }
    return change.updated.length + change.appended.length > 0;
  }

  #syncInbox(record: AgentRecord, previous: AgentRuntime, { pendingIds }: ProjectedChat) {
    const { id: agentId, title, runtime } = record;
    const { inbox, hasNews, changed } = updatedInbox(record.inbox, {
      agentId,
      title,
      previous,
      runtime,
      pendingIds,
      now: this.options.now(),
      newId: this.options.idFactory,
    });
    record.inbox = inbox;
    if (hasNews) record.seen = false;
    if (changed) this.#emitInboxUpdated();
  }

  protected noteActivity(record: AgentRecord) {
    record.lastActivityAt = this.options.now();
    this.emitAgentUpdated(record);
  }

  protected describeIdle(summary: Omit<SessionSummary, "sessionPath">): AgentDescriptor {
    return toIdleDescriptor(summary, this.options);
  }

  protected emitAgentUpdated(record: AgentRecord) {
    const descriptor = toDescriptor(record);
    record.published = JSON.stringify(descriptor);
    this.emitDescriptorUpdated(descriptor);
  }

  #emitIfChanged(record: AgentRecord) {
    if (JSON.stringify(toDescriptor(record)) !== record.published) this.emitAgentUpdated(record);
  }

  #emitInboxUpdated() {
    this.emitInboxItems([...this.agents.values()].flatMap(({ inbox }) => inbox));
  }
}

/** Ends a worker that nobody listens to any more. */
async function discard({ worker, unsubscribe }: Pick<WorkerLink, "worker" | "unsubscribe">) {
  unsubscribe();
  await worker.dispose();
}

function resumed({ title, workspaceRoot, model }: SessionSummary): SpawnOptions {
  return { title, workspaceRoot, resume: true, ...(model !== undefined && { model }) };
}

function closedWhileReconnecting(): Error {
  return new Error("This task was closed while reconnecting.");
}
