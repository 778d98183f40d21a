import { describeError } from "@kyr/agent-protocol/errors.ts";
import {
  type Answer,
  type FrameOf,
  parseRewindResult,
  type RewindResult,
  type WireRequest,
} from "@kyr/agent-protocol/wire.ts";
import { HandlerSet } from "@kyr/node-kit/handler-set.ts";
import {
  initialSnapshot,
  type JobSnapshot,
  type ReplicaUpdate,
  reduceFrame,
  type StateFrame,
} from "./replica.ts";

type WithoutId<Request> = Request extends unknown ? Omit<Request, "id"> : never;

/** A request before it gets its id. */
export type RequestBody = WithoutId<WireRequest>;

/**
 * The agent of one job, without the process that runs it: what it has told so far, and what it can
 * be asked. It tells its owner of updates, of faults (a line of text each) and of its exit.
 */
export abstract class JobWorkerCore {
  #snapshot: JobSnapshot;
  readonly #updateHandlers = new HandlerSet<[ReplicaUpdate]>();
  readonly #faultHandlers = new HandlerSet<[string]>();
  readonly #exitHandlers = new HandlerSet<[number | null]>();
  readonly #missing = new Set(["hello", "view", "agent"]);
  readonly #readiness = Promise.withResolvers<void>();
  /** A request got no answer in time, and nothing was heard from the process since. */
  isUnresponsive = false;
  #desynchronised = false;
  #exit: { code: number | null } | undefined;

  constructor(jobId: string) {
    this.#snapshot = initialSnapshot(jobId);
    // Nobody has to wait for the readiness.
    this.#readiness.promise.catch(() => {});
  }

  /** Sends a request and gives the data of its answer. */
  protected abstract send(body: RequestBody): Promise<unknown>;

  /** Ends the process; settles when it is gone. */
  abstract dispose(): Promise<void>;

  snapshot(): JobSnapshot {
    return this.#snapshot;
  }

  /** Settles once the agent has said who it is, what it shows and which model it uses. */
  ready(): Promise<void> {
    return this.#readiness.promise;
  }

  onUpdate(handler: (update: ReplicaUpdate) => void): () => void {
    return this.#updateHandlers.add(handler);
  }

  onFault(handler: (message: string) => void): () => void {
    return this.#faultHandlers.add(handler);
  }

  /** After the exit, the handler is called at once. */
  onExit(handler: (code: number | null) => void): () => void {
    if (!this.#exit) return this.#exitHandlers.add(handler);
    handler(this.#exit.code);
    return () => {};
  }

  async prompt(
    text: string,
    options: { whenBusy?: "steer" | "followUp"; requestId?: string } = {},
  ): Promise<void> {
    await this.#request({ type: "prompt", text, ...options });
  }

  async abort(): Promise<void> {
    await this.#request({ type: "abort" });
  }

  async setModel(provider: string, modelId: string): Promise<void> {
    await this.#request({ type: "set_model", provider, modelId });
  }

  async setThinkingLevel(level: string): Promise<void> {
    await this.#request({ type: "set_thinking_level", level });
  }

  async refreshModels(): Promise<void> {
    await this.#request({ type: "refresh_models" });
  }

  /** Goes back to the point before the person's entry with this id. */
  async rewind(entryId: number): Promise<RewindResult> {
    return parseRewindResult(await this.#request({ type: "rewind", entryId }));
  }

  async compact(instructions?: string): Promise<void> {
    await this.#request({ type: "compact", ...(instructions !== undefined && { instructions }) });
  }

  async note(text: string, tag: string): Promise<void> {
    await this.#request({ type: "note", text, tag });
  }

  async answer(promptId: string, answer: Answer): Promise<void> {
    await this.#request({ type: "answer", promptId, answer });
  }

  async attach(conversationId: number): Promise<void> {
    await this.#request({ type: "attach", conversationId });
  }

  async #request(body: RequestBody): Promise<unknown> {
    if (this.hasExited) {
      throw new Error("cannot send a request to a worker that has already exited");
    }
    return this.send(body);
  }

  get hasExited(): boolean {
    return this.#exit !== undefined;
  }

  /** Takes a frame in; answers to requests go elsewhere. */
  receive(frame: StateFrame | FrameOf<"fault">): void {
    if (this.#desynchronised) return;
    if (frame.type === "fault") this.reportFault(frame.message);
    else this.#receiveState(frame);
  }

  #receiveState(frame: StateFrame) {
    const update = this.#reduce(frame);
    if (!update) return;
    this.#missing.delete(frame.type);
    this.#tellUpdate(frame.type, update);
    if (this.#missing.size === 0) this.#readiness.resolve();
  }

  #reduce(frame: StateFrame): ReplicaUpdate | undefined {
    try {
      const { snapshot, update } = reduceFrame(this.#snapshot, frame);
      this.#snapshot = snapshot;
      return update;
    } catch (error) {
      const reason = describeError(error);
      const problem = `could not apply a ${frame.type} frame: ${reason}`;
      if (frame.type === "hello") {
        this.reportFault(problem);
        this.#readiness.reject(new Error(`the worker's hello was refused: ${reason}`));
      } else {
        this.desynchronise(problem);
      }
      return undefined;
    }
  }

  #tellUpdate(frameType: string, update: ReplicaUpdate) {
    for (const handle of this.#updateHandlers) {
      try {
        handle(update);
      } catch (error) {
        this.reportFault(`handling a ${frameType} frame failed: ${describeError(error)}`);
      }
    }
  }

  /** What this side knows no longer follows from what the agent says: it has to start anew. */
  protected desynchronise(problem: string): void {
    this.#desynchronised = true;
    this.reportFault(problem);
    void this.dispose();
  }

  protected reportFault(message: string): void {
    this.#faultHandlers.call(message);
  }

  protected settleExit(code: number | null): void {
    this.#exit = { code };
    this.#readiness.reject(
      new Error(`the harness exited (code ${code}) before the task was ready`),
    );
    for (const handle of this.#exitHandlers) {
      try {
        handle(code);
      } catch (error) {
        console.error(`[job-worker] handling an exit failed: ${describeError(error)}`);
      }
    }
  }
}
