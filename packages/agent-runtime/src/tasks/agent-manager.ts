import { randomUUID } from "node:crypto";
import type {
  AccessMode,
  AgentDescriptor,
  ChatMessage,
  UiDecision,
} from "@kyr/agent-protocol/domain.ts";
import {
  frameDeskSelection,
  frameNotice,
  unframeNotice,
} from "@kyr/agent-protocol/notice-frame.ts";
import { textOfChatMessage } from "@kyr/agent-protocol/projection.ts";
import type { Answer } from "@kyr/agent-protocol/wire.ts";
import {
  DEFAULT_THINKING_LEVEL,
  type ExternalSessionSource,
} from "@kyr/desktop-protocol/records.ts";
import type { ExternalSessionCatalog } from "@kyr/desktop-protocol/results.ts";
import { LONGEST_BREAK_MS } from "@kyr/desktop-protocol/viewer-attention.ts";
import { KeyedQueue } from "@kyr/node-kit/keyed-queue.ts";
import { createAgentEvents, subscriberOf } from "./agent-events.ts";
import { toIdleDescriptor } from "./descriptors.ts";
import {
  discard,
  Launcher,
  resumeOptions,
  type SpawnOptions,
  type WorkerFactory,
} from "./launcher.ts";
import { OpenJob } from "./open-job.ts";
import { NO_SESSION_STORE, type SessionStore, type SessionSummary } from "./session-store.ts";

/** An agent whose pages prompt it as they load could otherwise go on all night, at the person's cost. */
const MOST_UNATTENDED_PROMPTS = 20;

/** Something that happened in the application, as the chat and the agent are told of it. */
interface ApplicationPrompt {
  displayText: string;
  wireText: string;
  /** How many milliseconds ago the person pressed something where it comes from. */
  sincePress: number;
}

export interface AgentManagerOptions {
  workerFactory: WorkerFactory;
  sessionStore?: SessionStore;
  /** Makes a new unique id. */
  idFactory?: () => string;
  /** Milliseconds since the Unix epoch. */
  now?: () => number;
  /** Describes what is on screen for a job; put before what the person writes. */
  turnContext?: (agentId: string) => Promise<string | null>;
  /** Does what has to be done before the agent takes a turn, such as saving open documents. */
  beforeTurn?: (agentId: string) => Promise<void>;
  /** Whether a folder holds links to documents that were picked by hand. */
  isLinkedRoot?: (root: string) => boolean;
  /** Whether the app made a folder for a job that had none. */
  isEmptyWorkspaceRoot?: (root: string) => boolean;
}

const DEFAULTS = {
  sessionStore: NO_SESSION_STORE,
  idFactory: randomUUID,
  now: Date.now,
  turnContext: async () => null,
  beforeTurn: async () => {},
  isLinkedRoot: () => false,
  isEmptyWorkspaceRoot: () => false,
};

/**
 * Everything that can be done with the jobs of the app. Listeners get copies of messages and parts,
 * which they may keep or change.
 */
export class AgentManager {
  readonly #options: Required<AgentManagerOptions>;
  readonly #launcher: Launcher;
  readonly #events = createAgentEvents();
  readonly #jobs = new Map<string, OpenJob>();
  /** The processes that are being ended. */
  readonly #stops = new Set<Promise<void>>();
  /**
   * By job: the starts and ends of its process, and the commands that change its saved session. Only
   * one process may write a session, because each numbers the entries by what it has read.
   */
  readonly #sessionWork = new KeyedQueue();
  readonly #deletesInFlight = new Map<string, Promise<void>>();
  readonly #modelChanges = new KeyedQueue();

