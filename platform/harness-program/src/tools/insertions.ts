/** Where a text goes, as the model says it. */
interface Place {
  path: string;
  after?: string | undefined;
  before?: string | undefined;
  at?: "start" | "end" | undefined;
}

/** The block of a target, as it stands before its text in a result. */
const TARGET = /^\S*block=(\w+)\t/gm;

/**
 * Keeps what one reply inserts at the same place in the order of its calls. Each of them names the same block, as the
 * model has not seen the others' results yet, and would otherwise come right after it.
 */
export class Insertions {
  /** What each place has got from the current reply: its last block. */
  readonly #latest = new Map<string, string>();

  /** The model is asked, and has the results of its last reply before it. */
  beginReply(): void {
    this.#latest.clear();
  }

  /** Inserts below what came to the same place before. `insert` gives a result with the new blocks' targets. */
  async run<Args extends Place>(
    args: Args,
    insert: (args: Args) => Promise<string>,
  ): Promise<string> {
    if (args.before || args.at === "end") return insert(args);
    const place = JSON.stringify([args.path, args.after]);
    const latest = this.#latest.get(place);
    // That block may have been changed or removed since.
    const below = latest && insert({ ...args, at: undefined, after: latest }).catch(() => null);
    const result = (await below) || (await insert(args));
    const block = Array.from(result.matchAll(TARGET)).at(-1)?.[1];
    if (block) this.#latest.set(place, block);
    return result;
  }
}
