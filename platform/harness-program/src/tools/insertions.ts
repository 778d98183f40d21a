/** The automatic numbers that blocks had when the model last saw them, by the blocks' targets. */
export type SeenNumbers = ReadonlyMap<string, string>;

/** Where a text goes, as the model says it. */
export interface Place {
  after?: string | undefined;
  before?: string | undefined;
  at?: "start" | "end" | undefined;
  /** The blocks that came there before, and stay above the text. */
  past?: readonly string[] | undefined;
  seen?: SeenNumbers | undefined;
}

/** The block of a target, as it stands before its text in a result. */
const TARGET = /^\S*block=(\w+)\t/gm;

/** The same with the block's automatic number. */
const NUMBERED_TARGET = /^(\S*block=\w+)\t(?:#+ )?\{#([^{}]+)\}/gm;

/** Says that a table or cell has another id since something was added to it. */
export const newIdLine = (old: string, id: string) => `${old} now has the id ${id}.`;
const NEW_ID = new RegExp(`^${newIdLine("\\w+", "(\\w+)")}$`, "m");

/**
 * Keeps what one reply inserts at the same place in the order of its calls. Each of them names the same block, as the
 * model has not seen the others' results yet, and would otherwise come right after it.
 */
export class Insertions {
  /** The id that the block of each place has now, and the blocks that came there in the current reply. */
  readonly #places = new Map<string, { after: string | undefined; past: string[] }>();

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
    const seen = this.numbersSeen();
    if (args.before || args.at === "end") return insert({ ...args, seen });
    const place = JSON.stringify([args.path, args.after]);
    const known = this.#places.get(place) ?? { after: args.after, past: [] };
    const { after, past } = known;
    const result = await insert({ ...args, after, past, seen });
    const [, id = after] = NEW_ID.exec(result) ?? [];
    const added = Array.from(result.matchAll(TARGET), ([, block]) => block!);
    this.#places.set(place, { after: id, past: [...past, ...added] });
    return result;
  }

  numbersSeen(): SeenNumbers {
    const shown = this.#inView.flatMap((text) => Array.from(text.matchAll(NUMBERED_TARGET)));
    return new Map(shown.map(([, target, number]) => [target!, number!]));
  }
}
