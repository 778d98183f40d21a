import {
  type AgentContext,
  type AgentEvent,
  type AgentLoopConfig,
  type AgentTool,
  runAgentLoopContinue,
  type StreamFn,
} from "@earendil-works/pi-agent-core";
import {
  type AssistantMessage,
  clampThinkingLevel,
  contentText,
  createInitialSystemMessage,
  isContextOverflow,
  type Message,
  type ModelThinkingLevel,
  toToolDeclaration,
} from "@earendil-works/pi-ai";
import { cleanupSessionResources } from "@earendil-works/pi-ai/session-resources";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { untilAborted } from "@kyr/node-kit/until-aborted.ts";
import type { TurnTrace } from "../app/turn-trace.ts";
import type { TurnTracer } from "../app/turn-tracer.ts";
import { fillOf, type SummaryOptions, summaryOf } from "../model/compaction.ts";
import { modelForLibrary, SHARES } from "../model/context-shares.ts";
import { modelMessages, toolTextsIn } from "../model/model-context.ts";
import type { ModelSource, UsableModel } from "../model/models.ts";
import { readableError, refuseWebPage } from "../model/provider-errors.ts";
import { withReplyLimit } from "../model/reply-limit.ts";
import { isPictureRefusal } from "../model/request-pictures.ts";
import { isWorthRetrying, waitBeforeRetry } from "../model/retries.ts";
import { cutPartOf, hasWords } from "../model/steps.ts";
import {
  type Entry,
  type EntryKind,
  NO_USAGE,
  type SavedSession,
  type Summary,
} from "../session/saved-session.ts";
import { fittingServerTools } from "../tools/mcp-share.ts";
import type { Tool } from "../tools/tool.ts";
import { agentTool } from "./agent-tool.ts";
import { earlierChangesNotice } from "./earlier-changes.ts";
import type { CompactionReason, JobView, LiveState } from "./job-view.ts";
import { TurnProgress } from "./turn-progress.ts";

/** What the agent works with in one turn. */
export interface Equipment {
  systemPrompt: string;
  tools: Tool[];
  /** The tools of MCP servers, which the model gets as far as they fit into its context. */
  serverTools?: Tool[];
}

export interface Equipper {
  /**
   * Called before each turn, so that a turn sees tools and settings as they are then. The person asked for the turn at
   * `askedAt`, in milliseconds since 1970.
   */
  equip: (askedAt: number) => Promise<Equipment>;
  /** Called before each request to the model, with the texts of `toolTextsIn`. */
  onRequest?: (toolTexts: readonly string[]) => void;
  /** Called with each reply that failed. */
  onFailedReply?: (reply: AssistantMessage) => void;
  /** Records the turns, where the app names a trace relay. */
  tracer?: TurnTracer | undefined;
  /** Called before the process ends: releases locks that others may wait for. */
  close?: () => Promise<void>;
}

export interface JobAgentOptions extends Equipper {
  session: SavedSession;
  view: JobView;
  models: ModelSource;
}

/** How often a request that is too long is tried again, each time with less in it. */
const MAX_OVERFLOWS = 4;
/** How long a provider may be silent. A model on one's own machine has no such limit. */
const SILENCE_LIMIT_MS = 300_000;
/** How long after the start of a reply its connection is used again. Later it may be dead, without a sign of it. */
const CONNECTION_LIMIT_MS = 60_000;

/**
 * Runs the turns of a job: asks the model, lets it use its tools, and records every step in the
 * session before showing it.
 */
export class JobAgent {
  readonly #options: JobAgentOptions;
  #stop: AbortController | undefined;
  #turn: Promise<void> = Promise.resolve();
  #trace: TurnTrace | undefined;
  #usable: UsableModel | undefined;
  #equipment: Equipment = { systemPrompt: "", tools: [] };
  /** True while a model request is in flight; other messages are held until its reply ends. */
  #isAsking = false;
  /** The person has written something that no request to the model has included yet. */
  #hasUnanswered = false;
  #failures = 0;
  #progress = new TurnProgress();
  /** The keys of messages that wait for the reply, or for the whole turn, to end. */
  #heldForReply: number[] = [];
  #heldForTurn: number[] = [];

  constructor(options: JobAgentOptions) {
    this.#options = options;
    // Messages of an earlier run wait until now when the disk was full as the job was opened.
    this.#release(options.session.heldKeys);
  }

  get isBusy(): boolean {
    return this.#stop !== undefined;
  }

