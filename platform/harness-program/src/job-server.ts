import { describeError, describeMismatch } from "@kyr/agent-protocol/errors.ts";
import { frameNotice } from "@kyr/agent-protocol/notice-frame.ts";
import {
  type Frame,
  JOB_DOC_KIND,
  type ModelChoice,
  PROMPTS_DOC_KIND,
  PROTOCOL_VERSION,
  requestSchema,
  type WireRequest,
} from "@kyr/agent-protocol/wire.ts";
import { Questions } from "./app/questions.ts";
import type { ModelSource } from "./model/models.ts";
import type { SavedSession } from "./session/saved-session.ts";
import type { Equipper, JobAgent } from "./turn/job-agent.ts";
import { JobView } from "./turn/job-view.ts";

export interface JobServerOptions {
  session: SavedSession;
  models: ModelSource;
  send: (frame: Frame) => void;
  /** Makes the agent's tools, and begins to read the documents. */
  equipper: (questions: Questions) => Promise<Equipper>;
}

const THINKING_LEVELS = ["off", "minimal", "low", "medium", "high", "xhigh", "max"];

/** One job as the app sees it: frames go out, requests come in, each is answered once. */
export class JobServer {
  readonly #options: JobServerOptions;
  readonly #view: JobView;
  readonly #questions: Questions;
  #agent: Promise<JobAgent> | undefined;
  #equipper: Promise<Equipper> | undefined;

  constructor(options: JobServerOptions) {
    const { session, send } = options;
    this.#options = options;
    this.#view = new JobView(send);
    this.#questions = new Questions({
      publish: (value) => send({ type: "doc", kind: PROMPTS_DOC_KIND, value }),
      answered: session.answered,
      recordAnswered: (id, question) => session.recordAnswered(id, question),
    });
  }

  /** Sends the hello frame and the conversation, after which the job is ready. */
  async announce(): Promise<void> {
    const { session, send } = this.#options;
    const { conversationId, job } = session;
    send({ type: "hello", protocol: PROTOCOL_VERSION, jobId: job.jobId, conversationId });
    this.#questions.publish();
    this.#showConversation();
    // Without a provider, the first prompt says what is missing.
    if (!session.model) await this.#chooseModel().catch(() => {});
    this.#showModel();
  }

  /** Lets the documents be read while the person still writes. A failure shows at the first prompt. */
  prepare(): void {
    this.#getEquipper().catch(() => {});
  }

  /** Handles one line from the app. Resolves with true when it asks the process to end. */
  async receive(line: string): Promise<boolean> {
    const request = this.#parse(line);
    if (!request) return false;
    const { id } = request;
    try {
      const data = await this.#serve(request);
      this.#options.send({ type: "response", id, ok: true, ...(data && { data }) });
    } catch (error) {
      this.#options.send({ type: "response", id, ok: false, error: describeError(error) });
    }
    return request.type === "shutdown";
  }

  /** Stops all work permanently. Finished work is already saved. */
  async close(): Promise<void> {
    await this.#stop();
    const equipper = await this.#equipper?.catch(() => undefined);
    await Promise.all([equipper?.close?.(), equipper?.tracer?.close()]);
  }

  async #stop(): Promise<void> {
    await (await this.#agent)?.abort();
  }

  #parse(line: string): WireRequest | undefined {
    const { send } = this.#options;
    let raw: unknown;
    try {
      raw = JSON.parse(line);
    } catch (error) {
      send({ type: "fault", message: `a request is no JSON: ${describeError(error)}` });
      return undefined;
    }
    const parsed = requestSchema.safeParse(raw);
    if (parsed.success) return parsed.data;
    const problem = `malformed request: ${describeMismatch(parsed.error)}`;
    const id = (raw as { id?: unknown } | null)?.id;
    if (typeof id === "string") send({ type: "response", id, ok: false, error: problem });
    else send({ type: "fault", message: problem });
    return undefined;
  }

  async #serve(request: WireRequest): Promise<object | undefined> {
    const { session } = this.#options;
    switch (request.type) {
      case "prompt":
        return this.#prompt(request.text, request.whenBusy);
      case "abort":
      case "shutdown":
        await this.#stop();
        return;
      case "set_model":
        await this.#chooseModel({ provider: request.provider, modelId: request.modelId });
        return this.#showModel();
      case "set_thinking_level":
        requireThinkingLevel(request.level);
        session.setThinkingLevel(request.level);
        return this.#showModel();
      case "refresh_models":
        return this.#showModel();
      case "rewind":
        // The agent first gives messages that are still held their place in this conversation.
        await (await this.#getAgent()).abort();
        session.rewind(request.entryId);
        this.#showConversation();
        return { conversationId: session.conversationId };
      case "attach":
        await (await this.#getAgent()).abort();
        session.attach(request.conversationId);
        this.#showConversation();
        return;
      case "compact":
        await (await this.#getAgent()).compact(request.instructions);
        return;
      case "note":
        (await this.#getAgent()).note(frameNotice(request.tag, request.text));
        return;
      case "answer":
        this.#questions.answer(request.promptId, request.answer);
    }
  }

  #showConversation(): void {
    const { session, send } = this.#options;
    this.#view.open(session.conversationId, session.entries);
    const value = { activeConversationId: session.conversationId };
    send({ type: "doc", kind: JOB_DOC_KIND, value });
  }

  async #prompt(text: string, whenBusy?: "steer" | "followUp"): Promise<undefined> {
    const askedAt = Date.now();
    if (!this.#options.session.model) {
      await this.#chooseModel();
      this.#showModel();
    }
    const agent = await this.#getAgent();
    await agent.prompt(text, whenBusy, askedAt);
    // A new prompt dismisses the questions that are still waiting.
    if (whenBusy !== "followUp") this.#questions.dismiss();
  }

  /** Switches the job to this model, or to the current default. */
  async #chooseModel(wanted: Partial<ModelChoice> = {}): Promise<void> {
    const { choice } = await this.#options.models.resolve(wanted);
    this.#options.session.setModel(choice);
  }

  #showModel(): undefined {
    const { session, send } = this.#options;
    const { model = null, thinkingLevel = null } = session;
    send({ type: "agent", model, thinkingLevel });
  }

  #getEquipper(): Promise<Equipper> {
    this.#equipper ??= this.#options.equipper(this.#questions).catch((error) => {
      this.#equipper = undefined;
      throw error;
    });
    return this.#equipper;
  }

  /** Loaded on demand: a job that is only viewed doesn't need the large model library. */
  #getAgent(): Promise<JobAgent> {
    this.#agent ??= this.#createAgent().catch((error) => {
      this.#agent = undefined;
      throw error;
    });
    return this.#agent;
  }

  async #createAgent(): Promise<JobAgent> {
    const { session, models } = this.#options;
    const [{ JobAgent }, equipment] = await Promise.all([
      import("./turn/job-agent.ts"),
      this.#getEquipper(),
    ]);
    return new JobAgent({ session, view: this.#view, models, ...equipment });
  }
}

export function requireThinkingLevel(level: string): void {
  if (!THINKING_LEVELS.includes(level)) throw new Error(`"${level}" is no thinking level`);
}
