import {
  beginText,
  clip,
  concatTransformationMatrix,
  endPath,
  endText,
  PDFDocument,
  type PDFFont,
  type PDFImage,
  type PDFName,
  type PDFOperator,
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
import { type Cut, type Extent, turnedSize } from "../model/drawings.ts";
import type { Instruction } from "../model/field-instructions.ts";
import { type ImageInfo, imageInfoOf } from "../model/image-info.ts";
import { redrawnPicture } from "../model/redrawn-picture.ts";
import type { Frame, Stroke, TextLook } from "./looks.ts";
import {
  flattened,
  type OutlineBlock,
  type OutlineFloat,
  type OutlineParagraph,
  type OutlinePicture,
} from "./outline.ts";
import {
  DamagedFontError,
  type FontFinder,
  type FontSet,
  type FontStyle,
  loadFonts,
} from "./pdf-fonts.ts";
import type { Line, Piece } from "./pdf-line-layout.ts";
import { PdfLinks } from "./pdf-links.ts";
import { sheetsOf } from "./pdf-pages.ts";
import type { Mark, Sheet } from "./pdf-sheets.ts";
import { glyphCharacters, printableSpans } from "./pdf-text.ts";
import type { PrintedDocument } from "./printed-document.ts";

// All lengths are in points.

const NO_CUT: Cut = { top: 0, right: 0, bottom: 0, left: 0 };
const BLACK: Rgb = [0, 0, 0];
const WHITE: Rgb = [255, 255, 255];

/** The height of capital letters, in ems. */
const CAPITAL_HEIGHT = 0.72;
const RISES = { superscript: 0.35, subscript: -0.15 };

/** As fine as printers draw. Phones take photos so much finer that a copy with them is too large for an email. */
const PHOTO_DOTS = 300 / 72;

/** No browser draws a picture of more. What takes so many may be a damaged file that has none. */
const MOST_DOTS = 2 ** 28;

/** How long the writer works before it lets the page answer its person, in milliseconds. */
const TURN = 25;

type Point = [x: number, y: number];

/** Writes a document as it is printed. `findFont` gives the fonts for characters beyond the Western European ones. */
export async function writePdf(
  document: PrintedDocument,
  findFont: FontFinder,
): Promise<Uint8Array> {
  const damaged = new Set<number>();
  for (;;) {
    try {
      return await writeWithout(damaged, document, findFont);
    } catch (error) {
      if (!(error instanceof DamagedFontError)) throw error;
      damaged.add(error.font);
    }
  }
}

async function writeWithout(
  damaged: ReadonlySet<number>,
  document: PrintedDocument,
  findFont: FontFinder,
): Promise<Uint8Array> {
  const pdf = await PDFDocument.create({ updateMetadata: false });
  const takeTurns = turns();
  const paragraphs = paragraphsOf(document);
  const fonts = await fontsFor(pdf, paragraphs, findFont, damaged, takeTurns);
  const pictures = await picturesFor(pdf, paragraphs, takeTurns);
  const fontsOf = (look: TextLook) => fonts.get(styleKey(look))!;
  const links = new PdfLinks(pdf);
  for (const sheet of await sheetsOf(document, { fontsOf, takeTurns })) {
    links.note(new PageWriter(pdf, sheet, pictures).draw(), sheet);
    await takeTurns();
  }
  links.write();
  for (const font of [...fonts.values()].flat()) await font.finish();
  return pdf.save();
}

/** Every paragraph that is printed, also those of notes, headers, footers and what floats in them. */
function paragraphsOf({ sections }: PrintedDocument): OutlineParagraph[] {
  const found = new Set<OutlineParagraph>();
  const add = (blocks: readonly OutlineBlock[]) => {
    for (const paragraph of flattened(blocks)) {
      if (found.has(paragraph)) continue;
      found.add(paragraph);
      for (const { note } of paragraph.spans) if (note) add(note.blocks);
      for (const float of floatsOf(paragraph)) add(float.blocks);
    }
  };
  for (const { blocks, headers, footers } of sections) {
    add(blocks);
    for (const margin of [...Object.values(headers), ...Object.values(footers)]) add(margin);
  }
  return [...found];
}

/** What is anchored in a paragraph, also in groups. */
function floatsOf({ floats = [] }: OutlineParagraph): OutlineFloat[] {
  return floats.flatMap((float) => [float, ...(float.members ?? [])]);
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
  paragraphs: readonly OutlineParagraph[],
  findFont: FontFinder,
  damaged: ReadonlySet<number>,
  takeTurns: () => Promise<void> | undefined,
): Promise<ReadonlyMap<string, FontSet>> {
  const characters = new Map<string, { style: FontStyle; used: Set<string> }>();
  const lettersOf = letterFinder(paragraphs);
  for (const paragraph of paragraphs) {
    if (!paragraph.look) continue;
    await takeTurns();
    for (const { text, look } of [
      { text: "", look: paragraph.look.mark },
      ...printableSpans(withTitles(paragraph, lettersOf)),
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

/** Returns a function that gives the letters of all paragraphs in the style with this id. */
function letterFinder(paragraphs: readonly OutlineParagraph[]): (style: string) => string {
  const known = new Map<string, string>();
  return (style) => {
    if (!known.has(style)) {
      const texts = paragraphs.flatMap((each) => (each.style === style ? each.spans : []));
      known.set(style, [...new Set(texts.flatMap(({ text }) => [...text]))].join(""));
    }
    return known.get(style)!;
  };
}

/** A paragraph with the letters that its references to styles and its comparisons may show. */
function withTitles(
  paragraph: OutlineParagraph,
  lettersOf: (style: string) => string,
): OutlineParagraph {
  const lettersIn = ({ keyword, target, parts = [] }: Instruction): string =>
    keyword === "styleref" && target
      ? lettersOf(target)
      : parts.map((part) => (typeof part === "string" ? part : lettersIn(part))).join("");
  const titles = paragraph.spans.flatMap((span) => {
    const text = span.field && lettersIn(span.field);
    return text ? { ...span, text } : [];
  });
  return titles.length > 0 ? { ...paragraph, spans: [...paragraph.spans, ...titles] } : paragraph;
}

/** The pictures by their bytes. A PDF holds only two formats, so those in others are drawn anew. */
async function picturesFor(
  pdf: PDFDocument,
  paragraphs: readonly OutlineParagraph[],
  takeTurns: () => Promise<void> | undefined,
): Promise<ReadonlyMap<Uint8Array, PDFImage>> {
  const pictures = new Map<Uint8Array, PDFImage>();
  const shown = paragraphs.flatMap((paragraph) =>
    [...paragraph.spans, ...floatsOf(paragraph)].flatMap(({ picture }) => picture ?? []),
  );
  for (const [bytes, places] of Map.groupBy(shown, (picture) => picture.bytes)) {
    const info = imageInfoOf(bytes);
    if (!info) continue;
    await takeTurns();
    const format = info.extension;
    const kept =
      format === "jpeg"
        ? await photoFor(places, bytes, info)
        : format === "png"
          ? info.width * info.height <= MOST_DOTS && bytes
          : await redrawnPicture(bytes, { type: "image/png" });
    if (!kept) continue;
    const embedded = format === "jpeg" ? pdf.embedJpg(kept) : pdf.embedPng(kept);
    const picture = await embedded.catch(() => undefined);
    if (picture) pictures.set(bytes, picture);
  }
  return pictures;
}

/** A photo without the dots that nobody sees where it is largest. */
async function photoFor(
  places: readonly OutlinePicture[],
  bytes: Uint8Array,
  info: ImageInfo,
): Promise<Uint8Array> {
  const shares = places.map(({ width = Number.POSITIVE_INFINITY, height = 0, cut = NO_CUT }) =>
    Math.max(
      width / (1 - cut.left - cut.right) / info.width,
      height / (1 - cut.top - cut.bottom) / info.height,
    ),
  );
  const share = Math.max(...shares) * PHOTO_DOTS;
  // Documents ignore the note that a photo is stored turned, and the browser follows it.
  if (share >= 1 || info.isUpright === false) return bytes;
  const format = { type: "image/jpeg", quality: 0.9 };
  const smaller = await redrawnPicture(bytes, format, Math.ceil(info.width * share));
  return smaller && smaller.length < bytes.length ? smaller : bytes;
}

function styleKey({ font, bold, italic }: FontStyle): string {
  return `${font} ${bold} ${italic}`;
}

/** Draws a page. */
class PageWriter {
  readonly #page: PDFPage;
  readonly #sheet: Sheet;
  readonly #pictures: ReadonlyMap<Uint8Array, PDFImage>;
  /** The names under which the page knows its fonts. */
  readonly #fontKeys = new Map<PDFFont, PDFName>();

  constructor(pdf: PDFDocument, sheet: Sheet, pictures: ReadonlyMap<Uint8Array, PDFImage>) {
    this.#page = pdf.addPage([...sheet.area.size]);
    this.#sheet = sheet;
    this.#pictures = pictures;
  }

  draw(): PDFPage {
    for (const mark of this.#sheet.marks) {
      const { left, top } = mark;
      if (mark.kind === "line") this.#drawLine(mark.line, left, top, mark.ground);
      else if (mark.kind === "frame")
        this.#drawFrame(mark.frame, left, mark.width, top, top + mark.height);
      else if (mark.kind === "art") this.#drawArt(mark);
      else {
        const { width = 0, height = 0, turn = 0 } = mark.picture;
        const room = turnedSize({ width, height }, turn);
        const middle = [left + room.width / 2, this.#height - top - room.height / 2] as const;
        this.#drawPicture({ ...mark.picture, width, height }, middle);
      }
    }
    return this.#page;
  }

  get #height(): number {
    return this.#sheet.area.size[1];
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
    this.#page.drawLine({
      start: { x: x1, y: this.#height - y1 },
      end: { x: x2, y: this.#height - y2 },
      thickness: width,
      color: rgb(...shares(color)),
    });
  }

  #fill(color: Rgb, x: number, y: number, width: number, height: number): void {
    const bottom = this.#height - y - height;
    this.#page.drawRectangle({ x, y: bottom, width, height, color: rgb(...shares(color)) });
  }

  /** `cellFill` is the colour of the cell that the line is in. */
  #drawLine({ pieces, height, ascent, frame }: Line, left: number, top: number, cellFill?: Rgb) {
    const ground = frame.fill ?? cellFill ?? WHITE;
    this.#drawFrame(frame, left + frame.x, frame.width, top, top + height);
    const baseline = top + ascent;
    for (const { x, width, look } of pieces)
      if (look.fill) this.#fill(look.fill, left + x, top, width, height);
    for (const piece of pieces)
      this.#drawText(piece, left + piece.x, this.#height - baseline, ground);
    for (const { picture, x } of pieces) {
      if (!picture) continue;
      const { width, height } = picture.room;
      this.#drawPicture(picture, [left + x + width / 2, this.#height - baseline + height / 2]);
    }
    for (const { x, width, look } of pieces) {
      for (const drop of [look.underline && 0.12, look.strikeout && -0.28]) {
        if (drop === false) continue;
        const y = baseline + drop * look.size;
        const stroke = { width: look.size / 20, space: 0, color: inkOf(look, ground) };
        this.#drawStroke([left + x, y], [left + x + width, y], stroke);
      }
    }
  }

  /** Draws a picture around this place of the page. */
  #drawPicture(picture: OutlinePicture & Extent, middle: Readonly<Point>): void {
    const { bytes, width, height, cut = NO_CUT, turn = 0, opacity } = picture;
    const image = this.#pictures.get(bytes);
    if (!image) return;
    const whole = {
      width: width / (1 - cut.left - cut.right),
      height: height / (1 - cut.top - cut.bottom),
    };
    const [x, y] = [-width / 2, -height / 2];
    this.#page.pushOperators(
      pushGraphicsState(),
      turned(turn, middle),
      rectangle(x, y, width, height),
      clip(),
      endPath(),
    );
    const place = { x: x - cut.left * whole.width, y: y - cut.bottom * whole.height };
    this.#page.drawImage(image, { ...whole, ...place, ...(opacity !== undefined && { opacity }) });
    this.#page.pushOperators(popGraphicsState());
  }

  #drawArt({ line, angle, left, top, width, height }: Extract<Mark, { kind: "art" }>): void {
    const [first, last] = [line.pieces[0], line.pieces.at(-1)];
    if (!first || !last) return;
    const textWidth = last.x + last.width - first.x;
    const textHeight = CAPITAL_HEIGHT * first.size;
    const [x, y] = [width / textWidth, height / textHeight];
    const center = [left + width / 2, this.#height - top - height / 2] as const;
    this.#page.pushOperators(pushGraphicsState(), turned(angle, center, [x, y]));
    for (const piece of line.pieces)
      this.#drawText(piece, piece.x - first.x - textWidth / 2, -textHeight / 2, WHITE);
    this.#page.pushOperators(popGraphicsState());
  }

  /** Draws a text whose baseline begins at this place, from the lower left corner of the page. */
  #drawText({ text, font, size, look }: Piece, x: number, y: number, ground: Rgb): void {
    if (text.trim() === "") return;
    const rise = look.script ? RISES[look.script] * look.size : 0;
    this.#page.pushOperators(
      beginText(),
      setFillingRgbColor(...shares(inkOf(look, ground))),
      setFontAndSize(this.#keyOf(font.pdfFont), size),
      setTextMatrix(1, 0, 0, 1, x, y + rise),
      ...font.show(text, size),
      endText(),
    );
  }

  #keyOf(font: PDFFont): PDFName {
    const key = this.#fontKeys.get(font) ?? this.#page.node.newFontDictionary(font.name, font.ref);
    this.#fontKeys.set(font, key);
    return key;
  }
}

/** What is drawn after this is stretched and turned clockwise, around a place of the page. */
function turned(degrees: number, center: Readonly<Point>, [x, y]: Point = [1, 1]): PDFOperator {
  const turn = (-degrees * Math.PI) / 180;
  const [cos, sin] = [Math.cos(turn), Math.sin(turn)];
  return concatTransformationMatrix(x * cos, x * sin, -y * sin, y * cos, ...center);
}

/** The colour in which text is drawn. `ground` is that of its paragraph or cell. */
function inkOf({ color, adapts, fill }: TextLook, ground: Rgb): Rgb {
  const behind = fill ?? ground;
  const isReadable = color && !(adapts && isAlike(color, behind));
  return isReadable ? color : isDark(behind) ? WHITE : BLACK;
}

function shares([red, green, blue]: Rgb): [number, number, number] {
  return [red / 255, green / 255, blue / 255];
}
