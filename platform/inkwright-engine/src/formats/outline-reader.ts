import { withSymbols } from "@kyr/node-kit/symbol-characters.ts";
import { isGone, isRowGone } from "../edits/blocks.ts";
import {
  cellStylesOf,
  isHeadingRow,
  type PlacedCell,
  type TableLayout,
  tableLayoutOf,
} from "../edits/table-layout.ts";
import { gridOf } from "../edits/tables.ts";
import {
  blocksOf,
  cellsOf,
  columnsOf,
  paragraphsOf,
  rowsOf,
  sectionOf,
  shownParagraphsIn,
} from "../model/blocks.ts";
import { bookmarkedParagraphs } from "../model/bookmarks.ts";
import { outdatedLinesOf, writtenPagesOf } from "../model/contents-lines.ts";
import {
  chosenCopy,
  cutOf,
  type Extent,
  extentOf,
  opacityOf,
  pictureBytes,
  textBoxesOf,
  turnOf,
} from "../model/drawings.ts";
import type { Instruction } from "../model/field-instructions.ts";
import { pageFieldsIn } from "../model/fields.ts";
import { heightOf } from "../model/formatting.ts";
import { keptApart, linearFormula } from "../model/formulas.ts";
import { groupMembersOf } from "../model/groups.ts";
import { isOnIn, type Layers } from "../model/layers.ts";
import { targetReader } from "../model/link-targets.ts";
import { type Look, lookOf, paragraphLayers, runLayers } from "../model/look.ts";
import { createNoteCounter, type NoteCounter } from "../model/note-numbers.ts";
import { labelCounter } from "../model/numbering.ts";
import { bodyOf, mainPartOf, relatedPart } from "../model/parts.ts";
import { isFormula, OBJECT_CHARACTER, type Piece, piecesOf } from "../model/pieces.ts";
import {
  insetOf,
  isInitial,
  type Placement,
  type Position,
  placementOf,
} from "../model/placement.ts";
import { columnsIn, markPropertiesOf, valued } from "../model/properties.ts";
import { type NoteKind, noteOf } from "../model/stories.ts";
import { headingLevelOf, styleIdOf, styleReferredTo } from "../model/styles.ts";
import { type PackageState, partXml } from "../package/package.ts";
import { markupOf } from "../xml/serialize.ts";
import { child, descendant, element, type XmlElement } from "../xml/tree.ts";
import { boxFrameOf, type WordArt, wordArtIn } from "./drawing-looks.ts";
import {
  cellLookOf,
  emphasisIn,
  paragraphLookOf,
  type TextLook,
  tablePlaceOf,
  textLookOf,
} from "./looks.ts";
import {
  addSpan,
  COLUMN_BREAK,
  EMPHASES,
  EMPTY_PARAGRAPH,
  type Emphasis,
  leadsOutside,
  linkTo,
  mapParagraphs,
  type OutlineBlock,
  type OutlineCell,
  type OutlineFloat,
  type OutlineItem,
  type OutlineNote,
  type OutlineParagraph,
  type OutlinePicture,
  type OutlineTable,
  PAGE_BREAK,
  type Span,
  type SpanRole,
} from "./outline.ts";

const BREAKS = new Map<Piece["type"], string>([
  ["page-break", PAGE_BREAK],
  ["column-break", COLUMN_BREAK],
]);

/** Bullets that somebody ticks on paper. */
const BOXES = /[☐❑❏□]/;

const NO_FIELDS: ReadonlyMap<XmlElement, Instruction> = new Map();

/** What a run's formatting says. */
interface TextReading {
  readonly emphasis: Emphasis;
  readonly isHidden: boolean;
  readonly look: TextLook | undefined;
}

/** Reads the formatting of the runs of one paragraph from their `w:rPr`. */
type TextReader = (direct: XmlElement | undefined) => TextReading;

/** The outline of a document's body, with the notes at its end and without hidden text. */
export function outlineOf(state: PackageState): OutlineBlock[] {
  const reader = new OutlineReader(state, false);
  return [
    ...reader.blocksIn(bodyOf(state)),
    ...reader.countedNotes("footnote"),
    ...reader.countedNotes("endnote"),
  ];
}

