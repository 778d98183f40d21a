import {
  beginText,
  clip,
  endPath,
  endText,
  PDFDocument,
  type PDFFont,
  type PDFImage,
  type PDFName,
  type PDFPage,
  popGraphicsState,
  pushGraphicsState,
  rectangle,
  rgb,
  setFillingRgbColor,
  setFontAndSize,
  setTextMatrix,
} from "@cantoo/pdf-lib";
import { isAlike, isDark, type Rgb } from "../model/colors.ts";
import type { Cut } from "../model/drawings.ts";
import { imageInfoOf } from "../model/image-info.ts";
import { propertyValue } from "../model/properties.ts";
import { type PageSetup, pageSetupOf } from "../model/sections.ts";
import type { XmlElement } from "../xml/tree.ts";
import type { CellLook, Frame, Stroke, TextLook } from "./looks.ts";
import {
  columnsOf,
  flattened,
  type OutlineBlock,
  type OutlineCell,
  type OutlineParagraph,
  type OutlineTable,
} from "./outline.ts";
import {
  DamagedFontError,
  type FontFinder,
  type FontSet,
  type FontStyle,
  loadFonts,
} from "./pdf-fonts.ts";
import {
  type FontsOf,
  type Line,
  LONGEST_TEXT,
  linesOfParagraph,
  type Piece,
} from "./pdf-lines.ts";
import { glyphCharacters, printableSpans } from "./pdf-text.ts";

// All lengths are in points.

const SMALLEST_TEXT_AREA = 72;
const NO_CUT: Cut = { top: 0, right: 0, bottom: 0, left: 0 };
const BLACK: Rgb = [0, 0, 0];
const WHITE: Rgb = [255, 255, 255];
const RISES = { superscript: 0.35, subscript: -0.15 };

/** How long the writer works before it lets the page answer its person, in milliseconds. */
const TURN = 25;

/** A page's size, and the edges of its text area from the top left. */
interface PageArea {
  size: [width: number, height: number];
  left: number;
  top: number;
  width: number;
  bottom: number;
}

type Point = [x: number, y: number];

/** A cell that is being drawn. */
interface Column {
  lines: Line[];
  look: CellLook | undefined;
  left: number;
  width: number;
}

/**
 * Writes the text of an outline with looks on pages. `section` is the document's last one, and `findFont`
 * gives the fonts for characters beyond the Western European ones.
 */
export async function writePdf(
  outline: readonly OutlineBlock[],
  section: XmlElement | undefined,
  findFont: FontFinder,
): Promise<Uint8Array> {
  const damaged = new Set<number>();
  for (;;) {
    try {
      return await writeWithout(damaged, outline, section, findFont);
    } catch (error) {
      if (!(error instanceof DamagedFontError)) throw error;
      damaged.add(error.font);
    }
  }
}

async function writeWithout(
  damaged: ReadonlySet<number>,
  outline: readonly OutlineBlock[],
  section: XmlElement | undefined,
  findFont: FontFinder,
): Promise<Uint8Array> {
  const pdf = await PDFDocument.create({ updateMetadata: false });
  const takeTurns = turns();
  const fonts = await fontsFor(pdf, outline, findFont, damaged, takeTurns);
  const pictures = await picturesFor(pdf, outline, takeTurns);
  const pages = new PageWriter(pdf, (look) => fonts.get(styleKey(look))!, pictures);
  for (const { blocks, setup, startsPage } of sectionsIn(outline, section)) {
    pages.startSection(areaOf(setup), startsPage);
    for (const [index, block] of blocks.entries()) {
      if (block.kind === "table") await pages.addTable(block, takeTurns);
      else pages.addParagraph(block, blocks[index + 1]);
      await takeTurns();
    }
  }
  for (const font of [...fonts.values()].flat()) await font.finish();
  return pdf.save();
}

/**
 * Returns a function to call between steps of long work. It lets the page handle input when that is due.
 * Timers would wait longer in a hidden page.
 */