  readonly onAgentUpdated = subscriberOf(this.#events.agentUpdated);
  readonly onAgentRemoved = subscriberOf(this.#events.agentRemoved);
  /** Emits the whole chat of a job that was opened. */
  readonly onChatSeeded = subscriberOf(this.#events.chatSeeded);
  /** Emits the whole chat when it no longer continues what was emitted before. */
  readonly onChatRewound = subscriberOf(this.#events.chatRewound);
  readonly onChatAppended = subscriberOf(this.#events.chatAppended);
  readonly onChatUpdated = subscriberOf(this.#events.chatUpdated);
  /** Emits every item of every open job. */
  readonly onInboxUpdated = subscriberOf(this.#events.inboxUpdated);

  constructor(options: AgentManagerOptions) {
    this.#options = { ...DEFAULTS, ...options };
    this.#launcher = new Launcher(options.workerFactory);
  }

  // Jobs

  /** Every open job, then every job that is only saved. */
  async listAgents(): Promise<AgentDescriptor[]> {
    const saved = await this.#options.sessionStore.listAll();
    const idle = await Promise.all(saved.map((job) => toIdleDescriptor(job, this.#options)));
    return [
      ...this.#jobs.values().map((job) => job.toDescriptor()),
      ...idle.filter(({ id }) => !this.#jobs.has(id)),
    ];
  }

  async createAgent(options: Omit<SpawnOptions, "resume">): Promise<AgentDescriptor> {
    const { thinkingLevel = DEFAULT_THINKING_LEVEL } = options;
    return this.#open(this.#options.idFactory(), { ...options, thinkingLevel });
  }

  /** Opens a saved job. */
  async resumeAgent(agentId: string): Promise<AgentDescriptor> {
    if (this.#jobs.has(agentId)) throw new Error(`agent ${agentId} is already running`);
    const summary = await this.#findSaved(agentId);
    if (this.#deletesInFlight.has(agentId)) throw new Error("This task is being deleted.");
    if (!summary) {
      this.#events.agentRemoved.call(agentId);
      throw new Error(
        "This task's conversation could not be restored because its saved session is missing or cannot be read. It has been removed from your tasks.",
      );
    }
    return this.#sessionWork.run(agentId, () => this.#open(agentId, resumeOptions(summary)));
  }

  /** Ends a job's process; the job stays saved. */
  async closeAgent(agentId: string): Promise<void> {
    const job = this.#requireJob(agentId);
    const summary = await this.#stopThen(job, () => this.#findSaved(agentId));
    const idle = summary && (await toIdleDescriptor(summary, this.#options));
    // The job may have been deleted or reopened while its folder was asked.
    const isSaved = idle && (await this.#findSaved(agentId));
    if (this.#jobs.has(agentId)) return;
    if (isSaved) this.#events.agentUpdated.call(idle);
    else this.#events.agentRemoved.call(agentId);
  }

  /** Deletes a job and its conversation. A second call joins the first. */
  deleteJob(agentId: string): Promise<void> {
    const inFlight = this.#deletesInFlight.get(agentId);
    if (inFlight) return inFlight;
    const deletion = this.#delete(agentId).finally(() => this.#deletesInFlight.delete(agentId));
    this.#deletesInFlight.set(agentId, deletion);
    return deletion;
  }

  /** Ends every process, also those that are starting or stopping. Emits nothing. */
  async disposeAll(): Promise<void> {
    const closings = [...this.#jobs.values()].map((job) => job.process.close());
    this.#jobs.clear();
    await Promise.all([...closings, this.#launcher.cancel(), ...this.#stops]);
  }

  listExternalSessions(source: ExternalSessionSource): Promise<ExternalSessionCatalog> {
    return this.#options.sessionStore.listExternalSessions(source);
  }

  /** Saves the conversation of another assistant as a job, which is not opened yet. */
  async importExternalSession(
    ...request: Parameters<SessionStore["importExternalSession"]>
  ): Promise<AgentDescriptor> {
    const summary = await this.#options.sessionStore.importExternalSession(...request);
    return toIdleDescriptor(summary, this.#options);
  }

  /** Lets the job's next turn see documents that were added to its workspace. */
  refreshGrantsBeforeNextTurn(agentId: string): void {
    this.#jobs.get(agentId)?.process.outdate();
  }

  /** Gives every open job a new process with its next turn, because their environment has changed. */
  renewProcesses(): void {
    for (const { process } of this.#jobs.values()) process.outdate();
  }

  /** Takes effect with the job's next turn. */
  async setAgentAccessMode(agentId: string, mode: AccessMode): Promise<void> {
    const job = this.#requireJob(agentId);
    if (job.process.accessMode === mode) return;
    job.process.outdate(mode);
    job.emitAgentUpdated();
  }

  #requireJob(agentId: string): OpenJob {
    const job = this.#jobs.get(agentId);
    if (!job) throw new Error(`no agent registered with id ${agentId}`);
    return job;
  }

  async #findSaved(agentId: string): Promise<SessionSummary | undefined> {
    const saved = await this.#options.sessionStore.listAll();
    return saved.find((summary) => summary.agentId === agentId);
  }

  async #open(agentId: string, options: SpawnOptions): Promise<AgentDescriptor> {
    const link = await this.#launcher.launch(agentId, options);
    let job: OpenJob;
    try {
      job = new OpenJob(agentId, options, link, {
        ...this.#options,
        launcher: this.#launcher,
        sessionWork: this.#sessionWork,
        events: this.#events,
        findSaved: (id) => this.#findSaved(id),
        emitInboxUpdated: () => this.#emitInboxUpdated(),
      });
    } catch (error) {
      await discard(link);
      throw error;
    }
    this.#jobs.set(agentId, job);
    job.announce();
    return job.toDescriptor();
  }

  async #delete(agentId: string): Promise<void> {
    const deleteSaved = () =>
      this.#sessionWork.run(agentId, async () => {
        const summary = await this.#findSaved(agentId);
        if (summary) await this.#options.sessionStore.delete(summary.sessionPath);
      });
    const job = this.#jobs.get(agentId);
    await (job ? this.#stopThen(job, deleteSaved) : deleteSaved());
    this.#events.agentRemoved.call(agentId);
  }

  /**
   * Ends a job's process, then does some work in the session store. When that fails, the job is
   * emitted as idle before the error is passed on, so that no page goes on showing it as running.
   */
  async #stopThen<Result>(job: OpenJob, work: () => Promise<Result>): Promise<Result> {
    this.#jobs.delete(job.id);
    const stop = job.process.close();
    this.#stops.add(stop);
    await this.#sessionWork.run(job.id, () => stop);
    this.#stops.delete(stop);
    this.#emitInboxUpdated();
    try {
      return await work();
    } catch (error) {
      const summary = { ...job.toDescriptor(), agentId: job.id };
      const idle = await toIdleDescriptor(summary, this.#options);
      if (!this.#jobs.has(job.id)) this.#events.agentUpdated.call(idle);
      throw error;
    }
  }

  #emitInboxUpdated(): void {
    const items = [...this.#jobs.values()].flatMap(({ inbox }) => inbox);
    this.#events.inboxUpdated.call(items.map((item) => ({ ...item })));
  }

  // Turns

  /** Settles once the agent has taken the text. */
  async sendPrompt(agentId: string, text: string): Promise<void> {
    const job = this.#requireJob(agentId);
    job.unattendedPrompts = 0;
    await job.process.ensureCurrentExecutor();
    await job.process.ensureLiveProcess();
    const turn = await this.#withTurnContext(job, text);
    await job.process.prompt(turn);
    job.noteActivity();
  }

  /**
   * Prompts the agent with something that happened in the application. A busy agent takes it once
   * it is done with its turn.
   */
  async promptFromApplication(
    agentId: string,
    { displayText, wireText, sincePress }: ApplicationPrompt,
  ): Promise<void> {
    const job = this.#requireJob(agentId);
    const tag = unframeNotice(wireText)?.tag;
    if (tag === undefined || frameNotice(tag, displayText) !== wireText) {
      throw new Error("an application prompt's wireText must be frameNotice(tag, displayText)");
    }
    // What the person pressed before they stopped the agent doesn't start it again.
    const sinceStop = this.#options.now() - job.stoppedAt;
    if (sincePress < Math.min(sinceStop, LONGEST_BREAK_MS)) job.unattendedPrompts = 0;
    else if (++job.unattendedPrompts > MOST_UNATTENDED_PROMPTS) {
      throw new Error(
        "Pages can't start this agent on their own any more. Press something in the page, or write a message, if it should go on.",
      );
    }
    const { state } = job;
    const isBusy = state === "working" || state === "needs-input";
    if (!isBusy) {
      await job.process.ensureCurrentExecutor();
      await job.process.ensureLiveProcess();
    }
    const text = isBusy ? wireText : await this.#withTurnContext(job, wireText);
    await job.process.prompt(text, { whenBusy: "followUp" });
    job.noteActivity();
  }

  async #withTurnContext(job: OpenJob, text: string): Promise<string> {
    await this.#options.beforeTurn(job.id);
    const context = await this.#options.turnContext(job.id);
    // The job's access mode may have changed meanwhile.
    await job.process.ensureCurrentExecutor();
    return context === null ? text : `${context}\n\n${text}`;
  }

  /** Goes back to before a person's message; returns its text, to be written anew. */
  async rewindToMessage(agentId: string, messageId: string): Promise<{ text: string }> {
    const job = this.#requireJob(agentId);
    if (job.state === "working") {
      throw new Error(`cannot rewind agent ${agentId} while a turn is in flight`);
    }
    const message = job.messages.find(({ id }) => id === messageId);
    if (!message) throw new Error(`agent ${agentId} has no message ${messageId}`);
    const { role, entryId, selection = [] } = message;
    if (role !== "user") {
      throw new Error(
        `message ${messageId} is a ${role} message; only a user message can be rewound to`,
      );
    }
    if (entryId === undefined) {
      throw new Error(`message ${messageId} has no transcript entry; it cannot be rewound to`);
    }
    await job.process.ensureLiveProcess();
    await job.process.rewind(entryId);
    job.refresh();
    return { text: frameDeskSelection(textOfChatMessage(message), selection) };
  }

  /** Changes of one job's model happen one after the other. */
  async setAgentModel(
    agentId: string,
    choice: { provider: string; modelId: string; thinkingLevel?: string },
  ): Promise<void> {
    const job = this.#requireJob(agentId);
    await this.#modelChanges.run(agentId, () => this.#changeModel(job, choice));
  }

  async #changeModel(
    job: OpenJob,
    { provider, modelId, thinkingLevel }: Parameters<AgentManager["setAgentModel"]>[1],
  ): Promise<void> {
    await job.process.ensureLiveProcess();
    await job.process.worker.setModel(provider, modelId);
    if (thinkingLevel !== undefined) await job.process.worker.setThinkingLevel(thinkingLevel);
    job.emitAgentUpdated();
  }

  /** Adds a notice of the application to the conversation, whether or not its process runs. */
  async postNotice(agentId: string, text: string, tag = "document-restored"): Promise<void> {
    const { written } = await this.#sessionWork.run(agentId, async () => {
      const process = this.#jobs.get(agentId)?.process;
      // Not awaited here: a process that hangs must not hold up its own replacement.
      if (process && !process.end) return { written: process.worker.note(text, tag) };
      return { written: await this.#appendToSaved(agentId, text, tag) };
    });
    await written;
  }

  async #appendToSaved(agentId: string, text: string, tag: string): Promise<void> {
    const summary = await this.#findSaved(agentId);
    if (!summary) throw new Error(`no persisted session for agent ${agentId}`);
    return this.#options.sessionStore.appendNote(summary.sessionPath, text, tag);
  }

  async respondToRequest(agentId: string, requestId: string, decision: UiDecision): Promise<void> {
    const job = this.#requireJob(agentId);
    const { pending = {} } = job.process.worker.snapshot().prompts ?? {};
    if (!Object.hasOwn(pending, requestId)) {
      throw new Error(`agent ${agentId} has no pending request ${requestId}`);
    }
    await job.process.worker.answer(requestId, answerOf(decision));
    job.noteActivity();
  }

  /** Stops the turn. Then pages start the agent again only when the person presses something in them. */
  async abortAgent(agentId: string): Promise<void> {
    const job = this.#requireJob(agentId);
    job.stoppedAt = this.#options.now();
    job.unattendedPrompts = MOST_UNATTENDED_PROMPTS;
    await job.process.abort();
  }

  async markSeen(agentId: string): Promise<void> {
    this.#requireJob(agentId).markSeen();
  }

  async getChat(agentId: string): Promise<ChatMessage[]> {
    return this.#requireJob(agentId).copyChat();
  }
}

function answerOf(decision: UiDecision): Answer {
  switch (decision.kind) {
    case "confirm":
      return { confirmed: decision.confirmed };
    case "value":
      return { value: decision.value };
    case "cancel":
      return { cancelled: true };
    default:
      throw new Error(`unhandled UiDecision: ${JSON.stringify(decision)}`);
  }
}
