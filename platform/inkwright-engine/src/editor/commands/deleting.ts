import { containerOf, deleteBlocks, deleteMarks, isMarkDeleted } from "../../edits/blocks.ts";
import { withKeptComments } from "../../edits/comments.ts";
import { deleteContent, deleteRange } from "../../edits/deletions.ts";
import { type Editing, restoredProperties } from "../../edits/editing.ts";
import { formatParagraph, hasOwnMark } from "../../edits/formatting.ts";
import { isStoryContainer } from "../../edits/joins.ts";
import { withoutOrphanedNotes } from "../../edits/notes.ts";
import { replaceElements, updateElement } from "../../edits/rewrite.ts";
import type { Anchor } from "../../model/anchors.ts";
import { blocksOf, paragraphsOf, sectionOf } from "../../model/blocks.ts";
import { fieldPartsAcross } from "../../model/fields.ts";
import { listReaderOf } from "../../model/numbering.ts";
import {
  deletionOf,
  OBJECT_CHARACTER,
  type Piece,
  piecesOf,
  plainTextOf,
} from "../../model/pieces.ts";
import { locate, mustLocate, paragraphKeysOf } from "../../model/stories.ts";
import type { PackageState } from "../../package/package.ts";
import {
  child,
  element,
  elementsOf,
  isSameXml,
  withAppended,
  without,
  type XmlElement,
} from "../../xml/tree.ts";
import { leaveList } from "./formatting.ts";
import { mapSelection } from "./places.ts";
import {
  type Command,
  caretAt,
  isCaret,
  isHidden,
  type Snapshot,
  selectedStretches,
  storyAround,
  withWholeChoices,
} from "./selection.ts";

/** Towards the start of the document, or its end. */
export type Direction = "backward" | "forward";

const GRAPHEMES = new Intl.Segmenter();

/** Finds words in every script. */
export const WORDS = new Intl.Segmenter(undefined, { granularity: "word" });

/** Deletes the selection to put it elsewhere. Other than deleting, it also takes away a table at its end. */
export const cutSelection: Command = (snapshot, editing) =>
  deleteSelection(snapshot, editing, "forward", true);

/**
 * What deleting or cutting the selection takes of each paragraph. Choices in forms go whole, and so does a table of
 * contents whose text is selected: its field ends in the empty paragraph below.
 */
export function takenStretches(snapshot: Snapshot): readonly Anchor[] {
  const stretches = withoutNextRow(snapshot.state, selectedStretches(snapshot)).map((each) =>
    withWholeChoices(each),
  );
  const last = stretches.at(-1);
  if (!last || isCaret(snapshot.selection)) return stretches;
  const story = storyAround(snapshot.state, last.paragraph.key);
  const below = story[story.indexOf(last.paragraph) + 1];
  if (!below || plainTextOf(below) !== "" || last.end < plainTextOf(last.paragraph).length)
    return stretches;
  const end = { paragraph: below, begin: 0, end: 0 };
  const { across } = fieldPartsAcross(wholeParagraphsOf([...stretches, end]));
  return piecesOf(below).some(({ element }) => across.has(element))
    ? [...stretches, end]
    : stretches;
}

/** With Shift and an arrow key, the rows of a table are selected up to the start of the next one. */
function withoutNextRow(state: PackageState, stretches: readonly Anchor[]): readonly Anchor[] {
  const [first, last] = [stretches[0], stretches.at(-1)];
  if (!first || !last || last.end > 0) return stretches;
  const [from, to] = [first, last].map(
    ({ paragraph }) => mustLocate(state, paragraph.key).ancestors,
  );
  const row = to!.findLast(({ name }) => name === "w:tr");
  const table = to!.findLast(({ name }) => name === "w:tbl");
  const isNext = row && !from!.includes(row) && from!.includes(table!);
  return isNext && paragraphsOf(row)[0] === last.paragraph ? stretches.slice(0, -1) : stretches;
}

