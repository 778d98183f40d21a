/** Tells its listeners each status that differs from the last one. */
export class StatusEmitter<Status> {
  readonly #listeners = new Set<(status: Status) => void>();
  #last: string | undefined;

  /** `initial` is what the listeners know without being told. */
  constructor(initial?: Status) {
    this.#last = JSON.stringify(initial);
  }

  /** Adds a listener, and returns the function that removes it. */
  subscribe(listener: (status: Status) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** `force` tells the listeners even when nothing changed. */
  publish(status: Status, force = false): Status {
    const text = JSON.stringify(status);
    const isNews = force || text !== this.#last;
    this.#last = text;
    if (isNews) for (const listener of this.#listeners) listener(status);
    return status;
  }
}
