/** The automatic number that a block had when the model last saw it. */
export interface SeenNumber {
  block: string;
  number: string;
}

/** Where a text goes, as the model says it. */
export interface Place {
  after?: string | undefined;
  before?: string | undefined;
  at?: "start" | "end" | undefined;
  /** The blocks that came there before, and stay above the text. */
  past?: readonly string[] | undefined;
  /** The last automatic number down to the named block, as the model has seen it. */
  seen?: SeenNumber | undefined;
  /** What the current reply has inserted after that block before. */
  earlier?: string | undefined;
}

/** The block of a target, as it stands before its text in a result. */
const TARGET = /^\S*block=(\w+)\t/gm;

/** The same, with the block's automatic number if it has one. */
const NUMBERED_TARGET = /^\S*block=(\w+)\t(?:#+ )?(?:\{#([^{}]+)\})?/gm;
/** The beginning of a result that shows blocks as they follow each other, unlike those of a search. */
const IN_ORDER = /^(?:Inserted |.*, blocks \d)/;

/** Says that a table or cell has another id since something was added to it. */
export const newIdLine = (old: string, id: string) => `${old} now has the id ${id}.`;
const NEW_ID = new RegExp(`^${newIdLine("\\w+", "(\\w+)")}$`, "m");

/**
 * Keeps what one reply inserts at the same place in the order of its calls. Each of them names the same block, as the
 * model has not seen the others' results yet, and would otherwise come right after it.
 */
export class Insertions {
  /** The id that the block of each place has now, and the blocks that came there in the current reply. */
  readonly #places = new Map<
    string,
    { after: string | undefined; past: string[]; earlier: string }
  >();

  #inView: readonly string[] = [];

  /** The model is asked, and has these results of tools before it. */
  beginReply(inView: readonly string[] = []): void {
    this.#places.clear();
    this.#inView = inView;
  }

  /** Inserts below what came to the same place before. `insert` gives a result with the new blocks' targets. */
  async run<Args extends Place & { path: string; text: string }>(
    args: Args,
    insert: (args: Args) => Promise<string>,
  ): Promise<string> {
    const seen = this.numberSeen(args.after ?? args.before);
    if (args.before || args.at === "end") return insert({ ...args, seen });
    const place = JSON.stringify([args.path, args.after]);
    const known = this.#places.get(place) ?? { after: args.after, past: [], earlier: "" };
    const { after, past, earlier } = known;
    const result = await insert({ ...args, after, past, seen, earlier });
    const [, id = after] = NEW_ID.exec(result) ?? [];
    const added = Array.from(result.matchAll(TARGET), ([, block]) => block!);
    this.#places.set(place, {
      after: id,
      past: [...past, ...added],
      earlier: `${earlier}${args.text}\n`,
    });
    return result;
  }

  /** The number of a block, or else that of the nearest numbered one above it. */
  numberSeen(id: string | undefined): SeenNumber | undefined {
    if (!id) return undefined;
    for (const text of this.#inView.toReversed()) {
      const lines = Array.from(text.matchAll(NUMBERED_TARGET));
      const at = lines.findLastIndex(([, block]) => block!.startsWith(id));
      const from = IN_ORDER.test(text) ? 0 : at;
      const found = at < 0 ? undefined : lines.slice(from, at + 1).findLast((line) => line[2]);
      if (found) return { block: found[1]!, number: found[2]! };
    }
    return undefined;
  }
}