/** Deletes the selection. Where the text stays as a tracked deletion, the caret lands on that side of it. */
export function deleteSelection(
  snapshot: Snapshot,
  editing: Editing,
  side: Direction = "forward",
  takesLastTable = false,
): Snapshot {
  const stretches = takenStretches(snapshot);
  const [first, last] = [stretches[0], stretches.at(-1)];
  if (!first || !last || isCaret(snapshot.selection)) return snapshot;
  // A table of contents, for example, is one field in many paragraphs.
  const { across } = fieldPartsAcross(wholeParagraphsOf(stretches));
  const emptied = stretches.map((stretch): [number, XmlElement] => {
    const { paragraph, begin } = stretch;
    const losesMark = stretch !== last && (stretch !== first || begin === 0);
    return [
      paragraph.key,
      losesMark
        ? deleteContent(paragraph, editing, across)
        : deleteRange(paragraph, stretch, editing, false, across).paragraph,
    ];
  });
  let state = replaceElements(snapshot.state, new Map(emptied));
  const passed =
    first === last ? undefined : passedBlocks(snapshot.state, first, last, takesLastTable);
  if (passed)
    state = withKeptComments(snapshot.state, deleteBetween(state, first, last, passed, editing));
  if (stretches.some(({ paragraph }) => plainTextOf(paragraph).includes(OBJECT_CHARACTER)))
    state = withoutOrphanedNotes(snapshot.state, state);

  const inTables = new Set(passed?.tables.flatMap((table) => paragraphsOf(table)));
  const outside = stretches.filter(({ paragraph }) => !inTables.has(paragraph));
  const reached =
    stretches.find(({ paragraph }) => paragraph === passed?.sectionEnd) ?? outside.at(-1) ?? last;
  const left = paragraphKeysOf(state);
  const start = outside.find(({ paragraph }) => left.has(paragraph.key));
  if (!start) return { state, selection: mapSelection(snapshot.state, state, snapshot.selection) };
  const end =
    side === "forward" && editing.author !== null
      ? locate(state, reached.paragraph.key)?.element
      : undefined;
  if (!end) return { state, selection: caretAt(start.paragraph.key, start.begin) };
  const following = plainTextOf(reached.paragraph).length - reached.end;
  return { state, selection: caretAt(end.key, plainTextOf(end).length - following) };
}

/** Deletes the selection, or else the character, word or paragraph mark beside the caret. */
export function deleteBeside(direction: Direction, unit: "character" | "word"): Command {
  return (snapshot, editing) => {
    if (!isCaret(snapshot.selection)) return deleteSelection(snapshot, editing, direction);
    const [caret] = selectedStretches(snapshot);
    if (!caret) return undefined;
    const { paragraph } = caret;
    const text = plainTextOf(paragraph);
    const pieces = piecesOf(paragraph).filter((piece) => piece.text !== "");
    const hidden = new Set(
      editing.seesHiddenText
        ? []
        : pieces.filter((piece) => isHidden(snapshot.state, paragraph, piece)),
    );
    const passed = pieces.filter((piece) => deletionOf(piece) || hidden.has(piece));
    const from = pastPieces(passed, caret.begin, direction);
    if (from === (direction === "backward" ? 0 : text.length))
      return deleteMarkBeside(snapshot, caret, direction, editing);
    const to = step(text, from, direction, unit);
    const offset =
      direction === "backward"
        ? Math.max(to, [...hidden].findLast(({ end }) => end <= from)?.end ?? 0)
        : Math.min(to, [...hidden].find(({ begin }) => begin >= from)?.begin ?? text.length);
    const selection = {
      anchor: { key: paragraph.key, offset: from },
      head: { key: paragraph.key, offset },
    };
    return deleteSelection({ ...snapshot, selection }, editing, direction);
  };
}

/** Where a caret gets to past those of these pieces that are beside it. */
function pastPieces(pieces: readonly Piece[], offset: number, direction: Direction): number {
  return direction === "backward"
    ? pieces.reduceRight((at, { begin, end }) => (begin < at && at <= end ? begin : at), offset)
    : pieces.reduce((at, { begin, end }) => (begin <= at && at < end ? end : at), offset);
}

/** The letters are the second group. Looks back from the end, not from each character of a long text. */
const WORD_AT_END = /$(?<=((?:([\p{L}\p{M}\p{N}]+)|[^ ])? *))/u;
const WORD_AT_START = /^((?:([\p{L}\p{M}\p{N}]+)|[^ ])? *)/u;

