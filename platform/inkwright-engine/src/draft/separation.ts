// Many documents separate their clauses, or only some kinds of paragraphs, by empty ones. A new paragraph is
// separated from its neighbours as the nearest two of the same kinds are.
import { insertBlocks, mapWithin } from "../edits/blocks.ts";
import type { Editing } from "../edits/editing.ts";
import { isBlank, paragraphLike } from "../edits/look.ts";
import { blocksOf } from "../model/blocks.ts";
import type { PackageState } from "../package/package.ts";
import { cached, type XmlElement } from "../xml/tree.ts";
import { kindOfBlock } from "./kinds.ts";
import type { BlockRange } from "./types.ts";

/**
 * Separates new paragraphs from each other and from those around them, and returns where they stand then. What was
 * empty there already goes to the side on which the document has it.
 */
export function separateNew(
  state: PackageState,
  container: XmlElement,
  { index, count }: BlockRange,
  editing: Editing,
): { container: XmlElement; range: BlockRange } {
  const added = blocksOf(container).slice(index, index + count);
  const old = blocksOf(container).toSpliced(index, count);
  const isEmpty = old.map((block) => block.name === "w:p" && isBlank(state, block));
  if (!isEmpty.includes(true)) return { container, range: { index, count } };
  const top = isEmpty.slice(0, index).lastIndexOf(false) + 1;
  const next = isEmpty.indexOf(false, index);
  const bottom = next < 0 ? old.length : next;
  const spaceBetween = spacingOf(state, old, isEmpty, index);
  const shown = [old[top - 1], ...added, old[bottom]];
  const spaces = shown.slice(1).map((lower, at) => spaceBetween(shown[at], lower));
  const [above, below] = [spaces[0], spaces.at(-1)];
  const isAtEnd = next < 0 && above === 0;
  const at = above && !below ? bottom : !above && (below || isAtEnd) ? top : index;
  const present = [at - top, ...Array<number>(count - 1).fill(0), bottom - at];
  const model = old[isEmpty.lastIndexOf(true, index)] ?? old[isEmpty.indexOf(true)]!;
  const written = spaces.flatMap((space = 0, place) => {
    const missing = Math.max(0, space - present[place]!);
    const empty = Array.from({ length: missing }, () => paragraphLike(model, "", editing));
    return [...empty, ...added.slice(place, place + 1)];
  });
  const keys = new Set(added.map(({ key }) => key));
  const others = mapWithin(container, (block) => (keys.has(block.key) ? [] : block));
  return {
    container: insertBlocks(others, at, written),
    range: { index: at, count: written.length },
  };
}

/**
 * Returns a function that tells how many empty paragraphs belong between two blocks, or nothing where none of the
 * others tell. The nearest ones count.
 */
function spacingOf(
  state: PackageState,
  blocks: readonly XmlElement[],
  isEmpty: readonly boolean[],
  near: number,
) {
  const kindOf = cached((block: XmlElement) => kindOfBlock(state, block));
  const shown = Array.from(blocks.keys()).filter((at) => !isEmpty[at]);
  const pairs = shown
    .slice(1)
    .map((at, before) => ({ at, above: shown[before]! }))
    .sort((one, other) => Math.abs(one.at - near) - Math.abs(other.at - near))
    .map(({ at, above }) => ({ upper: blocks[above]!, lower: blocks[at]!, space: at - above - 1 }));
  return (upper?: XmlElement, lower?: XmlElement): number | undefined => {
    if (!upper || !lower) return undefined;
    const [above, below] = [kindOf(upper), kindOf(lower)];
    const isSame = (pair: (typeof pairs)[number]) =>
      kindOf(pair.upper) === above && kindOf(pair.lower) === below;
    const same = pairs.find(isSame);
    // Points and the lines of an address stand together.
    if (same || (above === below && /^(?:line|bullet)/.test(above))) return same?.space;
    const nearest = pairs.find((pair) => kindOf(pair.lower) === below);
    if (nearest) return nearest.space;
    // What is new below a clause stands as near to it as anything does.
    const others = pairs.filter((pair) => kindOf(pair.upper) === above);
    return others.toSorted((one, other) => one.space - other.space)[0]?.space;
  };
}
