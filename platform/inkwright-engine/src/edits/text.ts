import { isComputed } from "../model/computed-fields.ts";
import { instructionIn } from "../model/field-instructions.ts";
import {
  deletionOf,
  fieldPartOf,
  isDeletionMark,
  isLink,
  type Leaf,
  type TextRange,
} from "../model/pieces.ts";
import {
  markPropertiesOf,
  propertyValue,
  switchOf,
  updateProperties,
} from "../model/properties.ts";
import {
  cached,
  characterDataOf,
  child,
  element,
  elementsOf,
  isSameXml,
  without,
  type XmlElement,
} from "../xml/tree.ts";
import { deleteRange, doomedLeaves, type Edited, isMarker } from "./deletions.ts";
import { type Editing, isOwnMark, markLike } from "./editing.ts";
import { bindingOf, holdsValue, showsPlaceholder } from "./enclosures.ts";
import { HIDING_PROPERTIES, type PropertiesChange, untrackedProperties } from "./formatting.ts";
import {
  type Content,
  contentOfText,
  isEmptied,
  isPlaceForText,
  leavesCutAt,
  offsetsOf,
  withLeaves,
} from "./leaves.ts";
import {
  commonWrappers,
  gapAt,
  indexBetweenRanges,
  indexOutsideControls,
  indexOutsideDeletedFields,
  type Side,
  type Slot,
  slotAt,
  withoutRevisionMarks,
  wrappersAround,
} from "./slots.ts";

/** Where new content goes. */
export interface InsertionPoint {
  readonly offset: number;
  readonly side: Side;
  /** Lets content that continues a word join a field's result, which an update of the field discards. */
  readonly joinsFields?: boolean;
}

/** New content, and how its formatting differs from that of the text that it attaches to. */
export interface FormattedContent extends Content {
  readonly change?: PropertiesChange | undefined;
  /** The links and the like that content from another place brings along, and its run if that keeps its look. */
  readonly origin?: { readonly run?: XmlElement | null; readonly wrappers: readonly XmlElement[] };
}

/**
 * Inserts content with the formatting of the text that it attaches to. At the edge of a link it
 * joins the link only if it continues the link's word. It never joins the prompt of a content control, nor the value
 * of a bound one unless it corrects that, because all that are bound to the value would show it.
 */
function insertContent(
  paragraph: XmlElement,
  { offset, side, joinsFields = false }: InsertionPoint,
  content: readonly FormattedContent[],
  editing: Editing,
): Edited {
  const leaves = leavesCutAt(paragraph, offset);
  const text = content.map((each) => each.text).join("");
  const continuesWord =
    !text.includes("\n") &&
    (offset > 0 && side === "after" ? /^[\p{L}\p{N}]/u : /[\p{L}\p{N}]$/u).test(text);
  const isOpen = (wrapper: XmlElement) => editing.openControls?.has(wrapper.key) ?? false;
  const { begin, end } = gapAt(leaves, offset);
  const isBeforeOpen =
    !leaves[begin - 1]?.wrappers.some(isOpen) && leaves[end]?.wrappers.some(isOpen);
  const wanted = isBeforeOpen ? "before" : side;
  const emptied = emptiedControlAt(leaves, offset);
  const slot =
    emptied ??
    beforeMarkers(slotAt(leaves, offset, wanted, joinsFields && continuesWord), leaves, text);
  const joins = (wrapper: XmlElement) => {
    const { name } = wrapper;
    if (name === "w:fldSimple") return joinsFields && continuesWord;
    if (bindingOf(wrapper) && !showsPlaceholder(wrapper))
      return emptied !== undefined || isOpen(wrapper) || (slot.side === "after" && continuesWord);
    if (name === "w:sdt")
      return !showsPlaceholder(wrapper) && (slot.side === "after" || continuesWord);
    return name !== "w:hyperlink" || continuesWord;
  };
  const adjacent = leaves[slot.side === "after" ? slot.index - 1 : slot.index]?.wrappers ?? [];
  const joined = wrappersWhile(adjacent, joins);
  const sides = [
    leaves.slice(0, slot.index).findLast(hasWidth),
    leaves.slice(slot.index).find(hasWidth),
  ];
  const place = { slot, joined, source: slot.neighbour, staysHidden: sides.every(isHidden) };
  return insertAt(paragraph, leaves, place, content, editing);
}

/** Lines in front of a paragraph's text leave it the bookmarks and comments that begin with it, as Enter does. */
function beforeMarkers(slot: Slot, leaves: readonly Leaf[], text: string): Slot {
  const isInFront =
    text.includes("\n") && slot.side === "before" && leaves.slice(slot.index).some(hasWidth);
  const markers = leaves.slice(0, slot.index);
  const isOnlyMarkers = markers.every(({ element, wrappers }) => isMarker(element) && !wrappers[0]);
  return isInFront && isOnlyMarkers ? { ...slot, index: 0 } : slot;
}

