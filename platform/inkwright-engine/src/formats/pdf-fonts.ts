import {
  moveText,
  type PDFDocument,
  type PDFFont,
  PDFHexString,
  type PDFOperator,
  StandardFonts,
  showText,
} from "@cantoo/pdf-lib";
import { create, type Font } from "fontkit";
import type { FontKind } from "../model/fonts.ts";
import { crc32 } from "../package/crc32.ts";

/** A look that fonts come in. */
export interface FontStyle {
  font: FontKind;
  bold: boolean;
  italic: boolean;
}

/**
 * Returns the file of a font of this machine that has as many of the characters as possible, and
 * looks as asked if there is one. Returns nothing when no font has any of them. `skipped` says how many
 * of the fonts that suit best can't be used.
 */
export type FontFinder = (
  characters: string,
  style: FontStyle,
  skipped: number,
) => Promise<Uint8Array | undefined>;

/** A font of this machine can't be written into a PDF. */
export class DamagedFontError extends Error {
  override name = "DamagedFontError";
  /** The checksum of the font's file. */
  readonly font: number;

  constructor(font: number, options: ErrorOptions) {
    super("a font is damaged", options);
    this.font = font;
  }
}

/** A font of a PDF. Texts are single words, or runs of spaces or signs, of one direction. */
export interface PageFont {
  readonly pdfFont: PDFFont;
  has(character: string): boolean;
  /** The width of a text in ems. */
  widthOf(text: string): number;
  /** The operators that show a text at the current position. */
  show(text: string, size: number): PDFOperator[];
  /** Writes the glyphs that were shown into the PDF. */
  finish(): Promise<void>;
}

/** The fonts of one style, the preferred first. */
export type FontSet = readonly PageFont[];

const STANDARD_FONTS: Record<FontKind, StandardFonts[]> = {
  sans: [
    StandardFonts.Helvetica,
    StandardFonts.HelveticaBold,
    StandardFonts.HelveticaOblique,
    StandardFonts.HelveticaBoldOblique,
  ],
  serif: [
    StandardFonts.TimesRoman,
    StandardFonts.TimesRomanBold,
    StandardFonts.TimesRomanItalic,
    StandardFonts.TimesRomanBoldItalic,
  ],
  monospace: [
    StandardFonts.Courier,
    StandardFonts.CourierBold,
    StandardFonts.CourierOblique,
    StandardFonts.CourierBoldOblique,
  ],
};

/** How many characters a font is asked for at once. One that has these usually has their whole script. */
const CHARACTERS_PER_REQUEST = 400;

const SCRIPTS = [
  /\p{Script=Latin}/u,
  /\p{Script=Greek}/u,
  /\p{Script=Cyrillic}/u,
  /\p{Script=Hebrew}/u,
  /\p{Script=Arabic}/u,
];

/** How far a glyph may be off its place, in ems. */
const TOLERANCE = 0.02;

/**
 * Loads the fonts of one style for a text: a standard font, which every reader of PDFs has, and fonts
 * of this machine for the characters that it lacks. `damaged` has the checksums of those not to use.
 */
export async function loadFonts(
  pdf: PDFDocument,
  style: FontStyle,
  text: string,
  findFont: FontFinder,
  damaged: ReadonlySet<number>,
): Promise<FontSet> {
  const name = STANDARD_FONTS[style.font][Number(style.bold) + 2 * Number(style.italic)]!;
  const fonts: PageFont[] = [standardFont(pdf.embedStandardFont(name))];
  // Private characters mean something else in each font.
  const missing = [...new Set(text)].filter(
    (character) => !fonts[0]!.has(character) && !/\p{Co}/u.test(character),
  );
  // One font for all scripts would look less like the standard font than one for each.
  for (const characters of Map.groupBy(missing, scriptOf).values()) {
    let skipped = 0;
    for (let left = characters; left.length > 0 && skipped <= damaged.size; ) {
      const bytes = await findFont(left.slice(0, CHARACTERS_PER_REQUEST).join(""), style, skipped);
      if (bytes && damaged.size > 0 && damaged.has(crc32(bytes))) {
        skipped++;
        continue;
      }
      const font = bytes && (await machineFont(pdf, bytes, left));
      if (!font) break;
      fonts.push(font);
      left = left.filter((character) => !font.has(character));
      skipped = 0;
    }
  }
  return fonts;
}

