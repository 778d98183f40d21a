import {
  deletionOf,
  fieldPartOf,
  isDeletionMark,
  isFormChoice,
  isInsertionMark,
  type Leaf,
} from "../model/pieces.ts";
import type { XmlElement } from "../xml/tree.ts";

/**
 * Whether new content attaches to the text that precedes its offset ("after") or to the text that
 * follows it.
 */
export type Side = "after" | "before";

/** A position between two leaves. Zero-width markers can give one offset several slots. */
export interface Slot {
  /** The index of the leaf behind the place. */
  readonly index: number;
  /** The leaf with width that the place attaches to. */
  readonly neighbour: Leaf | undefined;
  readonly side: Side;
  /** Whether it lies outside a field that the neighbour is in. */
  readonly leftField: boolean;
}

/** Whether a wrapper is a content control or a simple field. These are never split in two. */
export function isControl({ name }: XmlElement): boolean {
  return name === "w:sdt" || name === "w:fldSimple";
}

/**
 * The place for an offset that lies between two of the leaves. At the edge of a field it lies
 * outside the field, unless `staysInField` is set.
 */
export function slotAt(
  leaves: readonly Leaf[],
  offset: number,
  wanted: Side,
  staysInField = false,
): Slot {
  const { begin: first, end: last } = gapAt(leaves, offset);
  const side = offset === 0 ? "before" : last === leaves.length ? "after" : wanted;
  const [near, neighbour] = side === "after" ? [first, leaves[first - 1]] : [last, leaves[last]];
  const markers = leaves.slice(first, last).map(({ element }) => fieldPartOf(element));
  const steps =
    staysInField && !(neighbour && isFormChoice(neighbour))
      ? 0
      : side === "after"
        ? stepsOutOfFields(markers, "begin", "end")
        : stepsOutOfFields(markers.reverse(), "end", "begin");
  return {
    index: side === "after" ? near + steps : near - steps,
    neighbour,
    side,
    leftField: steps > 0,
  };
}

/** From where to where the leaves without width stand at an offset that lies between two of the leaves. */
export function gapAt(leaves: readonly Leaf[], offset: number): { begin: number; end: number } {
  let begin = 0;
  for (let at = 0; at < offset; begin++) at += leaves[begin]!.text.length;
  let end = begin;
  while (end < leaves.length && leaves[end]!.text === "") end++;
  return { begin, end };
}

/**
 * The index at an offset behind the bookmarks, comments and fields that end there, and before those that begin there.
 * What holds all text doesn't count.
 */
export function indexBetweenRanges(leaves: readonly Leaf[], offset: number): number | undefined {
  const gap = gapAt(leaves, offset);
  const isInGap = (index: number) => index >= gap.begin && index < gap.end;
  const first = leaves.findIndex(({ text }) => text !== "");
  const last = leaves.findLastIndex(({ text }) => text !== "");
  const partial = markedRangesIn(leaves).filter(({ begin, end }) => begin > first || end < last);
  const ended = partial.filter(({ begin, end }) => isInGap(end) && begin < gap.begin);
  const begun = partial.filter(({ begin, end }) => isInGap(begin) && end >= gap.end);
  const latest = ended.at(-1);
  if (!latest) return begun.toSorted((a, b) => a.begin - b.begin)[0]?.begin;
  let index = latest.end + 1;
  while (leaves[index]?.element.name === "w:commentReference") index++;
  return index;
}

/**
 * Where bookmarks, comments, fields and the like begin and end, in the order of their ends. Some do so in other
 * paragraphs.
 */
function markedRangesIn(leaves: readonly Leaf[]): { begin: number; end: number }[] {
  const ranges: { begin: number; end: number }[] = [];
  const open = new Map<string, number[]>();
  for (const [index, { element }] of leaves.entries()) {
    const part = fieldPartOf(element);
    const [, kind = "field", edge = part] = /^(.*)(Start|End)$/.exec(element.name) ?? [];
    const key = `${kind} ${element.attributes["w:id"]}`;
    const begun = open.get(key);
    if (edge === "End" || edge === "end") ranges.push({ begin: begun?.pop() ?? -1, end: index });
    else if (edge !== "Start" && edge !== "begin") continue;
    else if (begun) begun.push(index);
    else open.set(key, [index]);
  }
  for (const begin of [...open.values()].flat()) ranges.push({ begin, end: leaves.length });
  return ranges;
}

/** The wrappers that hold the leaves on both sides of an index. */
export function wrappersAround(leaves: readonly Leaf[], index: number): readonly XmlElement[] {
  return commonWrappers(leaves[index - 1]?.wrappers ?? [], leaves[index]?.wrappers ?? []);
}

/** The outer wrappers that two lists share. */
export function commonWrappers(
  a: readonly XmlElement[],
  b: readonly XmlElement[],
): readonly XmlElement[] {
  const different = a.findIndex((wrapper, depth) => wrapper !== b[depth]);
  return different < 0 ? a : a.slice(0, different);
}

/** The wrappers without the revision marks that can be split. */
export function withoutRevisionMarks(wrappers: readonly XmlElement[]): XmlElement[] {
  const fixed = wrappers.findLastIndex(isControl);
  return wrappers.filter(
    (each, depth) => depth < fixed || !(isInsertionMark(each) || isDeletionMark(each)),
  );
}

/** The first index, at or after this one, at which the leaves can be split. */
export function indexOutsideControls(leaves: readonly Leaf[], index: number): number {
  let at = index;
  while (wrappersAround(leaves, at).some(isControl)) at++;
  return at;
}

/**
 * The first index, at or after this one, that is in no deleted field. Text within one would cut the deletion in two, and
 * accepting only one part would leave half a field.
 */
export function indexOutsideDeletedFields(leaves: readonly Leaf[], index: number): number {
  const open: Leaf[] = [];
  for (const [at, leaf] of leaves.entries()) {
    if (at >= index && !open.some(deletionOf)) return at;
    const part = fieldPartOf(leaf.element);
    if (part === "begin") open.push(leaf);
    if (part === "end") open.pop();
  }
  return open.some(deletionOf) ? index : leaves.length;
}

/** How many markers to skip to get past the last one that closes a field opened before them. */
function stepsOutOfFields(
  markers: (string | undefined)[],
  opening: string,
  closing: string,
): number {
  let depth = 0;
  let steps = 0;
  markers.forEach((marker, index) => {
    if (marker === opening) depth++;
    else if (marker === closing && depth > 0) depth--;
    else if (marker === closing) steps = index + 1;
  });
  return steps;
}
