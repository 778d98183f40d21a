import { COMMENT_MARKERS } from "../model/comments.ts";
import {
  deletionOf,
  fieldPartOf,
  insertionOf,
  isRangeMarker,
  type Leaf,
  piecesOf,
  plainTextOf,
  type TextRange,
} from "../model/pieces.ts";
import { markPropertiesOf } from "../model/properties.ts";
import { child, type XmlElement } from "../xml/tree.ts";
import { type Editing, isOwnMark, markLike, revisionMark } from "./editing.ts";
import { hasOwnMark, withMarkLike } from "./formatting.ts";
import { isBetweenRuns, isEmptied, leavesCutAt, NO_TEXT, offsetsOf, withLeaves } from "./leaves.ts";
import { withoutRevisionMarks } from "./slots.ts";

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
  const around = ownDeletionAround(paragraph, leaves, doomed, editing);
  let { mark } = around;
  const emptied = leafOfEmptiedControl(leaves, doomed);
  let removed = 0;
  const rest = leaves.flatMap((leaf): Leaf | [] => {
    const isOwn = editing.author === null || isOwnMark(insertionOf(leaf), "w:ins", editing);
    if (isOwn && doomed.has(leaf)) {
      removed += leaf.text.length;
      return leaf === emptied
        ? { ...leaf, ...NO_TEXT, wrappers: withoutRevisionMarks(leaf.wrappers) }
        : [];
    }
    if (mark && around.struck.has(leaf)) return { ...leaf, wrappers: leaf.wrappers.with(-1, mark) };
    if (!doomed.has(leaf) || deletionOf(leaf) || isEmptied(leaf)) return leaf;
    mark ??= revisionMark("w:del", editing);
    return { ...leaf, wrappers: [...leaf.wrappers, mark] };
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

/**
 * What the author has struck among these leaves and beside them, and the mark that all of it gets. A deletion that
 * reaches the end of the paragraph is dated like that of the end, because other programs accept only one change whole.
 */
function ownDeletionAround(
  paragraph: XmlElement,
  leaves: readonly Leaf[],
  doomed: ReadonlySet<Leaf>,
  editing: Editing,
): { struck: ReadonlySet<Leaf>; mark: XmlElement | undefined } {
  const isStruck = ({ wrappers }: Leaf) => isOwnMark(wrappers.at(-1), "w:del", editing);
  const isOther = (leaf: Leaf) => leaf.text !== "" && !doomed.has(leaf) && !isStruck(leaf);
  const first = leaves.findIndex((leaf) => doomed.has(leaf));
  const before = leaves.slice(0, first).findLastIndex(isOther);
  const after = leaves.findIndex((leaf, index) => index > first && isOther(leaf));
  const struck = leaves.slice(before + 1, after < 0 ? undefined : after).filter(isStruck);
  const mark = struck.at(-1)?.wrappers.at(-1);
  const end = after < 0 ? child(markPropertiesOf(paragraph), "w:del") : undefined;
  const isApart =
    isOwnMark(end, "w:del", editing) && end?.attributes["w:date"] !== mark?.attributes["w:date"];
  return { struck: new Set(struck), mark: isApart ? markLike("w:del", editing, end) : mark };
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