/** What is read of each paragraph, by its key. The others only count in their lists. */
export type Passage = ReadonlyMap<number, readonly Piece[]>;

/** The outline of a passage of a story, with its pictures and the lines of its tables. */
export function outlineOfPassage(
  state: PackageState,
  part: string,
  story: XmlElement,
  passage: Passage,
): OutlineBlock[] {
  return new OutlineReader(state, false, passage).passageIn(part, story);
}

/**
 * Reads the texts of a document. `withLooks` adds what is needed to draw them on pages, also pictures, and
 * puts footnotes to their references.
 */
export class OutlineReader {
  readonly #look: Look;
  readonly #withLooks: boolean;
  readonly #withPictures: boolean;
  /** What is read; everything if it is missing. */
  #passage: Passage | undefined;
  readonly #nextLabel = labelCounter();
  readonly #listIds = new Map<string, number>();
  /** By content. Text that looks alike has the same look, or its letters would not be joined on a page. */
  readonly #looks = new Map<string, TextLook>();
  /** By formatting, because most runs of a document share a few. */
  readonly #readings = new Map<string, TextReading>();
  readonly #notes: NoteCounter;
  /** The names of the bookmarks that begin in paragraphs, by the paragraphs' keys. */
  readonly #bookmarks = new Map<number, string[]>();
  readonly #state: PackageState;
  /** The part that is read. */
  #part: string;
  /** The number of the note that is read. */
  #noteNumber = "";
  /** Whether the text that is read may stand on a shape, which isn't drawn. */
  #isOnShapes: boolean;
  /** Whether a header or footer is read. */
  #isInMargin = false;
  /** What the blocks that are read stand in. Notes and text boxes are boxes. */
  #container: "page" | "cell" | "box" = "page";

  constructor(state: PackageState, withLooks: boolean, passage?: Passage) {
    const body = bodyOf(state);
    const sections = blocksOf(body).flatMap((block) => sectionOf(block) ?? []);
    this.#look = lookOf(state);
    this.#withLooks = withLooks;
    this.#withPictures = withLooks || passage !== undefined;
    this.#passage = passage;
    this.#state = state;
    this.#part = mainPartOf(state);
    this.#isOnShapes = hasShapesBehind(body);
    this.#notes = createNoteCounter(state, [...sections, child(body, "w:sectPr")]);
    for (const [name, { key }] of bookmarkedParagraphs(state)) {
      const names = this.#bookmarks.get(key);
      if (names) names.push(name);
      else this.#bookmarks.set(key, [name]);
    }
  }

