import { HandlerSet } from "@kyr/node-kit/handler-set.ts";

/** Emits each status that differs from the last one. */
export class StatusEmitter<Status> {
  readonly #listeners = new HandlerSet<[Status]>();
  #last: string | undefined;

  /** Adds a listener, and returns the function that removes it. */
  subscribe(listener: (status: Status) => void): () => void {
    return this.#listeners.add(listener);
  }

  /** `force` emits the status even when nothing changed. */
  publish(status: Status, force = false): Status {
    const text = JSON.stringify(status);
    const shouldEmit = force || text !== this.#last;
    this.#last = text;
    if (shouldEmit) this.#listeners.call(status);
    return status;
  }
}
