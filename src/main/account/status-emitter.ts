import { HandlerSet } from "@kyr/node-kit/handler-set.ts";

/** Emits each status that differs from the last one. */
export class StatusEmitter<Status> {
  readonly #listeners = new HandlerSet<[Status]>();
  #last: string | undefined;

  /** `initial` is the status that listeners assume before the first event. */
  constructor(initial?: Status) {
    this.#last = JSON.stringify(initial);
  }

  /** Adds a listener, and returns the function that removes it. */
  subscribe(listener: (status: Status) => void): () => void {
    return this.#listeners.add(listener);
  }

  /** Takes note that the listeners learn this status otherwise. */
  note(status: Status): Status {
    this.#last = JSON.stringify(status);
    return status;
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