function turns(): () => Promise<void> | undefined {
  let end = performance.now() + TURN;
  return () => {
    if (performance.now() < end) return undefined;
    return new Promise((resolve) => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = () => {
        port1.close();
        end = performance.now() + TURN;
        resolve();
      };
      port2.postMessage(null);
    });
  };
}

async function fontsFor(
  pdf: PDFDocument,
  outline: readonly OutlineBlock[],
  findFont: FontFinder,
  damaged: ReadonlySet<number>,
  takeTurns: () => Promise<void> | undefined,
): Promise<ReadonlyMap<string, FontSet>> {
  const characters = new Map<string, { style: FontStyle; used: Set<string> }>();
  for (const paragraph of flattened(outline)) {
    if (!paragraph.look) continue;
    await takeTurns();
    for (const { text, look } of [
      { text: "", look: paragraph.look.mark },
      ...printableSpans(paragraph),
    ]) {
      const key = styleKey(look);
      if (!characters.has(key)) characters.set(key, { style: look, used: new Set() });
      const { used } = characters.get(key)!;
      for (const character of glyphCharacters(text)) used.add(character);
    }
  }
  const sets = new Map<string, FontSet>();
  for (const [key, { style, used }] of characters)
    sets.set(key, await loadFonts(pdf, style, [...used].join(""), findFont, damaged));
  return sets;
}

/** The pictures by their bytes, without those that a PDF can't hold. */
async function picturesFor(
  pdf: PDFDocument,
  outline: readonly OutlineBlock[],
  takeTurns: () => Promise<void> | undefined,
): Promise<ReadonlyMap<Uint8Array, PDFImage>> {
  const pictures = new Map<Uint8Array, PDFImage>();
  for (const { bytes } of flattened(outline).flatMap(({ spans }) =>
    spans.flatMap(({ picture }) => picture ?? []),
  )) {
    const format = imageInfoOf(bytes)?.extension;
    if (pictures.has(bytes) || (format !== "png" && format !== "jpeg")) continue;
    await takeTurns();
    const embedded = format === "png" ? pdf.embedPng(bytes) : pdf.embedJpg(bytes);
    const picture = await embedded.catch(() => undefined);
    if (picture) pictures.set(bytes, picture);
  }
  return pictures;
}

function styleKey({ font, bold, italic }: FontStyle): string {
  return `${font} ${bold} ${italic}`;
}

interface Section {
  blocks: OutlineBlock[];
  setup: PageSetup;
  startsPage: boolean;
}

function sectionsIn(outline: readonly OutlineBlock[], last: XmlElement | undefined): Section[] {
  const sections: Section[] = [];
  let blocks: OutlineBlock[] = [];
  const end = (section: XmlElement | undefined) => {
    const startsPage = propertyValue(section, "w:type") !== "continuous";
    sections.push({ blocks, setup: pageSetupOf(section), startsPage });
    blocks = [];
  };
  for (const block of outline) {
    blocks.push(block);
    if (block.kind === "paragraph" && block.section) end(block.section);
  }
  end(last);
  return sections;
}

/** The area for text. Margins that leave hardly any are ignored. */
function areaOf({ width, height, left, right, top, bottom }: PageSetup): PageArea {
  const size: [number, number] = [width / 20, height / 20];
  const fits = (length: number, margins: number) => (length - margins) / 20 >= SMALLEST_TEXT_AREA;
  const [sides, ends] = [fits(width, left + right), fits(height, top + bottom)];
  return {
    size,
    left: sides ? left / 20 : 0,
    width: sides ? (width - left - right) / 20 : size[0],
    top: ends ? top / 20 : 0,
    bottom: ends ? (height - bottom) / 20 : size[1],
  };
}

/** Draws blocks one below the other, on as many pages as they need. */
class PageWriter {
  readonly #pdf: PDFDocument;
  readonly #fontsOf: FontsOf;
  readonly #pictures: ReadonlyMap<Uint8Array, PDFImage>;
  readonly #fontKeys = new Map<PDFFont, PDFName>();
  #area!: PageArea;
  #page!: PDFPage;
  /** From the top of the page. */
  #y = 0;

