import { BLOCK_WRAPPERS, blocksOf, isBlock, rowsOf, sectionOf } from "../model/blocks.ts";
import {
  deletionOf,
  insertionOf,
  isDeletionMark,
  type Leaf,
  liveTextOf,
  piecesOf,
  plainTextOf,
} from "../model/pieces.ts";
import {
  markPropertiesOf,
  updateMark,
  updateProperties,
  withProperty,
} from "../model/properties.ts";
import { mustLocate } from "../model/stories.ts";
import type { PackageState } from "../package/package.ts";
import {
  child,
  element,
  elementsOf,
  mapChildren,
  withChildren,
  without,
  type XmlElement,
} from "../xml/tree.ts";
import { deleteContent, isMarker } from "./deletions.ts";
import { type Editing, isOwnMark, markLike, revisionMark } from "./editing.ts";
import { afterContentChange } from "./enclosures.ts";
import { hasOwnMark } from "./formatting.ts";
import {
  isStoryContainer,
  rangeMarkersIn,
  stillClosed,
  unlessEmptied,
  withoutMarks,
} from "./joins.ts";
import { leavesCutAt, paragraphBuilder, renumbered } from "./leaves.ts";
import { startsOfLostRows, withMergesRestarted } from "./merges.ts";
import { rangeMarkedBy } from "./moved-ranges.ts";
import type { Replacement } from "./rewrite.ts";
import { indexOutsideControls, slotAt } from "./slots.ts";

/** An empty paragraph, whose mark is an insertion when changes are tracked. */
export function newParagraph(editing: Editing): XmlElement {
  return withInsertedMark(element("w:p"), editing);
}

/** The container with blocks inserted before its block number `index`, or at its end. */
export function insertBlocks(
  container: XmlElement,
  index: number,
  added: readonly XmlElement[],
): XmlElement {
  const previous = blocksOf(container)[index - 1];
  if (previous) return insertAfter(container, previous, added);
  const children = elementsOf(container);
  return withChildren(
    container,
    children.toSpliced(children[0]?.name === "w:tcPr" ? 1 : 0, 0, ...added),
  );
}

/**
 * Splits a paragraph. The first half gets the new mark; the second keeps the old one with its section
 * and id. A content control is never split, so the split may fall behind the offset. A first half that was
 * written in front of the paragraph leaves it the bookmarks and comments that begin with it. A proposed or deleted
 * paragraph stays as it is when an empty one comes below it, because text written there must outlive it.
 */
export function splitParagraph(
  paragraph: XmlElement,
  offset: number,
  editing: Editing,
  isNewInFront = false,
): [XmlElement, XmlElement] {
  const leaves = leavesCutAt(paragraph, offset);
  const slot =
    offset === 0 && plainTextOf(paragraph) !== ""
      ? 0
      : pastRangeEnds(leaves, slotAt(leaves, offset, "after").index);
  const index = indexOutsideControls(leaves, slot);
  const old = child(paragraph, "w:pPr");
  const shell = element("w:p", undefined, old ? [propertiesOfFirstHalf(old, editing)] : []);
  const build = paragraphBuilder(editing);
  const marked = withInsertedMark(shell, editing, ownInsertionAt(leaves, index, editing));
  const before = leaves.slice(0, index);
  const lastText = leaves.findLast(({ text }) => text !== "");
  const isBelow = lastText && before.includes(lastText) && !sectionOf(paragraph);
  const isProposed =
    child(markPropertiesOf(paragraph), "w:ins") && lastText && insertionOf(lastText);
  if (isBelow && (isProposed || isGone(paragraph)))
    return [build(paragraph, before), build(marked, leaves.slice(index))];
  const left = new Set(isNewInFront ? markersInFront(before) : []);
  const [first, second] = [
    build(
      marked,
      before.filter((leaf) => !left.has(leaf)),
    ),
    build(paragraph, [...left, ...leaves.slice(index)]),
  ];
  // The key follows the text, so that what points into the paragraph's start stays valid.
  return offset === 0 || isNewInFront
    ? [first, second]
    : [
        { ...first, key: second.key },
        { ...second, key: first.key },
      ];
}