/**
 * Inserts new words between others: outside the links, fields, bookmarks and comments that end or begin there, unless
 * these hold all text, or the new text goes on with one of their words. It looks like the less special text beside it.
 */
export function insertBetween(
  paragraph: XmlElement,
  offset: number,
  content: readonly FormattedContent[],
  editing: Editing,
): Edited {
  const leaves = leavesCutAt(paragraph, offset);
  const text = content.map((each) => each.text).join("");
  if (emptiedControlAt(leaves, offset))
    return insertContent(paragraph, { offset, side: "after" }, content, editing);
  const { begin, end } = gapAt(leaves, offset);
  const [left, right] = [leaves.slice(0, begin).findLast(isShown), leaves.slice(end).find(isShown)];
  if (/^[\p{L}\p{N}]/u.test(text) && /[\p{L}\p{N}]$/u.test(left?.text ?? ""))
    return insertContent(paragraph, { offset, side: "after" }, content, editing);
  if (/[\p{L}\p{N}]$/u.test(text) && /^[\p{L}\p{N}]/u.test(right?.text ?? ""))
    return insertContent(paragraph, { offset, side: "before" }, content, editing);
  const side = offset === 0 ? "before" : "after";
  const index = indexBetweenRanges(leaves, offset) ?? (offset === 0 ? end : begin);
  const neighbour = side === "after" ? leaves[begin - 1] : leaves[end];
  const place = {
    slot: { index, neighbour, side, leftField: false } as const,
    joined: wrappersWhile(
      neighbour?.wrappers ?? [],
      (wrapper) =>
        !isLink(wrapper) &&
        wrapper.name !== "w:fldSimple" &&
        leaves.every((leaf) => !hasWidth(leaf) || leaf.wrappers.includes(wrapper)),
    ),
    source: sourceOf(leaves, left, right, content) ?? neighbour,
    staysHidden: [leaves[begin - 1], leaves[end]].every(isHidden),
  };
  return insertAt(paragraph, leaves, place, content, editing);
}

/** The text that new words look like: if they lack an emphasis of that beside them, the nearest that lacks it, too. */
function sourceOf(
  leaves: readonly Leaf[],
  left: Leaf | undefined,
  right: Leaf | undefined,
  content: readonly FormattedContent[],
): Leaf | undefined {
  const lacksNone = (leaf: Leaf) => {
    const look = lookOf(leaf);
    const count = elementsOf(look).length;
    return content.every(({ change }) => !change || elementsOf(change(look)).length >= count);
  };
  const source = lessSpecial(leaves, left, right);
  if (!source || lacksNone(source)) return source;
  const isPlain = (leaf: Leaf) => isShown(leaf) && lacksNone(leaf);
  const at = leaves.indexOf(source);
  return leaves.slice(0, at).findLast(isPlain) ?? leaves.slice(at).find(isPlain) ?? source;
}

/** The less special text beside a place. */
function lessSpecial(
  leaves: readonly Leaf[],
  left: Leaf | undefined,
  right: Leaf | undefined,
): Leaf | undefined {
  if (!left) return right;
  const shown = leaves.filter(isShown);
  const isLike = (one: Leaf, other: Leaf) =>
    one.run === other.run || isSameXml(lookOf(one), lookOf(other));
  const other = right ?? shown.findLast((each) => !isLike(each, left));
  if (!other || isLike(left, other)) return left;
  const lengthLike = (wanted: Leaf) =>
    shown.reduce((sum, each) => sum + (isLike(each, wanted) ? each.text.length : 0), 0);
  return lengthLike(left) > lengthLike(other) ? left : other;
}

function lookOf({ run }: Leaf): XmlElement {
  return untrackedProperties(child(run, "w:rPr"));
}

/** The place in a content control without text, if one stands at an offset. */
function emptiedControlAt(leaves: readonly Leaf[], offset: number): Slot | undefined {
  const offsets = offsetsOf(leaves);
  const index = leaves.findIndex((leaf, at) => offsets[at] === offset && isEmptied(leaf));
  const neighbour = leaves[index];
  const control = neighbour?.wrappers.findLast(({ name }) => name === "w:sdt");
  const inControl = leaves.filter(({ wrappers }) => control && wrappers.includes(control));
  return isPlaceForText(inControl)
    ? { index: index + 1, neighbour, side: "after", leftField: false }
    : undefined;
}