  constructor(pdf: PDFDocument, fontsOf: FontsOf, pictures: ReadonlyMap<Uint8Array, PDFImage>) {
    this.#pdf = pdf;
    this.#fontsOf = fontsOf;
    this.#pictures = pictures;
  }

  startSection(area: PageArea, startsPage: boolean): void {
    const isSameSize =
      this.#page && area.size.every((each, side) => each === this.#area.size[side]);
    this.#area = area;
    if (startsPage || !isSameSize) this.#startPage();
  }

  addParagraph(paragraph: OutlineParagraph, next: OutlineBlock | undefined): void {
    const { look } = paragraph;
    if (!look) return;
    const { left, width } = this.#area;
    if (look.startsPage && !this.#isAtTop()) this.#startPage();
    const lines = linesOfParagraph(paragraph, width, this.#fontsOf);
    if (!this.#isAtTop()) this.#y += look.before;
    const height = lines.reduce((sum, line) => sum + line.height, 0);
    const needed =
      height +
      look.after +
      (next?.kind === "paragraph" && next.look ? 2 * next.look.mark.size : 24);
    if (look.keepsWithNext && next && !this.#fits(needed) && !this.#isAtTop()) this.#startPage();
    for (const line of lines) {
      if (!this.#fits(line.height) && !this.#isAtTop()) this.#startPage();
      this.#drawLine(line, left, this.#y);
      this.#y += line.height;
      if (line.endsPage) this.#startPage();
    }
    this.#y += look.after;
  }

  /** Calls `takeTurns` after each row. */
  async addTable(
    { rows, repeated = 0, widths, isMirrored }: OutlineTable,
    takeTurns: () => Promise<void> | undefined,
  ): Promise<void> {
    const edges = columnEdges(widths ?? Array(columnsOf(rows)).fill(1), !widths, this.#area.width);
    const total = edges.at(-1)!;
    /** By column, the text of merged cells that goes on in the next row. */
    let carried = new Map<number, Line[]>();
    const headings: Column[][] = [];
    for (const [index, cells] of rows.entries()) {
      let at = 0;
      const above = carried;
      carried = new Map();
      const columns = cells.map((cell): Column => {
        const [start, end] = [edges[at]!, edges[at + cell.columns] ?? total];
        const width = end - start;
        const left = this.#area.left + (isMirrored ? total - end : start);
        const lines = above.get(at) ?? this.#linesIn(cell, width);
        if (cell.look?.goesOn) carried.set(at, lines);
        at += cell.columns;
        return { lines, look: cell.look, left, width };
      });
      if (index < repeated) headings.push(columns.map(withOwnLines));
      this.#drawRow(columns, index < repeated ? [] : headings);
      await takeTurns();
    }
  }

  #linesIn({ blocks, look }: OutlineCell, width: number): Line[] {
    const inner = width - (look ? look.margins.left + look.margins.right : 0);
    return flattened(blocks).flatMap((paragraph) => {
      const own = paragraph.look;
      if (!own) return [];
      const lines = linesOfParagraph(paragraph, Math.max(8, inner), this.#fontsOf);
      lines[0]!.height += own.before;
      lines[0]!.ascent += own.before;
      lines.at(-1)!.height += own.after;
      return lines;
    });
  }

  /** Draws cells side by side, going on to new pages as needed, which begin with the heading rows. */
  #drawRow(columns: readonly Column[], headings: readonly (readonly Column[])[] = []): void {
    // Merged cells leave what doesn't fit to the next row.
    const ending = columns.filter(({ look }) => !look?.goesOn);
    const deciding = ending.length > 0 ? ending : columns;
    const height = Math.max(0, ...deciding.map(heightOf));
    const { top, bottom } = this.#area;
    const firstLines = Math.max(0, ...deciding.map(({ lines }) => lines[0]?.height ?? 0));
    const isShort = height < (bottom - top) / 2;
    let isFirstOnPage = this.#isAtTop();
    const startPage = () => {
      this.#startPage();
      const needed = headings.reduce((sum, row) => sum + Math.max(0, ...row.map(heightOf)), 0);
      if (needed < (bottom - top) / 2)
        for (const row of headings) this.#drawRow(row.map(withOwnLines));
      isFirstOnPage = true;
    };
    if (!isFirstOnPage && !this.#fits(isShort ? height : 2 * firstLines)) startPage();
    for (;;) {
      const start = this.#y;
      const parts = deciding.map((column) => linesWithin(column, start, bottom, isFirstOnPage));
      const end = Math.max(start, ...parts.map((part) => part.end));
      for (const { look, left, width } of columns)
        if (look?.fill) this.#fill(look.fill, left, start, width, end - start);
      for (const { look, left, width } of columns)
        if (look) this.#drawFrame({ ...look, fill: undefined }, left, width, start, end);
      for (const column of columns) {
        const part = parts[deciding.indexOf(column)] ?? linesWithin(column, start, end, false);
        let y = start + (column.look?.margins.top ?? 0);
        for (const line of column.lines.splice(0, part.count)) {
          const x = column.left + (column.look?.margins.left ?? 0);
          this.#drawLine(line, x, y, column.look?.fill);
          y += line.height;
        }
      }
      this.#y = end;
      if (deciding.every(({ lines }) => lines.length === 0)) return;
      startPage();
    }
  }

  #drawFrame(frame: Frame, left: number, width: number, top: number, bottom: number): void {
    const right = left + width;
    if (frame.fill) this.#fill(frame.fill, left, top, width, bottom - top);
    const draw = (stroke: Stroke | undefined, from: Point, to: Point) => {
      if (stroke) this.#drawStroke(from, to, stroke);
    };
    draw(frame.top, [left, top], [right, top]);
    draw(frame.bottom, [left, bottom], [right, bottom]);
    draw(frame.left, [left, top], [left, bottom]);
    draw(frame.right, [right, top], [right, bottom]);
  }

  #drawStroke([x1, y1]: Point, [x2, y2]: Point, { width, color = BLACK }: Stroke): void {
    const height = this.#area.size[1];
    this.#page.drawLine({
      start: { x: x1, y: height - y1 },
      end: { x: x2, y: height - y2 },
      thickness: width,
      color: rgb(...shares(color)),
    });
  }

  #fill(color: Rgb, x: number, y: number, width: number, height: number): void {
    const bottom = this.#area.size[1] - y - height;
    this.#page.drawRectangle({ x, y: bottom, width, height, color: rgb(...shares(color)) });
  }

  /** `cellFill` is the colour of the cell that the line is in. */
  #drawLine({ pieces, height, ascent, frame }: Line, left: number, top: number, cellFill?: Rgb) {
    const ground = frame.fill ?? cellFill ?? WHITE;
    this.#drawFrame(frame, left + frame.x, frame.width, top, top + height);
    const baseline = top + ascent;
    for (const { x, width, look } of pieces)
      if (look.fill) this.#fill(look.fill, left + x, top, width, height);
    for (const piece of joined(pieces)) this.#drawText(piece, left + piece.x, baseline, ground);
    for (const { picture, x } of pieces)
      if (picture) this.#drawPicture(picture, left + x, this.#area.size[1] - baseline);
    for (const { x, width, look } of pieces) {
      for (const drop of [look.underline && 0.12, look.strikeout && -0.28]) {
        if (drop === false) continue;
        const y = baseline + drop * look.size;
        const stroke = { width: look.size / 20, color: inkOf(look, ground) };
        this.#drawStroke([left + x, y], [left + x + width, y], stroke);
      }
    }
  }