/** The length of the word at an edge of the text, with the spaces behind it. */
function wordLength(text: string, edge: "start" | "end"): number {
  const [, all = "", letters = ""] = (edge === "end" ? WORD_AT_END : WORD_AT_START).exec(text)!;
  if (letters === "") return all.length;
  // Chinese, Japanese and Thai have no spaces between words.
  const words = WORDS.segment(letters);
  const word = words.containing(edge === "end" ? letters.length - 1 : 0)!.segment;
  if (edge === "end") return all.length - letters.length + word.length;
  return word === letters ? all.length : word.length;
}

function step(
  text: string,
  offset: number,
  direction: Direction,
  unit: "character" | "word",
): number {
  if (unit === "word") {
    return direction === "backward"
      ? offset - wordLength(text.slice(0, offset), "end")
      : offset + wordLength(text.slice(offset), "start");
  }
  const { index, segment } = GRAPHEMES.segment(text).containing(
    direction === "backward" ? offset - 1 : offset,
  )!;
  return direction === "backward" ? index : index + segment.length;
}

function deleteMarkBeside(
  snapshot: Snapshot,
  { paragraph, begin }: Anchor,
  direction: Direction,
  editing: Editing,
): Snapshot | undefined {
  const { state } = snapshot;
  if (direction === "backward" && begin === 0 && listReaderOf(state)(paragraph))
    return leaveList(snapshot, editing);
  const container = containerOf(state, paragraph.key);
  const blocks = blocksOf(container);
  const index = blocks.indexOf(paragraph) - (direction === "backward" ? 1 : 0);
  const [first, second] = [blocks[index], blocks[index + 1]];
  const withoutBlock = ({ key }: XmlElement) =>
    updateElement(state, container.key, (old) => deleteBlocks(old, new Set([key]), editing));
  if (first?.name !== "w:p" || second?.name !== "w:p") {
    if (plainTextOf(paragraph) !== "" || !first || !second) return undefined;
    const shorter = withoutBlock(paragraph);
    return { state: shorter, selection: mapSelection(state, shorter, snapshot.selection) };
  }
  const between = (above: XmlElement, below: XmlElement) => ({
    anchor: { key: above.key, offset: plainTextOf(above).length },
    head: { key: below.key, offset: 0 },
  });
  const above = blocks[index - 1];
  const isEmptyEnd = sectionOf(first) && plainTextOf(first) === "";
  if (isEmptyEnd && above?.name === "w:p" && !sectionOf(above) && !isMarkDeleted(above)) {
    // The section ends with the line above from then on: nobody sees more than an empty line go.
    const shorter = deleteSelection({ state, selection: between(above, first) }, editing);
    return { state: shorter.state, selection: caretAt(second.key, 0) };
  }
  const selection = between(first, second);
  // The empty paragraph is deleted, not the mark before it: accepting a deleted mark would give the
  // text above the formatting of the empty paragraph, which it needs if a section ends there.
  if (
    direction === "backward" &&
    editing.author !== null &&
    plainTextOf(second) === "" &&
    !sectionOf(second) &&
    !hasOwnMark(first, editing) &&
    !isMarkDeleted(first)
  ) {
    return { state: withoutBlock(second), selection: caretAt(first.key, selection.anchor.offset) };
  }
  return deleteSelection({ state, selection }, editing, direction);
}

/** The innermost body, cell or note that both ends of a selection are in, and the ways down to them. */
export function commonContainer(state: PackageState, first: Anchor, last: Anchor) {
  const [from, to] = [first, last].map(({ paragraph }) => {
    const { ancestors, element } = mustLocate(state, paragraph.key);
    return [...ancestors, element];
  }) as [XmlElement[], XmlElement[]];
  const container = from.findLast((each) => isStoryContainer(each) && to.includes(each))!;
  return { container, from, to };
}

function wholeParagraphsOf(stretches: readonly Anchor[]): XmlElement[] {
  return stretches.filter(isWholeParagraph).map(({ paragraph }) => paragraph);
}

/** Whether a stretch is all of its paragraph. */
export function isWholeParagraph({ paragraph, begin, end }: Anchor): boolean {
  return begin === 0 && end === plainTextOf(paragraph).length;
}

