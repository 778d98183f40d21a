import { type Frame, isFramed, NO_FRAME, type ParagraphLook } from "./looks.ts";
import type { OutlineNote, OutlineParagraph } from "./outline.ts";
import { LONGEST_TEXT, type Unit, widthOf } from "./pdf-units.ts";

// All lengths are in points.

/** A piece of a line: text that is drawn alike, or a picture. */
export interface Piece extends Omit<Unit, "kind" | "tabTo" | "note"> {
  /** From the left edge of the paragraph's column. */
  x: number;
}

type FrameArea = Readonly<Frame & { x: number; width: number }>;

/** A line of a paragraph, or the break to a new page or column. */
export interface Line {
  pieces: Piece[];
  /** The space above and below it. */
  before: number;
  after: number;
  height: number;
  /** How much of the height is empty below the text. A page may end there. */
  below: number;
  /** From the top of the line to its baseline. */
  ascent: number;
  /** The area behind the line, from the left edge of the paragraph's column. */
  frame: FrameArea;
  /** The footnotes that it refers to. */
  notes: readonly OutlineNote[];
  /** The paragraph that begins with it. */
  begins?: OutlineParagraph;
  /** The bookmarks whose text begins with it. */
  bookmarks?: readonly string[] | undefined;
  /** What a break ends behind it. */
  ends?: "page" | "column" | undefined;
}

/** What sums of widths may be wrong by. */
export const ROUNDING = 0.01;
export const NO_AREA: FrameArea = { ...NO_FRAME, x: 0, width: 0 };
const NO_NOTES: readonly OutlineNote[] = [];

/** Where a line may stand in its column. */
interface Place {
  start: number;
  limit: number;
  columnWidth: number;
  isWrapped: boolean;
}

/** The line that units make, with its pieces from left to right. */
export function lineOf(
  units: readonly Unit[],
  look: ParagraphLook,
  { start, limit, columnWidth, isWrapped }: Place,
): Line {
  const { alignment, isRightToLeft, mark, spacing, leastHeight, exactHeight, frame } = look;
  const end = units.findLastIndex(({ kind }) => kind !== "space") + 1;
  const shown = isWrapped ? units.slice(0, end) : [...units];
  const free = Math.max(0, limit - start - widthOf(units.slice(0, end)));
  const afterTab = shown.findLastIndex(({ kind }) => kind === "tab") + 1;
  const gaps = new Set(shown.slice(afterTab).filter(({ kind }) => kind === "space"));
  const isStretched = alignment === "justify" && isWrapped && gaps.size > 0;
  const shift = alignment === "center" ? free / 2 : alignment === "end" ? free : 0;
  const side = isRightToLeft ? columnWidth - start - shift - widthOf(shown) : start + shift;
  const stretch = isStretched ? free / gaps.size : 0;
  const x = isStretched && isRightToLeft ? side - free : side;
  const pieces = joined(inVisualOrder(shown), x, (unit) => (gaps.has(unit) ? stretch : 0));
  const looks = shown.length > 0 ? shown.map(({ look }) => look) : [mark];
  const single = greatest(looks.map(({ size, lineHeight }) => size * lineHeight));
  const height = exactHeight ?? Math.max(leastHeight, single * spacing);
  const size = greatest(looks.map((each) => each.size));
  // What a multiple of single spacing adds is below the text, and all else above.
  const below = exactHeight === undefined ? Math.max(0, single * (spacing - 1)) : 0;
  const ascent = height - below - single + 0.95 * size;
  const above = Math.max(
    0,
    greatest(shown.map(({ picture }) => picture?.room.height ?? 0)) - ascent,
  );
  const notes = shown.flatMap(({ note }) => note ?? NO_NOTES);
  return {
    pieces,
    before: 0,
    after: 0,
    notes: notes.length > 0 ? [...new Set(notes)] : NO_NOTES,
    height: height + above,
    below,
    ascent: ascent + above,
    frame: isFramed(frame) ? frameAround(look, limit, columnWidth) : NO_AREA,
  };
}

/** The area of a line's frame, which reaches beyond the text on both sides. */
function frameAround(look: ParagraphLook, limit: number, columnWidth: number): FrameArea {
  const { left, firstLine, frame, isRightToLeft } = look;
  const edge = Math.min(left, left + firstLine);
  const [leftSpace, rightSpace] = [frame.left?.space ?? 0, frame.right?.space ?? 0];
  return {
    ...frame,
    x: (isRightToLeft ? columnWidth - limit : edge) - leftSpace,
    width: limit - edge + leftSpace + rightSpace,
    top: undefined,
    bottom: undefined,
  };
}

/**
 * The pieces that units make side by side, from `x` on. Neighbours that are drawn alike are joined, so that a
 * reader finds whole phrases.
 */
function joined(units: readonly Unit[], x: number, stretchOf: (unit: Unit) => number): Piece[] {
  const pieces: Piece[] = [];
  /** Where the next unit is, and where the text of the last one ends if it isn't stretched. */
  let [start, end] = [x, x];
  for (const unit of units) {
    const { text, look, font, size, level, picture, link } = unit;
    const last = pieces.at(-1);
    const width = unit.width + stretchOf(unit);
    const isNext =
      last &&
      last.font === font &&
      last.look === look &&
      last.link === link &&
      last.level + level === 0 &&
      !last.picture &&
      !picture &&
      last.text.length + text.length <= LONGEST_TEXT &&
      Math.abs(end - start) < ROUNDING;
    if (isNext) {
      last.text += text;
      last.width += width;
    } else pieces.push({ text, look, font, size, x: start, width, level, picture, link });
    end = start + font.widthOf(text) * size;
    start += width;
  }
  return pieces;
}

/** The greatest of any number of values, of which `Math.max` takes only so many. */
export function greatest(values: readonly number[]): number {
  return values.reduce((most, value) => Math.max(most, value), 0);
}

/** Reverses each stretch of text of a level, from the highest level down, as the Unicode standard says. */
function inVisualOrder(units: readonly Unit[]): Unit[] {
  const ordered = [...units];
  const highest = greatest(units.map(({ level }) => level));
  for (let level = highest; level > 0; level--) {
    for (let begin = 0; begin < ordered.length; begin++) {
      let end = begin;
      while (end < ordered.length && ordered[end]!.level >= level) end++;
      for (const [index, unit] of ordered.slice(begin, end).entries())
        ordered[end - 1 - index] = unit;
      begin = end;
    }
  }
  return ordered;
}
