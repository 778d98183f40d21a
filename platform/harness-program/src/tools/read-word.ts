import type { WordBlock } from "../documents/word-reader.ts";
import { howToReadOn, lastShown, portionOf, skipping } from "./portion.ts";

/** The blocks to show, counted from 1. `block`, a block's id, starts a little before that block. */
export interface BlockRange {
  from?: number;
  to?: number;
  block?: string;
  /** How many characters of the first block to skip. */
  offset?: number;
}

/** How many blocks are shown before the one that was named. */
const BLOCKS_BEFORE = 3;

/**
 * A Word document for the model: one paragraph or cell a line, after its citation target and a tab.
 * A line in round brackets says where a list, a table row, a note or running text begins.
 */
export function showWordDocument(
  name: string,
  passages: readonly WordBlock[],
  {
    block,
    from = block ? startFor(block, passages, name) : 1,
    to = Infinity,
    offset = 0,
  }: BlockRange,
): string {
  const count = passages.length;
  if (count === 0) return `${name} has no text.`;
  if (from > count || to < from) {
    throw new Error(`${name} has ${count} blocks; there are none in that range.`);
  }
  const wanted = passages.slice(from - 1, to);
  const entries = wanted.values().map(({ target, markdown, within }, at) => {
    const place = within === (wanted[at - 1]?.within ?? "") ? "" : `(${within || "text"})\n`;
    return { unit: from + at, label: place + target(name), text: markdown };
  });
  const portion = portionOf(skipping(entries, { from, offset }), { from, offset });
  const last = lastShown(portion, Math.min(to, count));
  const heading = `${name}, blocks ${from} to ${last} of ${count}.${howToReadOn(portion, "block")}`;
  return [heading, ...portion.lines].join("\n");
}

function startFor(block: string, passages: readonly WordBlock[], name: string): number {
  const at = passages.findIndex(({ id }) => id.startsWith(block));
  if (at < 0) throw new Error(`${name} has no block ${block} now. Search for its text again.`);
  return Math.max(0, at - BLOCKS_BEFORE) + 1;
}
