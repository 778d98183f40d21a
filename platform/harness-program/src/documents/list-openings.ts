import { opensWithFigure, sentenceSpans } from "@kyr/node-kit/prose.ts";

/** The markers of items, from the outermost. The first are those of a contract's clauses. */
const MARKERS = [
  /^\d+[.)]?\s/,
  /^\d+\.\d+[.)]?\s/,
  /^\d+(?:\.\d+){2,}[.)]?\s/,
  /^\(\d+\)\s/,
  /^\(?[a-z]{1,4}[.)]\s/i,
  /^[•▪‣◦·*–-]\s/,
];
const OPENS_LIST = /[:,]\s*$/;

/**
 * Adds to each item of a list the sentence that it completes, such as "If the rent is late:". Without it,
 * the item seems to hold always. Clauses, whose level is 0, stand alone: what opens them is mostly "The
 * parties agree as follows:". Blocks that `levelOf` knows no level of may have typed markers.
 */
export function withListOpenings<Block extends { text: string }>(
  blocks: readonly Block[],
  levelOf: (block: Block) => number | undefined = () => undefined,
): (Block & { opening?: string })[] {
  let open: { level: number; opening: string }[] = [];
  return blocks.map((block) => {
    const { text } = block;
    const level = levelOf(block) ?? typedLevel(text);
    open = open.filter((one) => one.level < level);
    const above = level > 0 ? open.at(-1) : undefined;
    if (OPENS_LIST.test(text)) {
      open.push({ level, opening: text.slice(sentenceSpans(text).at(-1)!.start).trim() });
    }
    return above ? { ...block, opening: above.opening } : block;
  });
}

/** The level that a typed marker gives a block, and -1 for running text. */
function typedLevel(text: string): number {
  return opensWithFigure(text) ? -1 : MARKERS.findIndex((marker) => marker.test(text));
}
