/** Runs pieces of work on the same thing one after the other, and all others side by side. */
export class KeyedQueue {
  readonly #last = new Map<string, Promise<unknown>>();

  /** Runs the work when all earlier work under this key has ended, well or not. */
  async run<T>(key: string, work: () => Promise<T>): Promise<T> {
    const result = Promise.allSettled([this.#last.get(key)]).then(work);
    this.#last.set(key, result);
    try {
      return await result;
    } finally {
      if (this.#last.get(key) === result) this.#last.delete(key);
    }
  }
}

/**
 * Runs work that does the same thing each time it is asked for. Whoever asks while it runs gets the
 * result of the next run, which serves all who have asked until it begins.
 */
export class JoiningQueue<Result> {
  readonly #runs = new Map<string, { running: Promise<Result>; next?: Promise<Result> }>();

  run(key: string, work: () => Promise<Result>): Promise<Result> {
    const runs = this.#runs.get(key);
    if (!runs) return this.#start(key, work);
    runs.next ??= Promise.allSettled([runs.running]).then(() => this.#start(key, work));
    return runs.next;
  }

  #start(key: string, work: () => Promise<Result>): Promise<Result> {
    const runs: { running: Promise<Result>; next?: Promise<Result> } = { running: work() };
    this.#runs.set(key, runs);
    const end = () => {
      if (!runs.next) this.#runs.delete(key);
    };
    runs.running.then(end, end);
    return runs.running;
  }
}
