/** The handlers of one event, in the order in which they were added. */
export class HandlerSet<Arguments extends unknown[]> {
  readonly #handlers = new Set<{ handle: (...args: Arguments) => void }>();

  /** Returns the function that removes the handler. */
  add(handle: (...args: Arguments) => void): () => void {
    const entry = { handle };
    this.#handlers.add(entry);
    return () => {
      this.#handlers.delete(entry);
    };
  }

  call(...args: Arguments): void {
    for (const handle of this) handle(...args);
  }

  /** Iterates over a copy, so handlers may add or remove handlers meanwhile. */
  *[Symbol.iterator](): Generator<(...args: Arguments) => void> {
    for (const { handle } of [...this.#handlers]) yield handle;
  }
}