  /**
   * Accepts a prompt. While a turn runs, the agent gets it at its next step, or with "followUp"
   * once it has finished. Throws when no model can answer; nothing is recorded then.
   */
  async prompt(
    text: string,
    whenBusy: "steer" | "followUp" = "steer",
    askedAt = Date.now(),
  ): Promise<void> {
    // A turn that was stopped answers nothing more, but may first have to finish a change.
    if (this.#stop?.signal.aborted) await this.#turn;
    if (!this.isBusy) {
      await this.#resolveModel();
      const earlierChanges = earlierChangesNotice(this.#options.session);
      if (earlierChanges) this.note(earlierChanges);
    }
    const message: Message = { role: "user", content: text, timestamp: Date.now() };
    const { session } = this.#options;
    if (!this.isBusy) this.#start(() => this.#answer(askedAt), session.append("pi.user", message));
    else if (whenBusy === "steer") this.#say("pi.user", message);
    else this.#heldForTurn.push(session.hold("pi.user", message));
  }

  /** Records something that happened, for the model to know at its next step. */
  note(text: string): void {
    this.#say("tessary.notice", { role: "user", content: text, timestamp: Date.now() });
  }

  /** Stops the turn; resolves when it has ended. */
  async abort(): Promise<void> {
    this.#stop?.abort();
    await this.#turn;
  }

  /** Summarizes the conversation, to make room in the model's context. */
  async compact(instructions?: string): Promise<void> {
    await this.#resolveModel();
    if (this.isBusy) throw new Error("A conversation can't be compacted while a turn is running.");
    this.#hasUnanswered = false;
    this.#start(async () => {
      const compaction = this.#compact("manual", { instructions, isAsked: true });
      await compaction.catch((error) => this.#recordFailure(error));
      // What was written meanwhile is answered, also when there is no summary.
      if (this.#hasUnanswered) await this.#answer();
    });
  }

  #say(kind: EntryKind, message: Message): void {
    const { session } = this.#options;
    if (this.#isAsking) this.#heldForReply.push(session.hold(kind, message));
    else this.#show(session.append(kind, message));
  }

  #release(keys: number[]): void {
    for (const key of keys.splice(0)) this.#show(this.#options.session.release(key));
  }

  #show(entry: Entry, live?: Partial<LiveState>): void {
    if (entry.kind === "pi.user") {
      this.#hasUnanswered = true;
      // The person may have asked for less.
      this.#progress.forgetSetbacks();
    }
    this.#trace?.record(entry.message);
    this.#options.view.add(entry, live);
  }

