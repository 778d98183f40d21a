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
 * The process-independent part of a worker: the state that its frames have built up, and the
 * requests that it accepts. It emits updates, faults (a line of text each) and its exit.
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
    // Avoids an unhandled rejection when nobody awaits `ready`.
    this.#readiness.promise.catch(() => {});
  }

  /** Sends a request and returns the data of its response. */
  protected abstract send(body: RequestBody): Promise<unknown>;

  /** Ends the process; settles when it is gone. */
  abstract dispose(): Promise<void>;

  snapshot(): JobSnapshot {
    return this.#snapshot;
  }

  /** Settles once the harness has sent its hello, its view and its model. */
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

  /** Applies a state frame. Responses to requests are handled separately. */
  receive(frame: StateFrame | FrameOf<"fault">): void {
    if (this.#desynchronised) return;
    if (frame.type === "fault") this.reportFault(frame.message);
    else this.#receiveState(frame);
  }

  #receiveState(frame: StateFrame) {
    const update = this.#reduce(frame);
    if (!update) return;
    this.#missing.delete(frame.type);
    this.#emitUpdate(frame.type, update);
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

  #emitUpdate(frameType: string, update: ReplicaUpdate) {
    for (const handle of this.#updateHandlers) {
      try {
        handle(update);
      } catch (error) {
        this.reportFault(`handling a ${frameType} frame failed: ${describeError(error)}`);
      }
    }
  }

  /**
   * The replica no longer matches the harness, so the process is ended; the next turn restarts it.
   */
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
