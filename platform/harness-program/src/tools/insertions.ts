import { describeError } from "@kyr/agent-protocol/errors.ts";

/** Where a text goes, as the model says it. */
export interface Place {
  after?: string | undefined;
  before?: string | undefined;
  at?: "start" | "end" | undefined;
  /** The blocks that came there before, and stay above the text. */
  past?: readonly string[] | undefined;
}

/** The block of a target, as it stands before its text in a result. */
const TARGET = /^\S*block=(\w+)\t/gm;

/**
 * Keeps what one reply inserts at the same place in the order of its calls. Each of them names the same block, as the
 * model has not seen the others' results yet, and would otherwise come right after it.
 */
export class Insertions {
  /** The blocks that each place has got from the current reply. */
  readonly #added = new Map<string, string[]>();

  /** The model is asked, and has the results of its last reply before it. */
  beginReply(): void {
    this.#added.clear();
  }

  /** Inserts below what came to the same place before. `insert` gives a result with the new blocks' targets. */
  async run<Args extends Place & { path: string }>(
    args: Args,
    insert: (args: Args) => Promise<string>,
  ): Promise<string> {
    if (args.before || args.at === "end") return insert(args);
    const place = JSON.stringify([args.path, args.after]);
    const past = this.#added.get(place) ?? [];
    const result = await insert({ ...args, past }).catch((error) => {
      // What came into a table cell has changed its id.
      const latest = past.at(-1);
      if (!latest || !describeError(error).includes(`no block has the id ${args.after}`))
        throw error;
      return insert({ ...args, after: latest });
    });
    const added = Array.from(result.matchAll(TARGET), ([, id]) => id!);
    this.#added.set(place, [...past, ...added]);
    return result;
  }
}