/** The markers in front of all text, without those of ranges that end in the text. */
function markersInFront(leaves: readonly Leaf[]): Leaf[] {
  const count = leaves.findIndex(({ element: each, wrappers }) => !isMarker(each) || wrappers[0]);
  const rest = leaves.slice(count).filter(({ element: each }) => isMarker(each));
  const ended = new Set(rest.map(({ element: each }) => rangeMarkedBy(each)));
  return leaves.slice(0, count).filter(({ element: each }) => !ended.has(rangeMarkedBy(each)));
}

/**
 * Skips the ends of bookmarks and comments. A bookmark that ended in the next paragraph would take in the new mark,
 * and with it break the lines that refer to it.
 */
function pastRangeEnds(leaves: readonly Leaf[], index: number): number {
  const isEnd = ({ element: marker }: Leaf) => isMarker(marker) && !marker.name.endsWith("Start");
  const others = leaves.slice(index).findIndex((leaf) => !isEnd(leaf));
  return others < 0 ? leaves.length : index + others;
}

/** Deletes the marks of these paragraphs among a container's blocks; see `withoutMarks`. */
export function deleteMarks(
  container: XmlElement,
  keys: ReadonlySet<number>,
  editing: Editing,
): XmlElement {
  const going = new Set<number>();
  const marked = mapWithin(container, (block) => {
    if (!keys.has(block.key) || block.name !== "w:p") return block;
    if (editing.author === null || hasOwnMark(block, editing)) going.add(block.key);
    if (going.has(block.key) || isMarkDeleted(block)) return block;
    const last = piecesOf(block).findLast(({ text }) => text !== "");
    const mark = markLike("w:del", editing, last && deletionOf(last));
    return updateMark(block, (properties) => withProperty(properties, "w:del", mark));
  });
  return withoutMarks(marked, going);
}

/** Deletes blocks of a container. A paragraph that ends a section is only emptied. */
export function deleteBlocks(
  container: XmlElement,
  keys: ReadonlySet<number>,
  editing: Editing,
): XmlElement {
  const marks = new Set<number>();
  const emptied = mapWithin(container, (block) => {
    if (!keys.has(block.key)) return block;
    if (block.name === "w:tbl")
      return deleteRows(block, new Set(rowsOf(block).map(({ key }) => key)), editing);
    if (!sectionOf(block)) marks.add(block.key);
    return deleteContent(block, editing);
  });
  return emptied === container && marks.size === 0
    ? container
    : deleteMarks(stillClosed(container, emptied), marks, editing);
}

/**
 * Deletes rows of a table. A table that loses all its rows is removed, but its markers are kept.
 */
export function deleteRows(
  table: XmlElement,
  keys: ReadonlySet<number>,
  editing: Editing,
): Replacement {
  const starts = new Set(startsOfLostRows(table, ({ key }) => keys.has(key)).values());
  const rest = mapWithin(table, (row) => {
    if (!keys.has(row.key)) return row;
    const properties = child(row, "w:trPr");
    if (editing.author === null || isOwnMark(child(properties, "w:ins"), "w:ins", editing))
      return rangeMarkersIn(row);
    return child(properties, "w:del")
      ? row
      : withRowMark(withDeletedContent(row, starts, editing), "w:del", editing);
  });
  return rowsOf(rest).length > 0
    ? withMergesRestarted(table, rest, (cell) => cell)
    : rangeMarkersIn(rest);
}

/** The row marked as inserted or deleted, when changes are tracked. */
export function withRowMark(
  row: XmlElement,
  name: "w:ins" | "w:del",
  editing: Editing,
): XmlElement {
  if (editing.author === null) return row;
  return updateProperties(row, "w:trPr", (properties) =>
    withProperty(properties, name, revisionMark(name, editing)),
  );
}

