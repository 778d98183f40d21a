import { typedNumberIn } from "@kyr/node-kit/typed-numbers.ts";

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

/** The target of a block, as it stands before its text in a result; the second group is its id. */
const TARGET = /^(\S*block=(\w+))\t/gm;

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

  /** The numbers that the current reply gave its new blocks, by target. They may have got others. */
  readonly #written = new Map<string, string>();

  /** The model is asked, and has these results of tools before it. */
  beginReply(inView: readonly string[] = []): void {
    this.#places.clear();
    this.#written.clear();
    this.#inView = inView;
  }

  /** Inserts below what came to the same place before. `insert` gives a result with the new blocks' targets. */
  async run<Args extends Place & { path: string; text: string }>(
    args: Args,
    insert: (args: Args) => Promise<string>,
  ): Promise<string> {
    const seen = this.#numbersSeen();
    const { id, past } = this.#placeOf(args.path, args.before ?? args.after);
    if (args.before || args.at === "end") {
      const result = await insert({ ...args, before: args.before && id, seen });
      this.#keepNumbers(args.text, result);
      return result;
    }
    const result = await insert({ ...args, after: id, past, seen });
    const [, newId = id] = NEW_ID.exec(result) ?? [];
    const added = this.#keepNumbers(args.text, result);
    this.#places.set(placeKey(args.path, args.after), { id: newId, past: [...past, ...added] });
    return result;
  }

  /** Rewords a block. `edit` gives a result with the target that it has from then on. */
  async reword<Args extends { path: string; id: string }>(
    args: Args,
    edit: (args: Args & { seen: SeenNumbers }) => Promise<string>,
  ): Promise<string> {
    const result = await edit({ ...args, seen: this.#numbersSeen() });
    const [target] = result.matchAll(TARGET);
    const { id, past } = this.#placeOf(args.path, args.id);
    this.#places.set(placeKey(args.path, args.id), { id: target?.[2] ?? id, past });
    return result;
  }

  #placeOf(path: string, id: string | undefined) {
    return this.#places.get(placeKey(path, id)) ?? { id, past: [] };
  }

  /** Returns the ids of the new blocks. */
  #keepNumbers(text: string, result: string): string[] {
    const lines = text.split("\n").filter((line) => line.trim() !== "");
    const targets = Array.from(result.matchAll(TARGET));
    for (const [index, [, target]] of targets.entries()) {
      const line = lines[index]?.replace(/^[\s#*]+/, "") ?? "";
      const number = typedNumberIn(line)?.written.replace(/^\{#|\.?\}?$/g, "");
      if (number) this.#written.set(target!, number);
    }
    return targets.map(([, , id]) => id!);
  }

  #numbersSeen(): SeenNumbers {
    const shown = this.#inView.flatMap((text) => Array.from(text.matchAll(NUMBERED_TARGET)));
    return new Map([...shown.map(([, ...each]) => each as [string, string]), ...this.#written]);
  }
}

const placeKey = (path: string, id: string | undefined) => JSON.stringify([path, id]);