  /** Draws a picture whose lower left corner is at this place of the page. */
  #drawPicture(picture: NonNullable<Piece["picture"]>, x: number, y: number): void {
    const { bytes, width, height, cut = NO_CUT } = picture;
    const image = this.#pictures.get(bytes);
    if (!image) return;
    const whole = {
      width: width / (1 - cut.left - cut.right),
      height: height / (1 - cut.top - cut.bottom),
    };
    this.#page.pushOperators(
      pushGraphicsState(),
      rectangle(x, y, width, height),
      clip(),
      endPath(),
    );
    const place = { x: x - cut.left * whole.width, y: y - cut.bottom * whole.height };
    this.#page.drawImage(image, { ...whole, ...place });
    this.#page.pushOperators(popGraphicsState());
  }

  #drawText({ text, font, size, look }: Piece, x: number, baseline: number, ground: Rgb): void {
    if (text.trim() === "") return;
    const rise = look.script ? RISES[look.script] * look.size : 0;
    this.#page.pushOperators(
      beginText(),
      setFillingRgbColor(...shares(inkOf(look, ground))),
      setFontAndSize(this.#keyOf(font.pdfFont), size),
      setTextMatrix(1, 0, 0, 1, x, this.#area.size[1] - baseline + rise),
      ...font.show(text, size),
      endText(),
    );
  }

  /** The name under which the current page knows a font. */
  #keyOf(font: PDFFont): PDFName {
    const key = this.#fontKeys.get(font) ?? this.#page.node.newFontDictionary(font.name, font.ref);
    this.#fontKeys.set(font, key);
    return key;
  }

  #startPage(): void {
    this.#page = this.#pdf.addPage(this.#area.size);
    this.#fontKeys.clear();
    this.#y = this.#area.top;
  }

  #isAtTop(): boolean {
    return this.#y <= this.#area.top;
  }

  #fits(height: number): boolean {
    return this.#y + height <= this.#area.bottom;
  }
}