  /** The notes of a kind to which the text refers that was read so far. */
  countedNotes(kind: NoteKind): OutlineBlock[] {
    return this.#notes
      .counted(kind)
      .flatMap(({ note, number }) => this.#noteIn(kind, note, number));
  }

  /** What is read of a story in this part. */
  passageIn(part: string, story: XmlElement): OutlineBlock[] {
    this.#part = part;
    return this.blocksIn(story);
  }

  /** The text of a header or footer. */
  marginIn(part: string): OutlineBlock[] {
    this.#part = part;
    this.#isInMargin = true;
    const margin = partXml(this.#state, part)!;
    this.#isOnShapes = hasShapesBehind(margin);
    const blocks = this.blocksIn(margin);
    this.#isInMargin = false;
    return blocks;
  }

  #noteIn(kind: NoteKind, note: XmlElement, number: string): OutlineBlock[] {
    const [outerPart, outerNumber] = [this.#part, this.#noteNumber];
    this.#part = relatedPart(this.#state, `${kind}s`)!;
    this.#noteNumber = number;
    const [first, ...others] = this.#blocksWithin("box", note);
    [this.#part, this.#noteNumber] = [outerPart, outerNumber];
    if (first?.kind !== "paragraph") return first ? [first, ...others] : [];
    return [{ ...first, bookmarks: [...(first.bookmarks ?? []), markOf(note)] }, ...others];
  }

  /** The blocks of the body, a cell or a text box. `tableStyles` are the styles of the cell. */
  blocksIn(container: XmlElement, tableStyles: Layers = []): OutlineBlock[] {
    const blocks = blocksOf(container);
    const styles = blocks.map((block) => (block.name === "w:p" ? styleIdOf(block) : null));
    /** The text of a large initial, with which the next paragraph begins. */
    let initial: readonly Span[] = [];
    const read = blocks.flatMap((block, index) => {
      if (block.name !== "w:p") return this.#table(block);
      const alike = {
        before: styles[index - 1] === styles[index],
        after: styles[index + 1] === styles[index],
      };
      const own = this.#paragraph(block, tableStyles, alike);
      const [first, ...boxes] = own;
      if (first?.kind !== "paragraph") return own;
      const spans = [...initial, ...first.spans];
      const isBeforeText = blocks[index + 1]?.name === "w:p";
      initial = isBeforeText && isInitial(child(child(block, "w:pPr"), "w:framePr")) ? spans : [];
      return initial.length > 0 ? boxes : [{ ...first, spans }, ...boxes];
    });
    return this.#container === "page" ? withFrames(read) : read;
  }

  #blocksWithin(kind: "cell" | "box", container: XmlElement, tableStyles?: Layers): OutlineBlock[] {
    const [outer, passage] = [this.#container, this.#passage];
    this.#container = outer === "box" ? "box" : kind;
    // A box belongs to its anchor as a whole.
    if (kind === "box") this.#passage = undefined;
    const blocks = this.blocksIn(container, tableStyles);
    this.#container = outer;
    this.#passage = passage;
    return blocks;
  }

  /** A paragraph, and the blocks of the text boxes that are anchored in it. */
  #paragraph(
    paragraph: XmlElement,
    tableStyles: Layers,
    alike: { before: boolean; after: boolean },
  ): OutlineBlock[] {
    const look = this.#look;
    const item = this.#item(paragraph);
    const chosen = this.#passage ? this.#passage.get(paragraph.key) : piecesOf(paragraph);
    if (!chosen || (this.#passage && isGone(paragraph))) return [];
    // Nobody can have the contents list of a copy made anew.
    if (!this.#passage && outdatedLinesOf(this.#state).has(paragraph)) return [];
    const read = this.#textReader(paragraph, tableStyles);
    const fields = this.#withLooks
      ? (writtenPagesOf(this.#state).get(paragraph) ?? pageFieldsIn(paragraph))
      : NO_FIELDS;
    const pieces = chosen.filter(
      ({ text, type, run, element }) =>
        (text !== "" || isNoteMark(type) || fields.has(element)) &&
        !read(child(run, "w:rPr")).isHidden,
    );
    const floating = new Set(pieces.filter((piece) => this.#isFloating(piece)));
    const heading = headingLevelOf(look.styles, paragraph) ?? undefined;
    const isRightToLeft = isOnIn(paragraphLayers(look, paragraph, tableStyles), "w:bidi");
    const block: OutlineParagraph = {
      kind: "paragraph",
      spans: this.#spans(
        pieces.filter((piece) => !floating.has(piece)),
        read,
        heading !== undefined,
        fields,
        targetReader(paragraph, this.#state, this.#part),
      ),
      heading,
      item,
      bookmarks: this.#bookmarks.get(paragraph.key),
      ...(isRightToLeft && { isRightToLeft }),
    };
    if (this.#withLooks) {
      const mark = read(markPropertiesOf(paragraph)).look!;
      block.look = paragraphLookOf(look, paragraph, tableStyles, mark, alike);
      block.section = sectionOf(paragraph);
      block.style = styleIdOf(paragraph);
      block.floats = [...floating].map(({ element }) => this.#float(element));
    }
    if (sectionOf(paragraph)) this.#notes.endSection();
    const boxes = pieces.flatMap((piece) =>
      piece.type === "shape" && !floating.has(piece) ? textBoxesOf(piece.element) : [],
    );
    return [block, ...boxes.flatMap((box) => withColorsAdapting(this.#blocksWithin("box", box)))];
  }

  /** Whether an object has a place of its own on the page. Text of a cell doesn't flow around it. */
  #isFloating({ type, element }: Piece): boolean {
    if (!this.#withLooks || (type !== "image" && type !== "shape")) return false;
    const place = placementOf(element);
    if (!place || this.#container === "box") return false;
    return this.#container === "page" || this.#isInMargin || place.isOverText;
  }

  #float(drawing: XmlElement): OutlineFloat {
    const place = placementOf(drawing)!;
    const art = wordArtIn(drawing);
    if (art)
      return { blocks: this.#blocksWithin("box", bodyWithArt(art)), place, angle: art.angle };
    const at = (offset: number): Position => ({ from: "anchor", offset, align: undefined });
    const members = groupMembersOf(drawing).map(({ element, left, top, width, height }) => {
      const inGroup = { ...place, x: at(left), y: at(top), width, height, inset: insetOf(element) };
      return this.#shapeAt(inGroup, element, { width, height });
    });
    return members.length > 0 ? { blocks: [], place, members } : this.#shapeAt(place, drawing);
  }

  /** A picture or text box with a place of its own. */
  #shapeAt(place: Placement, drawing: XmlElement, size?: Extent): OutlineFloat {
    const boxes = textBoxesOf(drawing).flatMap((box) => this.#blocksWithin("box", box));
    return {
      blocks: withColorsAdapting(boxes),
      picture: this.#pictureIn(drawing, size),
      place,
      frame: boxFrameOf(drawing),
    };
  }

  #spans(
    pieces: readonly Piece[],
    read: TextReader,
    isHeading: boolean,
    fields: ReadonlyMap<XmlElement, Instruction>,
    targetOf: (piece: Piece) => string | undefined,
  ): Span[] {
    const spans: Span[] = [];
    const shownFields = new Map<Instruction, Span>();
    /** Belongs to the mark that follows. */
    let note: OutlineNote | undefined;
    let noteLink: string | undefined;
    // A heading looks as the other format's headings do, so only what differs from that is emphasis.
    const plain = isHeading ? read(undefined).emphasis : {};
    for (const [index, piece] of pieces.entries()) {
      const field = fields.get(piece.element);
      const art = piece.type === "shape" ? wordArtIn(piece.element) : undefined;
      const text = art?.text ?? (this.#textOf(piece, pieces[index - 1]) || (field ? "1" : ""));
      // A result looks as its first piece does.
      const shown = field && shownFields.get(field);
      if (shown) {
        shown.text += text;
        continue;
      }
      // Headers have no room for notes below them, and notes can't have notes: one may refer to itself.
      const isInText = this.#part === mainPartOf(this.#state);
      if (this.#withLooks && isInText && piece.type === "footnote")
        note = this.#noteAt(piece, text) ?? note;
      noteLink = this.#linkToNote(piece) ?? noteLink;
      const link = noteLink ?? linkTo(targetOf(piece));
      const reading = read(art ? lookOfArt(art) : child(piece.run, "w:rPr"));
      const { emphasis, look } = isNoteNumber(piece.type) ? this.#raised(reading) : reading;
      for (const picture of this.#picturesOf(piece)) spans.push({ text, look, picture, link });
      if (text === OBJECT_CHARACTER) continue;
      // So do links to other programs.
      const isUnderlined = plain.underline || leadsOutside(link);
      const own = EMPHASES.filter(
        (key) => emphasis[key] && !(key === "underline" ? isUnderlined : plain[key]),
      );
      const pageBreak = this.#withLooks ? BREAKS.get(piece.type) : undefined;
      addSpan(
        spans,
        pageBreak ?? text,
        {
          ...Object.fromEntries(own.map((key) => [key, true])),
          verticalAlign: emphasis.verticalAlign,
          link,
        },
        look,
        roleOf(note, field && this.#withStyleId(field), piece),
      );
      if (field) shownFields.set(field, spans.at(-1)!);
      if (text !== "") note = noteLink = undefined;
    }
    return spans;
  }

  #withStyleId(field: Instruction): Instruction {
    if (field.keyword !== "styleref") return field;
    return { ...field, target: styleReferredTo(this.#look.styles, field.target ?? "")?.id };
  }

  #linkToNote({ type, element }: Piece): string | undefined {
    if (type !== "footnote" && type !== "endnote") return undefined;
    const note = noteOf(this.#state, type, element.attributes["w:id"]);
    return note && `#${markOf(note)}`;
  }

  #noteAt({ element }: Piece, number: string): OutlineNote | undefined {
    const note = noteOf(this.#state, "footnote", element.attributes["w:id"]);
    return note && { blocks: this.#noteIn("footnote", note, number) };
  }

  #textOf(piece: Piece, before: Piece | undefined): string {
    if (piece.type === "footnote" || piece.type === "endnote") return this.#notes.count(piece);
    if (isNoteMark(piece.type)) return this.#noteNumber;
    if (isFormula(piece)) return keptApart(before?.text, linearFormula(piece.element));
    return withSymbols(piece.text);
  }

  /** The pictures of an object that stands on its line. */
  #picturesOf({ type, element }: Piece): OutlinePicture[] {
    if (!this.#withPictures || (type !== "image" && type !== "shape")) return [];
    const members = groupMembersOf(element);
    if (members.length > 0)
      return members.flatMap((each) => this.#pictureIn(each.element, each) ?? []);
    const picture = type === "image" && this.#pictureIn(element);
    return picture ? [picture] : [];
  }

  #pictureIn(drawing: XmlElement, size?: Extent): OutlinePicture | undefined {
    const object = chosenCopy(drawing);
    const { width, height } = size ?? extentOf(object);
    // Pictures within the text of a box belong to its paragraphs, and only one that fills the box to that.
    const shown = textBoxesOf(object).length > 0 ? descendant(object, "wps:spPr") : object;
    const bytes = shown && pictureBytes(shown, this.#state, this.#part);
    const isShown = bytes && width > 0 && height > 0;
    if (!isShown) return undefined;
    const look = { cut: cutOf(shown), turn: turnOf(shown), opacity: opacityOf(shown) };
    return { bytes, width, height, ...look };
  }

  #textReader(paragraph: XmlElement, tableStyles: Layers): TextReader {
    const adapts = this.#isOnShapes;
    const around = `${adapts} ${styleIdOf(paragraph)} ${tableStyles.map((each) => each.key)}`;
    return (direct) => {
      const key = `${around} ${direct ? markupOf(direct) : ""}`;
      const known = this.#readings.get(key);
      if (known) return known;
      const layers = runLayers(this.#look, paragraph, direct, tableStyles);
      const reading: TextReading = {
        emphasis: { ...emphasisIn(layers), verticalAlign: heightOf(layers, direct) },
        isHidden: isOnIn(layers, "w:vanish"),
        look: this.#withLooks
          ? this.#shared({ ...textLookOf(this.#look, layers), ...(adapts && { adapts }) })
          : undefined,
      };
      this.#readings.set(key, reading);
      return reading;
    };
  }

  /**
   * Numbers of notes are raised also where no style says so, as word processors do. With an amount behind it, such a
   * number would be a part of it.
   */
  #raised(reading: TextReading): TextReading {
    const { emphasis, look } = reading;
    if (emphasis.verticalAlign) return reading;
    return {
      ...reading,
      emphasis: { ...emphasis, verticalAlign: "superscript" },
      look: look && this.#shared({ ...look, script: "superscript" }),
    };
  }

  #shared(look: TextLook): TextLook {
    const key = JSON.stringify(look);
    const known = this.#looks.get(key) ?? look;
    this.#looks.set(key, known);
    return known;
  }

  #item(paragraph: XmlElement): OutlineItem | undefined {
    const item = this.#look.itemOf(paragraph);
    if (!item) return undefined;
    const { numId, kind, level } = item;
    const list = `${numId} ${kind}`;
    const id = this.#listIds.get(list) ?? this.#listIds.size + 1;
    this.#listIds.set(list, id);
    const label = this.#nextLabel(item);
    if (kind === "numbered") return { id, kind, level, label };
    const isBox = this.#withLooks && BOXES.test(withSymbols(label));
    return { id, kind, level, label: isBox ? "☐" : "•" };
  }

  #table(table: XmlElement): OutlineBlock[] {
    const passage = this.#passage;
    if (passage && !paragraphsOf(table).some(({ key }) => passage.has(key))) {
      for (const paragraph of shownParagraphsIn([table])) this.#item(paragraph);
      return [];
    }
    const layout = tableLayoutOf(table, this.#look.styles);
    const grid = gridOf(table);
    /** By column, the cell that reaches down to the current row. */
    const above = new Map<number, PlacedCell>();
    const rows = rowsOf(table);
    const first = rows.findIndex((row, index) => {
      const [cell] = layout.cells[index] ?? [];
      return !isHeadingRow(row, cell ? cellStylesOf(layout, cell) : []);
    });
    const read: OutlineTable = {
      kind: "table",
      rows: rows.map((row, index) => {
        const cells = this.#row(layout, row, index, above);
        return passage && isRowGone(row) ? [] : cells;
      }),
      ...(this.#withLooks && first > 0 && { repeated: first }),
      ...(layout.isMirrored && { isMirrored: true }),
      ...(this.#withLooks &&
        grid.length >= layout.columnCount &&
        grid.some((width) => width > 0) && {
          widths: grid.map((width) => Math.max(0, width) / 20),
        }),
      ...(this.#withLooks && tablePlaceOf(layout, rows)),
    };
    return passage ? chosenPartOf(read) : [read];
  }

  /** The cells of a row. Empty ones stand for the columns that it skips and for merged cells from above. */
  #row(
    layout: TableLayout,
    row: XmlElement,
    index: number,
    above: Map<number, PlacedCell>,
  ): OutlineCell[] {
    const passage = this.#passage;
    const placed = new Map(layout.cells[index]!.map((each) => [each.cell, each]));
    const skipped = columnsIn(child(row, "w:trPr"), "w:gridBefore", 0);
    let column = skipped;
    const cells = cellsOf(row).map((cell): OutlineCell => {
      const columns = columnsOf(cell);
      const own = placed.get(cell);
      if (own) above.set(column, own);
      const shown = above.get(column);
      column += columns;
      const styles = shown ? cellStylesOf(layout, shown) : [];
      const isRead = !passage || paragraphsOf(cell).some(({ key }) => passage.has(key));
      const covered = isRead ? [EMPTY_PARAGRAPH] : [];
      return {
        blocks: own ? withInnerColorsAdapting(this.#blocksWithin("cell", cell, styles)) : covered,
        columns,
        ...(this.#withPictures && shown && { look: cellLookOf(layout, row, shown, styles, index) }),
      };
    });
    const before = { blocks: passage ? [] : [EMPTY_PARAGRAPH], columns: skipped };
    return skipped > 0 ? [before, ...cells] : cells;
  }
}

/** The rows of a table with chosen cells, of which a single one stands for itself. Cells without blocks aren't chosen. */
function chosenPartOf(table: OutlineTable): OutlineBlock[] {
  const isChosen = ({ blocks }: OutlineCell) => blocks.length > 0;
  const rows = table.rows.filter((cells) => cells.some(isChosen));
  const chosen = rows.flat().filter(isChosen);
  if (chosen.length < 2) return chosen.flatMap(({ blocks }) => blocks);
  // Below or above other rows, the cells that were left out keep the columns in line.
  const inLine = (cell: OutlineCell) =>
    isChosen(cell) ? cell : { ...cell, blocks: [EMPTY_PARAGRAPH] };
  return [{ ...table, rows: rows.length > 1 ? rows.map((cells) => cells.map(inLine)) : [chosen] }];
}

/** The name of a note, as if it were a bookmark. Those have no spaces in their names. */
function markOf({ key }: XmlElement): string {
  return `note ${key}`;
}

/** A container with the text of word art. */
function bodyWithArt(art: WordArt): XmlElement {
  const run = element("w:r", undefined, [lookOfArt(art), element("w:t", undefined, [art.text])]);
  return element("w:txbxContent", undefined, [element("w:p", undefined, [run])]);
}

function lookOfArt({ color, size }: WordArt): XmlElement {
  return element("w:rPr", undefined, [valued("w:color", color), valued("w:sz", size)]);
}

function roleOf(
  note: OutlineNote | undefined,
  field: Instruction | undefined,
  { element: { name, attributes } }: Piece,
): SpanRole | undefined {
  const target = name === "w:ptab" ? attributes["w:alignment"] : undefined;
  const tabTo = target === "center" || target === "right" ? target : target && "left";
  if (!note && !field && !tabTo) return undefined;
  return { ...(note && { note }), ...(field && { field }), ...(tabTo && { tabTo }) };
}

/** Puts neighbouring paragraphs of one frame at its place, anchored in the paragraph that follows. */
function withFrames(blocks: OutlineBlock[]): OutlineBlock[] {
  const placeOf = (block: OutlineBlock) =>
    block.kind === "paragraph" && !block.section ? block.look?.place : undefined;
  if (!blocks.some(placeOf)) return blocks;
  const result: OutlineBlock[] = [];
  let floats: OutlineFloat[] = [];
  for (const block of blocks) {
    const place = placeOf(block);
    const last = floats.at(-1);
    // What is anchored in a frame has its own place beside it.
    if (place && block.kind === "paragraph") floats.unshift(...(block.floats ?? []));
    if (place && last && JSON.stringify(last.place) === JSON.stringify(place))
      floats[floats.length - 1] = { ...last, blocks: [...last.blocks, block] };
    else if (place) floats.push({ blocks: [block], place });
    else if (block.kind === "paragraph") {
      result.push({ ...block, floats: [...floats, ...(block.floats ?? [])] });
      floats = [];
    } else result.push(block);
  }
  const [last] = floats.at(-1)?.blocks ?? [];
  if (last?.kind !== "paragraph") return result;
  return [...result, { ...last, spans: [], item: undefined, floats }];
}

/** Whether shapes without text of their own lie behind the text of a body, header or footer. */
function hasShapesBehind(story: XmlElement): boolean {
  return paragraphsOf(story)
    .flatMap(piecesOf)
    .some(
      ({ type, element }) =>
        type === "shape" && placementOf(element)?.isBehindText && !hasText(element),
    );
}

function hasText(drawing: XmlElement): boolean {
  return textBoxesOf(drawing).length > 0 || wordArtIn(drawing) !== undefined;
}

/** Whether a piece is shown as the number of a note, in the text or in the note. */
function isNoteNumber(type: Piece["type"]): boolean {
  return type === "footnote" || type === "endnote" || isNoteMark(type);
}

/** Whether a piece stands for the number of the note that it is in. */
function isNoteMark(type: Piece["type"]): boolean {
  return type === "footnote/ref" || type === "endnote/ref";
}

/** The fills of the cells of nested tables aren't drawn. */
function withInnerColorsAdapting(blocks: OutlineBlock[]): OutlineBlock[] {
  return blocks.flatMap((block) => (block.kind === "table" ? withColorsAdapting([block]) : block));
}

function withColorsAdapting(blocks: readonly OutlineBlock[]): OutlineBlock[] {
  const adapting = (look: TextLook) => (look.fill ? look : { ...look, adapts: true });
  return mapParagraphs(blocks, (block) => {
    const { look } = block;
    if (!look) return block;
    const spans = block.spans.map((span) => ({ ...span, look: adapting(span.look!) }));
    return { ...block, spans, look: { ...look, mark: adapting(look.mark) } };
  });
}
