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
import type { ExternalSessionSource } from "@kyr/desktop-protocol/records.ts";
import type { ExternalSessionCatalog } from "@kyr/desktop-protocol/results.ts";
import { KeyedQueue } from "@kyr/node-kit/keyed-queue.ts";
import type { AgentRecord, SpawnOptions } from "./agent-record.ts";
import { toDescriptor } from "./descriptors.ts";
import { type AgentManagerOptions, OpenTasks } from "./open-tasks.ts";
import type { SessionStore } from "./session-store.ts";
import type { AgentRuntime, ProjectedChat } from "./task-chat.ts";

export type { AgentManagerOptions, AgentRecord, AgentRuntime, ProjectedChat, SpawnOptions };

/**
 * Everything that can be done with the tasks of the app. Each open task has a process of its own,
 * which is never restarted by itself: when it has ended, or when what it may reach has changed, the
 * next turn that needs it starts a new one, which goes on with the saved task.
 */
export class AgentManager extends OpenTasks {
  readonly #deletesInFlight = new Map<string, Promise<void>>();
  readonly #modelChanges = new KeyedQueue();

  // Tasks

  /** Every open task, then every task that is only saved. */
  async listAgents(): Promise<AgentDescriptor[]> {
    const saved = await this.store.listAll();
    return [
      ...this.agents.values().map(toDescriptor),
      ...saved
        .filter(({ agentId }) => !this.agents.has(agentId))
        .map((summary) => this.describeIdle(summary)),
    ];
  }

  async createAgent(options: Omit<SpawnOptions, "resume">): Promise<AgentDescriptor> {
    return toDescriptor(await this.spawnRecord(this.options.idFactory(), options));
  }

  /** Opens a saved task. */
  async resumeAgent(agentId: string): Promise<AgentDescriptor> {
    if (this.agents.has(agentId)) throw new Error(`agent ${agentId} is already running`);
    const summary = await this.findSaved(agentId);
    if (this.#deletesInFlight.has(agentId)) throw new Error("This task is being deleted.");
    if (!summary) {
      this.emitAgentRemoved(agentId);
      throw new Error(
        "This task's conversation could not be restored because its saved session is missing or cannot be read. It has been removed from your tasks.",
      );
    }
    return toDescriptor(await this.reopen(summary));
  }

  /** Ends a task's process; the task stays saved. */
  async closeAgent(agentId: string): Promise<void> {
    const record = this.requireRecord(agentId);
    await this.stopProcess(record);
    const summary = await this.afterStop(record, () => this.findSaved(agentId));
    // It may have been opened again meanwhile.
    if (this.agents.has(agentId)) return;
    if (summary) this.emitDescriptorUpdated(this.describeIdle(summary));
    else this.emitAgentRemoved(agentId);
  }

  /** Deletes a task and its conversation. A second call joins the first. */
  deleteJob(agentId: string): Promise<void> {
    const inFlight = this.#deletesInFlight.get(agentId);
    if (inFlight) return inFlight;
    const deletion = this.#delete(agentId).finally(() => this.#deletesInFlight.delete(agentId));
    this.#deletesInFlight.set(agentId, deletion);
    return deletion;
  }

  async #delete(agentId: string): Promise<void> {
    const record = this.agents.get(agentId);
    if (record) await this.stopProcess(record);
    await this.afterStop(record, async () => {
      const summary = await this.findSaved(agentId);
      if (summary) await this.store.delete(summary.sessionPath);
    });
    this.emitAgentRemoved(agentId);
  }

  listExternalSessions(source: ExternalSessionSource): Promise<ExternalSessionCatalog> {
    return this.store.listExternalSessions(source);
  }

  /** Saves the conversation of another assistant as a task, which is not opened yet. */
  async importExternalSession(
    ...request: Parameters<SessionStore["importExternalSession"]>
  ): Promise<AgentDescriptor> {
    return this.describeIdle(await this.store.importExternalSession(...request));
  }

  /** Lets the task's next turn see documents that were added to its workspace. */
  refreshGrantsBeforeNextTurn(agentId: string): void {
    const record = this.agents.get(agentId);
    if (record) outdate(record);
  }

  /** Takes effect with the task's next turn. */
  async setAgentAccessMode(agentId: string, mode: AccessMode): Promise<void> {
    const record = this.requireRecord(agentId);
    if (record.accessMode === mode) return;
    record.accessMode = mode;
    outdate(record);
    this.emitAgentUpdated(record);
  }

