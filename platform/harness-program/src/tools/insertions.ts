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
 * model has not seen the others' results yet, and would otherwise come right after it. A block that the reply has
 * reworded is found by its old id, for the same reason.
 */
export class Insertions {
  /** The id that each named block has now, and the blocks that came below it in the current reply. */
  readonly #places = new Map<string, { id: string | undefined; past: string[] }>();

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
    const seen = this.#numbersSeen();
    if (args.at === "end") return insert({ ...args, seen });
    if (args.before) {
      return insert({ ...args, before: this.#placeOf(args.path, args.before).id, seen });
    }
    const { id: after, past } = this.#placeOf(args.path, args.after);
    const result = await insert({ ...args, after, past, seen });
    const [, id = after] = NEW_ID.exec(result) ?? [];
    const added = Array.from(result.matchAll(TARGET), ([, block]) => block!);
    this.#places.set(placeKey(args.path, args.after), { id, past: [...past, ...added] });
    return result;
  }

  /** Rewords a block. `edit` gives a result with the target that it has from then on. */
  async reword<Args extends { path: string; id: string }>(
    args: Args,
    edit: (args: Args & { seen: SeenNumbers }) => Promise<string>,
  ): Promise<string> {
    const result = await edit({ ...args, seen: this.#numbersSeen() });
    const [target] = result.matchAll(TARGET);
    const { past } = this.#placeOf(args.path, args.id);
    this.#places.set(placeKey(args.path, args.id), { id: target?.[1], past });
    return result;
  }

  #placeOf(path: string, id: string | undefined) {
    return this.#places.get(placeKey(path, id)) ?? { id, past: [] };
  }

  #numbersSeen(): SeenNumbers {
    const shown = this.#inView.flatMap((text) => Array.from(text.matchAll(NUMBERED_TARGET)));
    return new Map(shown.map(([, target, number]) => [target!, number!]));
  }
}

const placeKey = (path: string, id: string | undefined) => JSON.stringify([path, id]);