/** Drawing a column takes its lines out of it. */
function withOwnLines(column: Column): Column {
  return { ...column, lines: [...column.lines] };
}

function heightOf({ lines, look }: Column): number {
  const margins = (look?.margins.top ?? 0) + (look?.margins.bottom ?? 0);
  return lines.reduce((sum, { height }) => sum + height, margins);
}

/** How many lines of a cell fit above `bottom`, and where the cell ends then. */
function linesWithin({ lines, look }: Column, top: number, bottom: number, takesOne: boolean) {
  let end = top + (look?.margins.top ?? 0) + (look?.margins.bottom ?? 0);
  let count = 0;
  while (lines[count] && (end + lines[count]!.height <= bottom || (takesOne && count === 0)))
    end += lines[count++]!.height;
  return { count, end };
}

/** The edges of a table's columns. Equal ones fill the width, and others are made narrower if they exceed it. */
function columnEdges(widths: readonly number[], isEqual: boolean, available: number): number[] {
  const total = widths.reduce((sum, width) => sum + width, 0);
  const scale = isEqual || total > available ? available / total : 1;
  const edges = [0];
  for (const width of widths) edges.push(edges.at(-1)! + width * scale);
  return edges;
}

/** The colour in which text is drawn. `ground` is that of its paragraph or cell. */
function inkOf({ color, adapts, fill }: TextLook, ground: Rgb): Rgb {
  const behind = fill ?? ground;
  const isReadable = color && !(adapts && isAlike(color, behind));
  return isReadable ? color : isDark(behind) ? WHITE : BLACK;
}

/** Joins neighbouring pieces that are drawn alike, so that a reader finds whole phrases. */
function joined(pieces: readonly Piece[]): Piece[] {
  const result: Piece[] = [];
  let end = 0;
  for (const piece of pieces) {
    const last = result.at(-1);
    const isNext =
      last &&
      last.font === piece.font &&
      last.look === piece.look &&
      last.level + piece.level === 0 &&
      last.text.length + piece.text.length <= LONGEST_TEXT &&
      Math.abs(end - piece.x) < 0.01;
    if (isNext) last.text += piece.text;
    else result.push({ ...piece });
    end = piece.x + piece.font.widthOf(piece.text) * piece.size;
  }
  return result;
}

function shares([red, green, blue]: Rgb): [number, number, number] {
  return [red / 255, green / 255, blue / 255];
}