/** The body, cell, note or text box that holds a block. */
export function containerOf(state: PackageState, blockKey: number): XmlElement {
  return mustLocate(state, blockKey).ancestors.findLast(isStoryContainer)!;
}

/** Maps the blocks of a container, the rows of a table or the cells of a row, through content controls. */
export function mapWithin(
  parent: XmlElement,
  change: (member: XmlElement) => Replacement,
): XmlElement {
  return mapChildren(parent, (each) => {
    if (isBlock(each) || each.name === "w:tr" || each.name === "w:tc") return change(each);
    if (!BLOCK_WRAPPERS.has(each.name)) return each;
    const changed = afterContentChange(each, mapWithin(each, change));
    return changed === each ? each : unlessEmptied(each, changed);
  });
}

/** Whether the paragraph's mark is a tracked deletion. */
export function isMarkDeleted(paragraph: XmlElement): boolean {
  return elementsOf(markPropertiesOf(paragraph)).some(isDeletionMark);
}

/** Whether a block stands there only until its tracked deletion is accepted. */
export function isGone(block: XmlElement): boolean {
  if (block.name === "w:p") return isMarkDeleted(block) && liveTextOf(block) === "";
  return rowsOf(block).every(isRowGone);
}

/** Whether a row stands there only until its tracked deletion is accepted. */
export function isRowGone(row: XmlElement): boolean {
  return child(child(row, "w:trPr"), "w:del") !== undefined;
}

/** Marks the text of a row as deleted, but for cells that also stand beside other rows. */
function withDeletedContent(
  row: XmlElement,
  kept: ReadonlySet<XmlElement>,
  editing: Editing,
): XmlElement {
  return mapWithin(row, (cell) =>
    kept.has(cell)
      ? cell
      : deleteBlocks(cell, new Set(blocksOf(cell).map(({ key }) => key)), editing),
  );
}

/** The paragraph with its mark as an insertion, when changes are tracked. */
export function withInsertedMark(
  paragraph: XmlElement,
  editing: Editing,
  beside?: XmlElement,
): XmlElement {
  if (editing.author === null) return paragraph;
  return updateMark(paragraph, (properties) =>
    withProperty(properties, "w:ins", markLike("w:ins", editing, beside)),
  );
}

function ownInsertionAt(
  leaves: readonly Leaf[],
  index: number,
  editing: Editing,
): XmlElement | undefined {
  const last = leaves.slice(0, index).findLast(({ text }) => text !== "");
  const mark = last && insertionOf(last);
  return isOwnMark(mark, "w:ins", editing) ? mark : undefined;
}

function propertiesOfFirstHalf(properties: XmlElement, editing: Editing): XmlElement {
  const copied = mapChildren(properties, (each) => {
    if (each.name === "w:pPrChange")
      return editing.author === null ? renumbered(each, editing) : [];
    if (each.name === "w:numPr") return without(each, "w:ins", "w:numberingChange");
    if (each.name === "w:rPr")
      return without(each, "w:ins", "w:del", "w:moveFrom", "w:moveTo", "w:rPrChange");
    return each.name === "w:sectPr" ? [] : each;
  });
  return element(copied.name, copied.attributes, copied.children);
}

/** Blocks inserted after the last block of a content control are placed outside the control. */
function insertAfter(
  parent: XmlElement,
  previous: XmlElement,
  added: readonly XmlElement[],
): XmlElement {
  return mapChildren(parent, (each) => {
    const blocks = BLOCK_WRAPPERS.has(each.name) ? blocksOf(each) : undefined;
    if (each === previous || blocks?.at(-1) === previous) return [each, ...added];
    return blocks?.includes(previous)
      ? afterContentChange(each, insertAfter(each, previous, added))
      : each;
  });
}