  // Turns

  /** Settles once the agent has taken the text. */
  async sendPrompt(agentId: string, text: string): Promise<void> {
    const record = this.requireRecord(agentId);
    await this.ensureCurrentExecutor(record);
    await this.ensureLiveProcess(record);
    await record.worker.prompt(await this.#withTurnContext(record, text));
    this.noteActivity(record);
  }

  /**
   * Prompts the agent with something that happened in the application. A busy agent takes it once
   * it is done with its turn.
   */
  async promptFromApplication(
    agentId: string,
    { displayText, wireText }: { displayText: string; wireText: string },
  ): Promise<void> {
    const record = this.requireRecord(agentId);
    const tag = unframeNotice(wireText)?.tag;
    if (tag === undefined || frameNotice(tag, displayText) !== wireText) {
      throw new Error("an application prompt's wireText must be frameNotice(tag, displayText)");
    }
    const { state } = record.runtime;
    const isBusy = state === "working" || state === "needs-input";
    if (!isBusy) await this.ensureCurrentExecutor(record);
    const text = isBusy ? wireText : await this.#withTurnContext(record, wireText);
    await record.worker.prompt(text, { whenBusy: "followUp" });
    this.noteActivity(record);
  }

  async #withTurnContext(record: AgentRecord, text: string): Promise<string> {
    await this.options.beforeTurn(record.id);
    const context = await this.options.turnContext(record.id);
    // What the process may reach can have changed meanwhile.
    await this.ensureCurrentExecutor(record);
    return context === null ? text : `${context}\n\n${text}`;
  }

  /** Goes back to before a person's message; returns its text, to be written anew. */
  async rewindToMessage(agentId: string, messageId: string): Promise<{ text: string }> {
    const record = this.requireRecord(agentId);
    if (record.runtime.state === "working") {
      throw new Error(`cannot rewind agent ${agentId} while a turn is in flight`);
    }
    const message = record.chat.find(({ id }) => id === messageId);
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
    await this.ensureLiveProcess(record);
    await record.worker.rewind(entryId);
    this.refresh(record);
    return { text: frameDeskSelection(textOfChatMessage(message), selection) };
  }

  /** Changes of one task's model happen one after the other. */
  async setAgentModel(
    agentId: string,
    choice: { provider: string; modelId: string; thinkingLevel?: string },
  ): Promise<void> {
    const record = this.requireRecord(agentId);
    await this.#modelChanges.run(agentId, () => this.#changeModel(record, choice));
  }

  async #changeModel(
    record: AgentRecord,
    { provider, modelId, thinkingLevel }: Parameters<AgentManager["setAgentModel"]>[1],
  ): Promise<void> {
    await this.ensureLiveProcess(record);
    await record.worker.setModel(provider, modelId);
    if (thinkingLevel !== undefined) await record.worker.setThinkingLevel(thinkingLevel);
    this.emitAgentUpdated(record);
  }

  /** Tells the agent what happened in the application, whether or not its process runs. */
  async postNotice(agentId: string, text: string, tag = "document-restored"): Promise<void> {
    const record = this.agents.get(agentId);
    await Promise.allSettled([record?.recovery]);
    if (record && !record.processExited) return record.worker.note(text, tag);
    const summary = await this.findSaved(agentId);
    if (!summary) throw new Error(`no persisted session for agent ${agentId}`);
    return this.store.appendNote(summary.sessionPath, text, tag);
  }

  async respondToRequest(agentId: string, requestId: string, decision: UiDecision): Promise<void> {
    const record = this.requireRecord(agentId);
    const { pending = {} } = record.worker.snapshot().prompts ?? {};
    if (!Object.hasOwn(pending, requestId)) {
      throw new Error(`agent ${agentId} has no pending request ${requestId}`);
    }
    await record.worker.answer(requestId, answerOf(decision));
    this.noteActivity(record);
  }

  async abortAgent(agentId: string): Promise<void> {
    await this.requireRecord(agentId).worker.abort();
  }

  async markSeen(agentId: string): Promise<void> {
    const record = this.requireRecord(agentId);
    record.seen = true;
    this.emitAgentUpdated(record);
  }

  async getChat(agentId: string): Promise<ChatMessage[]> {
    return structuredClone([...this.requireRecord(agentId).chat]);
  }
}

/** What the process may reach has changed since it was started. */
function outdate(record: AgentRecord) {
  record.executorRevision++;
  record.executorStale = true;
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