/** Inserts text; see `insertContent`. */
export function insertText(
  paragraph: XmlElement,
  at: InsertionPoint,
  text: string,
  editing: Editing,
): Edited {
  return insertContent(paragraph, at, contentOfText(text), editing);
}

/**
 * Replaces a range by content that looks like its start. The returned range is that of the new content.
 * Unless `keepsFields` is set, a date, number or the like that a word processor updates goes with its text,
 * and several lines join no field or link that ends with the range.
 */
export function replaceContent(
  paragraph: XmlElement,
  range: TextRange,
  content: readonly FormattedContent[],
  editing: Editing,
  keepsFields = false,
): Edited {
  if (range.begin === range.end)
    return insertContent(paragraph, { offset: range.end, side: "after" }, content, editing);
  const leaves = leavesCutAt(paragraph, range.begin, range.end);
  const hasLines = content.some(({ text }) => text === "\n");
  const staysInField = keepsFields || !(hasLines || hasWholeUpdatedField(leaves, range));
  const first = slotAt(leaves, range.begin, "before", staysInField).index;
  const last = slotAt(leaves, range.end, "after", staysInField).index;
  const replaced = leaves.slice(first, last);
  const withinOneResult = !replaced.some((leaf) => fieldPartOf(leaf.element));
  const around = replaced.map(({ wrappers }) => wrappers).reduce(commonWrappers);
  const place = {
    slot: slotAt(leaves, range.end, "after", withinOneResult),
    joined: wrappersWhile(
      around,
      ({ name }) =>
        keepsFields || !(name === "w:fldSimple" || (hasLines && name === "w:hyperlink")),
    ),
    source: replaced.find((leaf) => isTextual(leaf) && !deletionOf(leaf)) ?? replaced[0],
    staysHidden: replaced.filter(hasWidth).every(isHidden),
  };
  const inserted = insertAt(paragraph, leaves, place, content, editing);
  const deleted = deleteRange(inserted.paragraph, range, editing);
  const removed = range.end - deleted.range.end;
  const { begin, end } = inserted.range;
  return { paragraph: deleted.paragraph, range: { begin: begin - removed, end: end - removed } };
}

/** Replaces a range by text, also within a field; see `replaceContent`. */
export function replaceRange(
  paragraph: XmlElement,
  range: TextRange,
  text: string,
  editing: Editing,
): Edited {
  return replaceContent(paragraph, range, contentOfText(text), editing, true);
}

/** Whether the range has all text of a field that programs write anew. Links and form fields keep theirs. */
function hasWholeUpdatedField(leaves: readonly Leaf[], range: TextRange): boolean {
  const code = [...doomedLeaves(leaves, range, false)]
    .filter(({ element }) => element.name === "w:instrText")
    .map(({ element }) => characterDataOf(element))
    .join("");
  return isComputed(instructionIn(code));
}

/** The outer wrappers, up to the first that doesn't match. */
function wrappersWhile(
  wrappers: readonly XmlElement[],
  matches: (wrapper: XmlElement) => boolean,
): readonly XmlElement[] {
  const end = wrappers.findIndex((wrapper) => !matches(wrapper));
  return end < 0 ? wrappers : wrappers.slice(0, end);
}

/** What makes a link look like one. */
export const LINK_LOOK = ["w:rStyle", "w:color", "w:u"];

interface Place {
  slot: Slot;
  /** The wrappers that the new content joins, beside those that surround the slot anyway. */
  joined: readonly XmlElement[];
  /** The leaf whose formatting it takes. */
  source: Leaf | undefined;
  /**
   * Whether all text around or in its place is hidden. If only some were and it took after that,
   * nobody would see what they type.
   */
  staysHidden: boolean;
}

