// Replaces text so that what stands in both the old and the new words stays, with its fields, links, bookmarks, notes,
// comments and formatting.
import {
  deletionOf,
  fieldPartOf,
  indivisibleKindOf,
  isDeletionMark,
  isInsertionMark,
  type Piece,
  piecesOf,
  plainTextOf,
  type TextRange,
} from "../model/pieces.ts";
import { child, isSameXml, withChildren, type XmlElement } from "../xml/tree.ts";
import { deleteRange, type Edited, isMarker } from "./deletions.ts";
import type { Editing } from "./editing.ts";
import { type PropertiesChange, untrackedProperties } from "./formatting.ts";
import { contentOfText } from "./leaves.ts";
import { type FormattedContent, insertBetween, replaceContent } from "./text.ts";
import { differencesBetween, type Edge, isAddress } from "./text-differences.ts";

/** A piece of new text, and how it differs from the look of its place. */
export interface FormattedText {
  readonly text: string;
  readonly change?: PropertiesChange | undefined;
  /** Whether it is written anew even where the old text reads the same. */
  readonly isNew?: boolean;
}

/** Replaces a range by other text. The returned range is that of the new text, with what has stayed of the old one. */
export function rewordRange(
  paragraph: XmlElement,
  range: TextRange,
  written: readonly FormattedText[],
  editing: Editing,
): Edited {
  const live = liveTextIn(paragraph, range);
  const text = written
    .map((each) => (each.isNew ? "\0".repeat(each.text.length) : each.text))
    .join("");
  const whole = { old: { begin: 0, end: live.text.length }, now: { begin: 0, end: text.length } };
  if (range.begin === range.end)
    return insertBetween(paragraph, range.end, contentIn(written, whole.now), editing);
  if (live.text === "")
    return replaceContent(paragraph, range, contentIn(written, whole.now), editing, true);
  const found = differencesBetween(live.text, text, live.edges);
  const isPartial = found.some(
    ({ old }) => live.isIndivisible(old.begin) || live.isIndivisible(old.end),
  );
  const changes = (isPartial ? [whole] : found).map(({ old, now }) => ({
    range: live.rangeOf(old),
    content: contentIn(written, now),
    // A link that shows its address would lead to another one than it names.
    leavesLink:
      isAddress(live.text.slice(old.begin, old.end)) &&
      [old.begin, old.end].every((place) => live.edges.get(place) === "object"),
  }));
  if (changes.length === 0) return { paragraph, range };
  const edited = withChanges(paragraph, changes, editing);
  const growth = plainTextOf(edited.paragraph).length - plainTextOf(paragraph).length;
  return {
    paragraph: edited.paragraph,
    range: {
      begin: changes[0]!.range.begin === range.begin ? edited.range.begin : range.begin,
      end: changes.at(-1)!.range.end === range.end ? edited.range.end : range.end + growth,
    },
  };
}

/** New content for a range of a paragraph. */
interface Change {
  readonly range: TextRange;
  readonly content: readonly FormattedContent[];
  /** Whether the content is put outside the link that holds the range. */
  readonly leavesLink: boolean;
}

/** How many pieces may be gone through for all changes together before a paragraph is changed in halves. */
const MOST_STEPS = 100_000;

/** Makes changes, of which there is at least one. The range goes from the first new text to the last. */
function withChanges(paragraph: XmlElement, changes: readonly Change[], editing: Editing): Edited {
  const isLong = changes.length * piecesOf(paragraph).length > MOST_STEPS;
  const half = isLong ? halvesOf(paragraph, changes) : undefined;
  if (half) {
    const [left, right] = [
      withChanges(half.left, changes.slice(0, half.count), editing),
      withChanges(half.right, changes.slice(half.count).map(movedBy(-half.offset)), editing),
    ];
    const { length } = plainTextOf(left.paragraph);
    return {
      paragraph: withChildren(paragraph, [...left.paragraph.children, ...right.paragraph.children]),
      range: { begin: left.range.begin, end: length + right.range.end },
    };
  }
  let current = paragraph;
  let [begin, end] = [0, 0];
  for (const change of changes.toReversed()) {
    const edited = withChange(current, change, editing);
    end += plainTextOf(edited.paragraph).length - plainTextOf(current).length;
    if (current === paragraph) end = edited.range.end;
    begin = edited.range.begin;
    current = edited.paragraph;
  }
  return { paragraph: current, range: { begin, end } };
}

function withChange(
  paragraph: XmlElement,
  { range, content, leavesLink }: Change,
  editing: Editing,
): Edited {
  if (range.begin < range.end && !leavesLink)
    return replaceLive(paragraph, range, content, editing);
  const rest = leavesLink ? deleteRange(paragraph, range, editing) : { paragraph, range };
  return insertBetween(rest.paragraph, rest.range.end, content, editing);
}

function movedBy(distance: number): (change: Change) => Change {
  return ({ range: { begin, end }, ...change }) => ({
    ...change,
    range: { begin: begin + distance, end: end + distance },
  });
}