/** What a selection of several paragraphs takes away of the container around it. */
function passedBlocks(state: PackageState, first: Anchor, last: Anchor, takesLastTable: boolean) {
  const { container, blocks, start, end } = reachedBlocks(state, first, last);
  const passed = blocks.slice(start, end);
  const paragraphs = passed.filter(({ name }) => name === "w:p");
  const tables = passed.filter(
    (each, index) => each.name === "w:tbl" && (index > 0 || startsWith(each, first)),
  );
  const sectionEnd = keptSectionEnd(state, first, last);
  const table = blocks[end]!;
  const goesToo =
    takesLastTable &&
    table.name === "w:tbl" &&
    endsWith(table, last) &&
    (start < end || startsWith(table, first));
  // The caret needs a paragraph before the table.
  const marks = goesToo ? paragraphs.slice(0, -1) : paragraphs;
  return {
    container,
    tables: goesToo ? [...tables, table] : tables,
    marks: marks.filter((each) => each !== sectionEnd),
    sectionEnd,
  };
}

/**
 * The paragraph that ends the section in which a selection begins, if text of that section stays above. Without its
 * end, that text would get the columns and pages of the next section. Only who deletes nothing else wants that.
 */
export function keptSectionEnd(
  state: PackageState,
  first: Anchor,
  last: Anchor,
): XmlElement | undefined {
  const { blocks, start, end } = reachedBlocks(state, first, last);
  const passed = blocks.slice(start, end);
  const isAlone =
    passed.length === 1 && first.begin === plainTextOf(first.paragraph).length && last.end === 0;
  const [block, above] = [passed[0], blocks[start - 1]];
  if (!block || isAlone) return undefined;
  const startsBlock = block.name === "w:tbl" ? startsWith(block, first) : first.begin === 0;
  const startsSection = startsBlock && (!above || sectionOf(above));
  return startsSection ? undefined : passed.find(sectionOf);
}

/** The blocks of the container around a selection, and which of them it reaches first and last. */
function reachedBlocks(state: PackageState, first: Anchor, last: Anchor) {
  const { container, from, to } = commonContainer(state, first, last);
  const blocks = blocksOf(container);
  const start = blocks.findIndex((block) => from.includes(block));
  const end = blocks.findIndex((block) => to.includes(block));
  return { container, blocks, start, end };
}

function startsWith(table: XmlElement, { paragraph, begin }: Anchor): boolean {
  return begin === 0 && paragraphsOf(table)[0]?.key === paragraph.key;
}

function endsWith(table: XmlElement, last: Anchor): boolean {
  const isReached = last.end > 0 || !startsWith(table, last);
  const isAtEnd = last.end === plainTextOf(last.paragraph).length;
  return isReached && isAtEnd && paragraphsOf(table).at(-1)?.key === last.paragraph.key;
}

/** Deletes the paragraph marks and whole tables that a selection passes. Other cells are only emptied. */
function deleteBetween(
  state: PackageState,
  first: Anchor,
  last: Anchor,
  { container, tables, marks, sectionEnd }: ReturnType<typeof passedBlocks>,
  editing: Editing,
): PackageState {
  const keysOf = (blocks: readonly XmlElement[]) => new Set(blocks.map(({ key }) => key));
  const joined = updateElement(state, container.key, (old) =>
    deleteMarks(deleteBlocks(old, keysOf(tables), editing), keysOf(marks), editing),
  );
  if (first.begin === 0 && !sectionEnd) return joined;
  const ends = [first.paragraph, sectionEnd ?? last.paragraph];
  const [left, other] = ends.filter(({ key }) => locate(joined, key));
  return left && !other
    ? updateElement(joined, left.key, (old) => withPropertiesOf(first.paragraph, old, editing))
    : joined;
}

/** A joined paragraph has the properties of its end, but a person expects those of its start. */
export function withPropertiesOf(
  model: XmlElement,
  paragraph: XmlElement,
  editing: Editing,
): XmlElement {
  const own = (properties: XmlElement | undefined) =>
    without(properties ?? element("w:pPr"), "w:rPr", "w:sectPr", "w:pPrChange");
  const wanted = own(child(model, "w:pPr"));
  return formatParagraph(
    paragraph,
    (properties) => {
      if (isSameXml(own(properties), wanted)) return properties;
      const replaced = restoredProperties(properties, element("w:pPrChange", undefined, [wanted]));
      return withAppended(
        replaced,
        ...elementsOf(properties).filter(({ name }) => name === "w:pPrChange"),
      );
    },
    editing,
  );
}