/** The script of a character, as far as fonts often lack it. */
function scriptOf(character: string): number {
  return SCRIPTS.findIndex((script) => script.test(character));
}

function standardFont(pdfFont: PDFFont): PageFont {
  const characters = new Set(pdfFont.getCharacterSet());
  // The library counts kerning in whole texts, but doesn't draw it.
  const widthOf = remembered((character) => pdfFont.widthOfTextAtSize(character, 1));
  return {
    pdfFont,
    has: (character) => characters.has(character.codePointAt(0)!),
    widthOf: (text) => [...text].reduce((sum, character) => sum + widthOf(character), 0),
    show: (text) => [showText(pdfFont.encodeText(text))],
    finish: () => pdfFont.embed(),
  };
}

async function machineFont(
  pdf: PDFDocument,
  bytes: Uint8Array,
  characters: readonly string[],
): Promise<PageFont | undefined> {
  const used = <Result>(work: () => Result) => useOf(bytes, work);
  const opened = used(() => create(bytes));
  const faces = "fonts" in opened ? opened.fonts : [opened];
  const has = (face: Font, character: string) =>
    used(() => face.hasGlyphForCodePoint(character.codePointAt(0)!));
  const face = faces.find((each) => characters.some((character) => has(each, character)));
  if (!face) return undefined;
  pdf.registerFontkit({ create: () => face });
  const pdfFont = await used(() => pdf.embedFont(bytes, { subset: true }));
  const shapeOf = remembered((text) => used(() => shape(face, pdfFont, text)));
  return {
    pdfFont,
    has: (character) => has(face, character),
    widthOf: (text) => shapeOf(text).width,
    show: (text, size) => operatorsOf(shapeOf(text), size),
    finish: () => used(() => pdfFont.embed()),
  };
}

/** Uses a font of this machine. Damage may show only when a glyph is drawn, or written into the PDF. */
function useOf<Result>(bytes: Uint8Array, work: () => Result): Result {
  const fail = (cause: unknown) => {
    throw new DamagedFontError(crc32(bytes), { cause });
  };
  try {
    const result = work();
    return result instanceof Promise ? (result.catch(fail) as Result) : result;
  } catch (error) {
    return fail(error);
  }
}

/** A function of a text that computes each result once, because words recur. */
function remembered<Result>(compute: (text: string) => Result): (text: string) => Result {
  const results = new Map<string, Result>();
  return (text) => {
    const known = results.get(text);
    if (known !== undefined) return known;
    const result = compute(text);
    results.set(text, result);
    return result;
  };
}

/** Glyphs that are shown at once. */
interface GlyphRun {
  /** The distance from the previous run, in ems. */
  x: number;
  y: number;
  glyphs: string;
}

interface Shape {
  width: number;
  runs: GlyphRun[];
}

/** Lays out a text. Accents and vowel signs may lie above, below or before the letters that they belong to. */
function shape(face: Font, pdfFont: PDFFont, text: string): Shape {
  const { glyphs, positions } = face.layout(text);
  const codes = pdfFont.encodeText(text).asString();
  const runs: GlyphRun[] = [];
  /** Where the pen is, and where the viewer's is after the last glyph. */
  let [pen, shown] = [0, 0];
  let [lastX, lastY] = [0, 0];
  for (const [index, { xAdvance, xOffset, yOffset }] of positions.entries()) {
    const code = codes.slice(4 * index, 4 * index + 4);
    const x = pen + xOffset;
    const last = runs.at(-1);
    const isInPlace = Math.abs(x - shown) < TOLERANCE * face.unitsPerEm && yOffset === lastY;
    if (last && isInPlace) {
      last.glyphs += code;
      shown += glyphs[index]!.advanceWidth;
    } else {
      runs.push({
        x: (x - lastX) / face.unitsPerEm,
        y: (yOffset - lastY) / face.unitsPerEm,
        glyphs: code,
      });
      [lastX, lastY] = [x, yOffset];
      shown = x + glyphs[index]!.advanceWidth;
    }
    pen += xAdvance;
  }
  return { width: pen / face.unitsPerEm, runs };
}

function operatorsOf({ runs }: Shape, size: number): PDFOperator[] {
  return runs.flatMap(({ x, y, glyphs }) => [
    ...(x || y ? [moveText(x * size, y * size)] : []),
    showText(PDFHexString.of(glyphs)),
  ]);
}