  /** Starts a turn. Its prompt and the running state reach the view in one update. */
  #start(work: () => Promise<unknown>, prompt?: Entry): void {
    this.#stop = new AbortController();
    this.#progress = new TurnProgress();
    this.#trace = this.#options.tracer?.startTurn(prompt?.message.content);
    const run = { startedAt: Date.now() };
    if (prompt) this.#show(prompt, { run });
    else this.#options.view.update({ run });
    this.#turn = this.#finish(work);
    // A turn that can't be saved, as on a full disk, ends the process by an unhandled rejection, and the next
    // process goes on from what is saved. Whoever awaits the turn handles its own, so this one is nobody's.
    void this.#turn.then();
  }

  async #finish(work: () => Promise<unknown>): Promise<void> {
    try {
      await work().catch((error) => this.#recordFailure(error));
      // What waited for the end of the work is answered, also when that has failed.
      while (this.#heldForTurn.length > 0 && !this.#signal.aborted) {
        this.#release(this.#heldForTurn);
        await this.#answer().catch((error) => this.#recordFailure(error));
      }
    } finally {
      this.#isAsking = false;
      this.#stop = undefined;
      // A connection that is kept until the next turn may be dead by then, without a sign of it.
      cleanupSessionResources(this.#options.session.job.jobId);
      this.#trace?.end();
      this.#trace = undefined;
      this.#release(this.#heldForReply);
      this.#release(this.#heldForTurn);
      const nothing = { run: undefined, generation: undefined, tools: undefined };
      this.#options.view.update({ ...nothing, compactions: undefined });
      this.#options.view.flush();
    }
  }

  get #lastReply(): AssistantMessage | undefined {
    const last = this.#options.session.entries.findLast(({ kind }) => kind === "pi.assistant");
    return last?.message as AssistantMessage | undefined;
  }

  get #signal(): AbortSignal {
    return this.#stop!.signal;
  }

  /** Calls the model until it has answered every message. */
  async #answer(askedAt = Date.now()): Promise<void> {
    this.#failures = 0;
    this.#equipment = await untilAborted(this.#options.equip(askedAt), this.#signal);
    while (!this.#signal.aborted) {
      await runAgentLoopContinue(
        this.#context(),
        this.#loopConfig(),
        (event) => this.#onEvent(event),
        this.#signal,
        (...request) => this.#usable!.stream(...request),
      );
      if (!this.#hasUnanswered && !(await this.#shouldTryAgain())) return;
    }
  }

  #loopConfig(): AgentLoopConfig {
    return {
      ...this.#modelSettings(),
      convertToLlm: (messages) => messages as Message[],
      sessionId: this.#options.session.job.jobId,
      identity: { userAgent: { custom: "Tessary" }, attribution: null },
      prepareRequest: async () => {
        this.#progress.requireHeadway();
        await this.#resolveModel();
        let context = this.#context();
        const { fullness } = fillOf(context.messages as Message[], this.#usable!);
        const mustShrink = fullness > SHARES.fullest;
        if (mustShrink || (fullness > SHARES.full && !this.#progress.givesNoSummary)) {
          await this.#compact("threshold", { mustShrink });
          context = this.#context();
        }
        const reply = this.#lastReply;
        // The machine may have slept while a tool worked or the person was asked something.
        if (reply && Date.now() - reply.timestamp > CONNECTION_LIMIT_MS) {
          cleanupSessionResources(this.#options.session.job.jobId);
        }
        this.#isAsking = true;
        this.#hasUnanswered = false;
        this.#options.onRequest?.(toolTextsIn(context.messages as Message[]));
        const { model, reasoning } = this.#modelSettings();
        this.#trace?.startRequest(model.id);
        return { context, model, thinkingLevel: reasoning ?? "off" };
      },
      finishTurn: () => (this.#hasUnanswered ? { action: "continue" } : undefined),
    };
  }

  /** The current model and thinking level. Both may change during a turn. */
  #modelSettings(): Pick<AgentLoopConfig, "model" | "reasoning"> {
    const { model } = this.#usable!;
    const wanted = this.#progress.thinksTooLong
      ? "off"
      : (this.#options.session.thinkingLevel ?? "off");
    const level = clampThinkingLevel(model, wanted as ModelThinkingLevel);
    return level === "off" ? { model } : { model, reasoning: level };
  }

  async #resolveModel(): Promise<void> {
    const { models, session } = this.#options;
    const usable = await models.resolve(session.model ?? {});
    const stream: StreamFn = (model, context, options) =>
      usable.stream(modelForLibrary(model), context, {
        ...options,
        timeoutMs: SILENCE_LIMIT_MS,
        onResponse: refuseWebPage,
      });
    this.#usable = { ...usable, stream: withReplyLimit(stream) };
  }

  #context(): AgentContext {
    const { session } = this.#options;
    const { model } = this.#usable!;
    const { systemPrompt, tools: ownTools, serverTools = [] } = this.#equipment;
    const usableTool = (tool: Tool) => agentTool(tool, (callId) => session.recordChange(callId));
    const own = fillOf(headOf(systemPrompt, ownTools.map(usableTool)), this.#usable!);
    if (own.fullness > SHARES.instructions) {
      const context = model.contextWindow.toLocaleString("en");
      throw new Error(
        `“${model.name}” can't work here: the agent's instructions and tools nearly fill its context of ${context} tokens. Choose a model with a larger context.`,
      );
    }
    const fitting = fittingServerTools(serverTools, model, own.overhead);
    const tools = [...ownTools, ...fitting.tools].map(usableTool);
    const head = headOf([systemPrompt, fitting.note].filter(Boolean).join("\n\n"), tools);
    const { overhead } = fillOf(head, this.#usable!);
    const messages = modelMessages(session.entries, this.#summary, model, overhead);
    return { messages: [...head, ...messages], tools };
  }

  get #summary(): Summary | undefined {
    return this.#progress.excerpt ?? this.#options.session.summary;
  }

  #onEvent(event: AgentEvent): void {
    switch (event.type) {
      case "message_start":
      case "message_update":
        if (event.message.role !== "assistant") return;
        this.#options.view.update({
          generation: { attempt: this.#failures + 1, message: event.message },
        });
        return;
      case "message_end":
        this.#record(event.message as Message);
        return;
      case "tool_execution_start":
        this.#showTool(event.toolCallId, "");
        return;
      case "tool_execution_update":
        this.#showTool(event.toolCallId, contentText(event.partialResult.content, ""));
    }
  }

  #record(given: Message): void {
    const { session, view } = this.#options;
    const cut = cutPartOf(given);
    const stopReason = cut === "call" ? "toolUse" : "stop";
    const message = cut ? ({ ...given, stopReason } as AssistantMessage) : given;
    if (message.role === "assistant") {
      this.#progress.noteReply(message, cut);
      this.#isAsking = false;
      const failed = message.stopReason === "error";
      this.#failures = failed ? this.#failures + 1 : 0;
      if (failed) this.#options.onFailedReply?.(message);
      this.#show(session.append("pi.assistant", message), { generation: undefined });
      if (this.#progress.excerpt && !failed && message.stopReason !== "aborted") {
        session.summarise(this.#progress.excerpt);
        this.#progress.excerpt = undefined;
      }
      this.#release(this.#heldForReply);
    } else if (message.role === "toolResult") {
      this.#progress.noteResult(message, this.#lastReply);
      const tools = view.live.tools?.filter((tool) => tool.callId !== message.toolCallId);
      this.#show(session.append("pi.tool-result", message), { tools });
    }
  }

  #showTool(callId: string, output: string): void {
    const { view } = this.#options;
    const others = view.live.tools?.filter((tool) => tool.callId !== callId) ?? [];
    view.update({ tools: [...others, { callId, output }] });
  }

  /**
   * Decides whether to ask again after a reply that failed or said nothing, after waiting or compacting
   * the context when that may help.
   */
  async #shouldTryAgain(): Promise<boolean> {
    const { session, view } = this.#options;
    // The app may have recorded something while the model was asked.
    const last = session.entries.findLast(({ kind }) => kind !== "tessary.notice")?.message;
    if (last?.role !== "assistant") return false;
    // Some servers announce a tool call and make none.
    if (["stop", "toolUse"].includes(last.stopReason) && !hasWords(last.content)) {
      if (!this.#progress.setBack("silences")) return true;
      throw new Error("The model gave no answer. Ask again, or choose another model.");
    }
    if (last.stopReason !== "error") return false;
    // The pictures that may be the cause are left out from now on.
    if (isPictureRefusal(last))
      return this.#failures === 1 && !this.#progress.setBack("refusedPictures");
    if (isContextOverflow(last)) {
      if (this.#failures > MAX_OVERFLOWS) return false;
      await this.#compact("overflow", { mustShrink: true });
      return !this.#signal.aborted;
    }
    if (!isWorthRetrying(last, this.#failures)) return false;
    const error = readableError(last.errorMessage ?? "");
    view.update({ generation: { attempt: this.#failures + 1, retry: { error } } });
    await waitBeforeRetry(this.#failures, this.#signal);
    return true;
  }

  async #compact(reason: CompactionReason, options: SummaryOptions): Promise<void> {
    if (this.#progress.setBack("summaries")) {
      throw new Error(
        "This took more reading than the model can keep in mind, so it was stopped. Ask about fewer documents at a time, or choose a model with a larger context.",
      );
    }
    const { session, view } = this.#options;
    view.update({ compactions: [{ reason }], generation: undefined });
    const conversation = { entries: session.entries, summary: this.#summary };
    const { density, overhead } = fillOf(this.#context().messages as Message[], this.#usable!);
    const summary = await summaryOf(conversation, this.#usable!, this.#signal, {
      ...options,
      density,
      overhead,
    }).finally(() => view.update({ compactions: undefined }));
    if (summary) this.#progress.excerpt = summary.isExcerpt && summary;
    if (summary && !summary.isExcerpt) session.summarise(summary);
    this.#progress.givesNoSummary = !summary && reason === "threshold";
  }

  /** An error of the harness is recorded like a failed reply of the model. */
  #recordFailure(error: unknown): void {
    if (this.#signal.aborted) return;
    const { choice, model } = this.#usable!;
    this.#record({
      role: "assistant",
      content: [],
      api: model.api,
      provider: choice.provider,
      model: choice.modelId,
      usage: NO_USAGE,
      stopReason: "error",
      errorMessage: describeError(error),
      timestamp: Date.now(),
    });
  }
}

/** The message that a request begins with, if there is anything to say in it. */
function headOf(instructions: string, tools: readonly AgentTool[]): Message[] {
  const head = createInitialSystemMessage(instructions, tools.map(toToolDeclaration));
  return head ? [head] : [];
}
