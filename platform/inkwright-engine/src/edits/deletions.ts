import { COMMENT_MARKERS } from "../model/comments.ts";
import {
  fieldPartOf,
  insertionOf,
  isDeletionMark,
  isRangeMarker,
  type Leaf,
  piecesOf,
  plainTextOf,
  type TextRange,
} from "../model/pieces.ts";
import type { XmlElement } from "../xml/tree.ts";
import { type Editing, isOwnMark, revisionMark } from "./editing.ts";
import { hasOwnMark, withMarkLike } from "./formatting.ts";
import { isBetweenRuns, isEmptied, leavesCutAt, NO_TEXT, offsetsOf, withLeaves } from "./leaves.ts";
import { slotAt, withoutRevisionMarks } from "./slots.ts";

/** An edited paragraph, and the range that the edit leaves in it. */
export interface Edited {
  readonly paragraph: XmlElement;
  readonly range: TextRange;
}

/** Whether an element only marks a position, and so is kept when the text around it is deleted. */
export function isMarker(candidate: XmlElement): boolean {
  return isRangeMarker(candidate) || COMMENT_MARKERS.has(candidate.name);
}

/**
 * Deletes the visible content of a range, and the fields that lie wholly in it. The returned range
 * is what remains of it as a tracked deletion. With `withEdges`, empty fields at its ends are
 * deleted too, and so are the parts of fields that lie in `across`.
 */
export function deleteRange(
  paragraph: XmlElement,
  range: TextRange,
  editing: Editing,
  withEdges = false,
  across?: ReadonlySet<XmlElement>,
): Edited {
  const leaves = leavesCutAt(paragraph, range.begin, range.end);
  const doomed = doomedLeaves(leaves, range, withEdges);
  if (across?.size) for (const leaf of leaves) if (across.has(leaf.element)) doomed.add(leaf);
  if (doomed.size === 0) return { paragraph, range };
  let mark = editing.author === null ? undefined : ownDeletionNear(leaves, range, editing);
  const emptied = leafOfEmptiedControl(leaves, doomed);
  let removed = 0;
  const rest = leaves.flatMap((leaf): Leaf | [] => {
    if (!doomed.has(leaf)) return leaf;
    if (editing.author === null || isOwnMark(insertionOf(leaf), "w:ins", editing)) {
      removed += leaf.text.length;
      return leaf === emptied
        ? { ...leaf, ...NO_TEXT, wrappers: withoutRevisionMarks(leaf.wrappers) }
        : [];
    }
    const last = leaf.wrappers.at(-1);
    const outer = isOwnMark(last, "w:del", editing) ? leaf.wrappers.slice(0, -1) : leaf.wrappers;
    if (outer.some(isDeletionMark) || isEmptied(leaf)) return leaf;
    mark ??= revisionMark("w:del", editing);
    return { ...leaf, wrappers: [...outer, mark] };
  });
  const shorter = withLeaves(paragraph, rest, editing);
  const isBare = removed > 0 && rest.every(({ text }) => text === "");
  const keepsLook = isBare && (editing.author === null || hasOwnMark(paragraph, editing));
  return {
    paragraph: keepsLook ? withMarkLike(shorter, piecesOf(paragraph), editing) : shorter,
    range: { begin: range.begin, end: range.end - removed },
  };
}

/**
 * The paragraph with nothing but what deleting this range would take from it, and the markers that stand
 * there. What begins at its end belongs to the text behind it.
 */
export function withOnlyRange(
  paragraph: XmlElement,
  range: TextRange,
  editing: Editing,
): XmlElement {
  const leaves = leavesCutAt(paragraph, range.begin, range.end);
  const offsets = offsetsOf(leaves);
  const doomed = doomedLeaves(leaves, range, false);
  const taken = leaves.filter((leaf, index) => {
    const at = offsets[index]!;
    if (!isMarker(leaf.element)) return doomed.has(leaf);
    const isBehind =
      at === range.end && at < offsets.at(-1)! && leaf.element.name.endsWith("Start");
    return at >= range.begin && at <= range.end && !isBehind;
  });
  return withLeaves(paragraph, taken, editing);
}

/**
 * Deletes everything in a paragraph but its markers, and the parts of fields that reach into other
 * paragraphs, unless they are in `across`.
 */
export function deleteContent(
  paragraph: XmlElement,
  editing: Editing,
  across?: ReadonlySet<XmlElement>,
): XmlElement {
  const all = { begin: 0, end: plainTextOf(paragraph).length };
  return deleteRange(paragraph, all, editing, true, across).paragraph;
}

/**
 * A leaf that is to stay, without its text, because the deletion takes all words of a content control and nothing
 * around it: whoever empties a form's field is about to fill it in anew.
 */
function leafOfEmptiedControl(
  leaves: readonly Leaf[],
  doomed: ReadonlySet<Leaf>,
): Leaf | undefined {
  const [first, ...others] = doomed;
  const control = first?.wrappers.findLast(({ name }) => name === "w:sdt");
  if (!control || others.some(({ wrappers }) => !wrappers.includes(control))) return undefined;
  const staysFilled = leaves.some(
    (leaf) => leaf.wrappers.includes(control) && !doomed.has(leaf) && !isBetweenRuns(leaf),
  );
  return staysFilled ? undefined : doomed.values().find(({ type }) => type === "text");
}

/** Deleting letter by letter extends one deletion. */
function ownDeletionNear(
  leaves: readonly Leaf[],
  range: TextRange,
  editing: Editing,
): XmlElement | undefined {
  const near = [slotAt(leaves, range.begin, "after"), slotAt(leaves, range.end, "before")];
  return near
    .map(({ neighbour }) => neighbour?.wrappers.at(-1))
    .find((mark) => isOwnMark(mark, "w:del", editing));
}

/** The leaves that deleting a range takes away: its text, and the fields that lie wholly in it. */
export function doomedLeaves(
  leaves: readonly Leaf[],
  { begin, end }: TextRange,
  withEdges: boolean,
): Set<Leaf> {
  const offsets = offsetsOf(leaves);
  const doomed = new Set<Leaf>();
  const openFields: number[] = [];
  const covered: [first: number, last: number][] = [];
  leaves.forEach((leaf, index) => {
    const to = offsets[index + 1]!;
    const isPassed = withEdges || (to > begin && to < end);
    if (leaf.text !== "" ? offsets[index]! >= begin && to <= end : isPassed && isEmptied(leaf))
      doomed.add(leaf);
    const part = fieldPartOf(leaf.element);
    if (part === "begin") openFields.push(index);
    const start = part === "end" ? openFields.pop() : undefined;
    if (start === undefined) return;
    const from = offsets[start]!;
    const isCovered =
      from >= begin && to <= end && (withEdges || from < to || (from > begin && to < end));
    if (isCovered) covered.push([start, index]);
  });
  // Fields lie in each other, and the outer ones end last.
  let before = leaves.length;
  for (const [first, last] of covered.reverse()) {
    if (first >= before) continue;
    before = first;
    for (const each of leaves.slice(first, last + 1))
      if (each.run && !isMarker(each.element)) doomed.add(each);
  }
  return doomed;
}