/** A paragraph cut in two between its middle changes, outside all fields, links and the like. */
function halvesOf(paragraph: XmlElement, changes: readonly Change[]) {
  const middle = changes.length >> 1;
  let [count, depth] = [0, 0];
  let previous: XmlElement | undefined;
  for (const { begin: offset, element, run, wrappers } of piecesOf(paragraph)) {
    while (changes[count] && changes[count]!.range.begin <= offset) count++;
    const top = wrappers[0] ?? run ?? element;
    const isBetween = count > 0 && changes[count - 1]!.range.end < offset;
    if (count >= middle && count < changes.length && isBetween && depth === 0 && top !== previous) {
      const at = paragraph.children.indexOf(top);
      const [left, right] = [paragraph.children.slice(0, at), paragraph.children.slice(at)];
      return {
        left: withChildren(paragraph, left),
        right: withChildren(paragraph, right),
        offset,
        count,
      };
    }
    previous = top;
    const part = fieldPartOf(element);
    if (part === "begin") depth++;
    if (part === "end") depth--;
  }
  return undefined;
}

/** The part of the written text in a range, as the content of runs. */
function contentIn(
  written: readonly FormattedText[],
  { begin, end }: TextRange,
): FormattedContent[] {
  let next = 0;
  return written.flatMap(({ text, change }) => {
    const start = next;
    next += text.length;
    const part = text.slice(Math.max(0, begin - start), Math.max(0, end - start));
    return contentOfText(part).map((content) => ({ ...content, change }));
  });
}

/** The text in a range that is not marked as deleted, where something begins or ends in it, and where it stands. */
function liveTextIn(paragraph: XmlElement, range: TextRange) {
  const edges = new Map<number, Edge>();
  const parts: (TextRange & { at: number; isIndivisible: boolean })[] = [];
  let text = "";
  let previous: Piece | undefined;
  for (const piece of piecesOf(paragraph)) {
    if (piece.begin > range.end) break;
    if (deletionOf(piece)) continue;
    if (piece.text === "") {
      if (piece.begin >= range.begin && marksPlace(piece)) edges.set(text.length, "object");
      continue;
    }
    const edge = edgeBetween(previous, piece);
    if (edge && piece.begin >= range.begin && edges.get(text.length) !== "object")
      edges.set(text.length, edge);
    previous = piece;
    const begin = Math.max(piece.begin, range.begin);
    const end = Math.min(piece.end, range.end);
    if (begin >= end) continue;
    parts.push({ at: text.length, begin, end, isIndivisible: Boolean(indivisibleKindOf(piece)) });
    text += piece.text.slice(begin - piece.begin, end - piece.begin);
  }
  if (previous && previous.end === range.end && isObject(previous))
    edges.set(text.length, "object");
  const partWith = (place: number) => parts.findLast(({ at }) => at <= place)!;
  const offsetOf = (place: number) => {
    const { at, begin } = partWith(place);
    return begin + place - at;
  };
  return {
    text,
    edges,
    /** The offsets of a stretch of the text in the paragraph. */
    rangeOf({ begin, end }: TextRange): TextRange {
      const last = end > 0 ? offsetOf(end - 1) + 1 : offsetOf(0);
      return { begin: begin < end ? offsetOf(begin) : last, end: last };
    },
    /** Whether a place lies in something that is only changed as a whole. */
    isIndivisible(place: number): boolean {
      const { at, isIndivisible } = partWith(place);
      return isIndivisible && at < place && place < text.length;
    },
  };
}

/** Whether something without width is the beginning or end of something that has some. */
function marksPlace({ element }: Piece): boolean {
  return fieldPartOf(element) !== undefined || isMarker(element);
}

/** Whether a piece is no mere text, or stands in a link or the like. */
function isObject({ type, wrappers }: Piece): boolean {
  return (type !== "text" && type !== "tab") || wrappers.some((each) => !isRevisionMark(each));
}

function isRevisionMark(wrapper: XmlElement): boolean {
  return isInsertionMark(wrapper) || isDeletionMark(wrapper);
}

function edgeBetween(left: Piece | undefined, right: Piece): Edge | undefined {
  if (!left) return isObject(right) ? "object" : undefined;
  const [outer, inner] = [left, right].map(({ wrappers }) =>
    wrappers.filter((each) => !isRevisionMark(each)),
  );
  const isInSame =
    outer!.length === inner!.length && outer!.every((each, at) => each === inner![at]);
  const isText = [left, right].every(({ type }) => type === "text" || type === "tab");
  if (!isInSame || !isText) return "object";
  return left.run === right.run || isSameXml(lookOf(left), lookOf(right)) ? undefined : "look";
}

function lookOf({ run }: Piece): XmlElement {
  return untrackedProperties(child(run ?? undefined, "w:rPr"));
}

/** Deleted text inside the range stays, even when the replacement is not tracked. */
function replaceLive(
  paragraph: XmlElement,
  range: TextRange,
  content: readonly FormattedContent[],
  editing: Editing,
): Edited {
  const gap = piecesOf(paragraph).findLast(
    (piece) =>
      piece.text !== "" &&
      piece.begin >= range.begin &&
      piece.end <= range.end &&
      deletionOf(piece),
  );
  if (!gap || editing.author !== null)
    return replaceContent(paragraph, range, content, editing, true);
  const behind = { begin: gap.end, end: range.end };
  const shortened = replaceContent(paragraph, behind, [], editing, true).paragraph;
  return replaceLive(shortened, { begin: range.begin, end: gap.begin }, content, editing);
}