function insertAt(
  paragraph: XmlElement,
  leaves: readonly Leaf[],
  { slot, joined, source, staysHidden }: Place,
  content: readonly FormattedContent[],
  editing: Editing,
): Edited {
  let index = indexOutsideDeletedFields(leaves, slot.index);
  const shared = wrappersAround(leaves, index);
  const adjacent = leaves[slot.side === "after" ? index - 1 : index]?.wrappers ?? [];
  const reached = commonWrappers(joined, adjacent);
  let outer = withoutRevisionMarks(reached.length > shared.length ? reached : shared);
  if (outer.some(isDeletionMark)) {
    index = indexOutsideControls(leaves, index);
    outer = [];
  }
  const begin = offsetsOf(leaves)[index]!;
  if (content.length === 0) return { paragraph, range: { begin, end: begin } };

  const wrappers =
    editing.author === null ? outer : inOwnInsertion(paragraph, outer, leaves, index, editing);
  const isOutsideLink =
    slot.leftField || source?.wrappers.some((each) => isLink(each) && !outer.includes(each));
  const inherited = inheritedProperties(paragraph, leaves, index, source);
  const isShown = switchOf(child(inherited, "w:vanish")) !== true;
  const hasPromptStyle =
    source?.wrappers.some(showsPlaceholder) ||
    propertyValue(inherited, "w:rStyle") === editing.promptStyle;
  const kept = without(
    inherited,
    ...(isOutsideLink ? LINK_LOOK : hasPromptStyle ? ["w:rStyle"] : []),
    ...(isShown || (staysHidden && editing.seesHiddenText) ? [] : HIDING_PROPERTIES),
  );
  const properties = elementsOf(kept).length > 0 ? kept : undefined;
  const run =
    sharedRun(leaves, index, wrappers, properties) ??
    element("w:r", undefined, properties ? [properties] : []);
  const formatted = cached((change: PropertiesChange) => updateProperties(run, "w:rPr", change));
  // A link can't be in another one, nor in a tracked insertion. A box to tick and its like hold nothing but their value.
  const isInLink = outer.some(isLink);
  const isInValue = outer.some(holdsValue);
  const canJoin = (each: XmlElement) =>
    !(isInLink && isLink(each)) && !(isInValue && each.name === "w:sdt");
  const around = (inner: readonly XmlElement[]) => [
    ...outer,
    ...inner.filter(canJoin),
    ...wrappers.slice(outer.length),
  ];
  const added = content.map(({ change, origin, ...each }) => ({
    ...each,
    run: origin?.run !== undefined ? origin.run : change ? formatted(change) : run,
    wrappers: origin ? around(origin.wrappers) : wrappers,
  }));
  const length = added.reduce((sum, { text }) => sum + text.length, 0);
  const all = [...leaves.slice(0, index), ...added, ...leaves.slice(index)];
  const edited = withLeaves(paragraph, all, editing);
  return { paragraph: edited, range: { begin, end: begin + length } };
}

function isShown(leaf: Leaf): boolean {
  return hasWidth(leaf) && isTextual(leaf) && !deletionOf(leaf);
}

function isTextual(leaf: Leaf): boolean {
  return leaf.type === "text" || leaf.type === "tab" || (leaf.run !== null && isEmptied(leaf));
}

function hasWidth({ text }: Leaf): boolean {
  return text !== "";
}

function isHidden(leaf: Leaf | undefined): boolean {
  return switchOf(child(child(leaf?.run, "w:rPr"), "w:vanish")) === true;
}

function hasWrappers(leaf: Leaf | undefined, wrappers: readonly XmlElement[]): leaf is Leaf {
  return (
    leaf?.wrappers.length === wrappers.length &&
    commonWrappers(wrappers, leaf.wrappers) === wrappers
  );
}

/** New text extends the author's own insertion beside it, which may be the paragraph's mark, or starts one. */
function inOwnInsertion(
  paragraph: XmlElement,
  outer: readonly XmlElement[],
  leaves: readonly Leaf[],
  index: number,
  editing: Editing,
) {
  for (const leaf of [leaves[index - 1], leaves[index]]) {
    const mark = leaf?.wrappers[outer.length];
    if (mark && isOwnMark(mark, "w:ins", editing) && hasWrappers(leaf, [...outer, mark]))
      return leaf.wrappers;
  }
  const isAtEnd = !leaves.slice(index).some(hasWidth);
  const mark = isAtEnd ? child(markPropertiesOf(paragraph), "w:ins") : undefined;
  return [...outer, markLike("w:ins", editing, mark)];
}

/**
 * The formatting of the nearest text. Note references and pictures are skipped, because their
 * formatting doesn't suit text.
 */
function inheritedProperties(
  paragraph: XmlElement,
  leaves: readonly Leaf[],
  index: number,
  source: Leaf | undefined,
): XmlElement {
  const text =
    source && isTextual(source)
      ? source
      : (leaves.slice(0, index).findLast(isTextual) ?? leaves.find(isTextual));
  return untrackedProperties(text ? child(text.run, "w:rPr") : markPropertiesOf(paragraph));
}

/** A run beside the place that the new content can join, so that typing doesn't make a run per letter. */
function sharedRun(
  leaves: readonly Leaf[],
  index: number,
  wrappers: readonly XmlElement[],
  properties: XmlElement | undefined,
) {
  return [leaves[index - 1], leaves[index]].find(
    (leaf) =>
      hasWrappers(leaf, wrappers) &&
      leaf.run &&
      isTextual(leaf) &&
      child(leaf.run, "w:rPr") === properties,
  )?.run;
}
