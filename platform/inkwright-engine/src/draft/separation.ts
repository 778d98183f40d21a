// Many documents separate their clauses, or only some kinds of paragraphs, by empty ones. A new paragraph is
// separated from its neighbours as most others of the same kinds are; where there are none, as the lower one mostly is
// from whatever stands above it. Lines of an address and points of a list stay together. A deleted paragraph takes its
// space along.
import { insertBlocks, isGone, mapWithin } from "../edits/blocks.ts";
import type { Editing } from "../edits/editing.ts";
import { hasOwnMark } from "../edits/formatting.ts";
import { isBlank, paragraphLike } from "../edits/look.ts";
import { blocksOf } from "../model/blocks.ts";
import { lookOf } from "../model/look.ts";
import { markPropertiesOf } from "../model/properties.ts";
import { revisionsIn } from "../model/revisions.ts";
import type { PackageState } from "../package/package.ts";
import { child, type XmlElement } from "../xml/tree.ts";
import { kindOfBlock } from "./kinds.ts";
import type { BlockRange } from "./types.ts";

/** A block that one sees, or the end, with its position and those of the empty paragraphs above it. */
interface Separated {
  block: XmlElement | undefined;
  at: number;
  spaces: readonly number[];
}

/** What is deleted counts as if that were accepted. */
function separatedIn(state: PackageState, blocks: readonly XmlElement[]): Separated[] {
  const found: Separated[] = [];
  let spaces: number[] = [];
  for (const [at, block] of [...blocks, undefined].entries()) {
    if (block && isGone(block)) continue;
    if (block?.name === "w:p" && isBlank(state, block)) spaces.push(at);
    else {
      found.push({ block, at, spaces });
      spaces = [];
    }
  }
  return found;
}

/**
 * The empty paragraphs that go with a block, so that its neighbours are as far apart as they were from it. One that
 * somebody else has inserted as a tracked change is left for him to decide. So is any tracked change in one that would
 * go without a trace.
 */
export function spacesOf(
  state: PackageState,
  container: XmlElement,
  block: XmlElement,
  editing: Editing,
): readonly XmlElement[] {
  const blocks = blocksOf(container);
  const all = separatedIn(state, blocks);
  const index = all.findIndex((each) => each.block === block);
  const canGo = (space: XmlElement) =>
    editing.author === null
      ? revisionsIn(space).length === 0
      : !child(markPropertiesOf(space), "w:ins") || hasOwnMark(space, editing);
  const [above, below] = [all[index], all[index + 1]].map((each) =>
    (each?.spaces ?? []).map((at) => blocks[at]!).filter(canGo),
  ) as [XmlElement[], XmlElement[]];
  if (index === 0) return below;
  const isLast = all[index + 1]?.block === undefined;
  return isLast && below.length === 0 ? above : below.slice(0, above.length);
}

/** Separates new paragraphs from each other and from those around them, and returns where they stand then. */
export function separateNew(
  state: PackageState,
  container: XmlElement,
  { index, count }: BlockRange,
  editing: Editing,
): { container: XmlElement; range: BlockRange } {
  const added = blocksOf(container).slice(index, index + count);
  const old = blocksOf(container).toSpliced(index, count);
  const all = separatedIn(state, old);
  const spaces = all.flatMap((each) => each.spaces);
  if (spaces.length === 0) return { container, range: { index, count } };

  const { at, missing } = placeFor(state, all, added, index);
  const model = old[spaces.findLast((space) => space < at) ?? spaces[0]!]!;
  const written = missing.flatMap((some, place) => [
    ...Array.from({ length: some }, () => paragraphLike(model, "", editing)),
    ...added.slice(place, place + 1),
  ]);
  const keys = new Set(added.map(({ key }) => key));
  const others = mapWithin(container, (block) => (keys.has(block.key) ? [] : block));
  return {
    container: insertBlocks(others, at, written),
    range: { index: at, count: written.length },
  };
}

/**
 * Where new paragraphs go, and how many empty ones are missing above each of them and below the last. What is empty at
 * a position already goes to the side on which the document has it.
 */
function placeFor(
  state: PackageState,
  all: readonly Separated[],
  added: readonly XmlElement[],
  index: number,
): { at: number; missing: number[] } {
  const next = all.findIndex(({ at }) => at >= index);
  const [upper, lower] = [all[next - 1], all[next]!];
  const kindOf = (block: XmlElement) => kindOfBlock(lookOf(state), block);
  const isLine = (block: XmlElement | undefined) => block && kindOf(block).startsWith("line");
  const spaceBetween = spacingOf(all, kindOf);
  const shown = [upper?.block, ...added, lower.block];
  const wanted = shown.slice(1).map((block, at) => spaceBetween(shown[at], block));
  // What follows is as far from the last new one as it was from a paragraph of the same kind.
  if (upper?.block && lower.block && kindOf(upper.block) === kindOf(added.at(-1)!)) {
    wanted[added.length] = lower.spaces.length;
  }
  const [top, bottom] = [(upper?.at ?? -1) + 1, lower.at];
  // Lines right below one that stands together with another belong to them, as in an address.
  const beside = [next > 1 && upper, lower.block && lower];
  const isInGroup = beside.some((each) => each && each.spaces.length === 0);
  if (isInGroup && index === top && isLine(upper?.block)) {
    const other = added.findIndex((block) => !isLine(block));
    wanted.fill(0, 0, other < 0 ? added.length : other);
  }
  const [above, below] = [wanted[0], wanted.at(-1)];
  const at = above && !below ? bottom : !above && below ? top : index;
  const present = wanted.map(() => 0);
  for (const space of lower.spaces) present[space < at ? 0 : added.length]!++;
  return { at, missing: wanted.map((some = 0, place) => Math.max(0, some - present[place]!)) };
}

/**
 * Returns a function that tells how many empty paragraphs belong between two blocks, or nothing where none of the
 * others tell.
 */
function spacingOf(all: readonly Separated[], kindOf: (block: XmlElement) => string) {
  const pairs = all.flatMap(({ block: lower, spaces }, index) => {
    const upper = all[index - 1]?.block;
    return upper && lower ? { above: kindOf(upper), below: kindOf(lower), spaces } : [];
  });
  return (upper?: XmlElement, lower?: XmlElement): number | undefined => {
    if (!upper || !lower) return undefined;
    const [above, below] = [kindOf(upper), kindOf(lower)];
    const ofLower = pairs.filter((pair) => pair.below === below);
    const same = usualSpace(ofLower.filter((pair) => pair.above === above));
    // Points and the lines of an address stand together.
    const isOfGroup = above === below && /^(?:line|capitals|bullet)/.test(above);
    if (same !== undefined || isOfGroup) return same;
    return usualSpace(ofLower) ?? usualSpace(pairs.filter((pair) => pair.above === above));
  };
}

/** How many empty paragraphs most of them have, or the fewer of two numbers that are as common. */
function usualSpace(pairs: readonly Pick<Separated, "spaces">[]): number | undefined {
  const groups = Map.groupBy(pairs, ({ spaces }) => spaces.length);
  const [usual] = [...groups].sort(
    ([fewer, some], [more, others]) => others.length - some.length || fewer - more,
  );
  return usual?.[0];
}
