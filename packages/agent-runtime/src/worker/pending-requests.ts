import type { FrameOf } from "@kyr/agent-protocol/wire.ts";

interface PendingRequest {
  resolve(data: unknown): void;
  reject(error: unknown): void;
  timer: NodeJS.Timeout;
}

/** The requests that a harness process has not answered yet. */
export class PendingRequests {
  readonly #requests = new Map<string, PendingRequest>();
  readonly #timeoutMs: number;
  readonly #onTimeout: () => void;

  constructor(timeoutMs: number, onTimeout: () => void) {
    this.#timeoutMs = timeoutMs;
    this.#onTimeout = onTimeout;
  }

  /** Resolves with the data of the response to this request; rejects when none comes in time. */
  answerTo({ id, type }: { id: string; type: string }): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        const seconds = this.#timeoutMs / 1000;
        const message = `The harness did not acknowledge ${type} within ${seconds} seconds.`;
        this.#onTimeout();
        this.fail(id, new Error(message));
      }, this.#timeoutMs);
      this.#requests.set(id, { resolve, reject, timer });
    });
  }

  /** Returns false when no request waits on this answer. */
  settle(response: FrameOf<"response">): boolean {
    const request = this.#take(response.id);
    if (response.ok) request?.resolve(response.data);
    else request?.reject(new Error(response.error));
    return request !== undefined;
  }

  fail(id: string, error: unknown): void {
    this.#take(id)?.reject(error);
  }

  failAll(message: string): void {
    for (const id of [...this.#requests.keys()]) this.fail(id, new Error(message));
  }

  #take(id: string): PendingRequest | undefined {
    const request = this.#requests.get(id);
    clearTimeout(request?.timer);
    this.#requests.delete(id);
    return request;
  }
}
