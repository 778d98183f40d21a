import type { PDFPageProxy } from "pdfjs-dist";
import type { TextItem, TextStyle } from "pdfjs-dist/types/src/display/api.js";
import { type Run, textInReadingOrder } from "./reading-order.ts";

/** An area of a page in points, from its top left corner as the page is shown. */
export interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** A paragraph, heading, table row or other piece of text that belongs together. */
export interface TextBlock {
  text: string;
  bounds: Bounds;
}

/** A line of text as it stands on the page, or a part of one. */
export interface Line {
  text: string;
  bounds: Bounds;
  /** The size of its letters in points. */
  size: number;
  /** Its parts stand far apart, as the cells of a table do. */
  isRow?: boolean;
  /** The part behind its last wide gap. */
  lastCell?: Bounds;
}

/** The blocks of a page, in the order in which the document gives its text. */
export async function pageBlocks(page: PDFPageProxy): Promise<TextBlock[]> {
  const { items, styles } = await page.getTextContent();
  const viewport = page.getViewport({ scale: 1 });
  const place = (item: TextItem) => boundsOf(item, styles[item.fontName], viewport.transform);
  const texts = items.filter((item) => "str" in item) as TextItem[];
  return joinLines(readLines(texts, place));
}

/** Joins the runs of text that stand side by side. */
function readLines(items: TextItem[], place: (item: TextItem) => Bounds): Line[] {
  const lines: (Omit<Line, "text"> & { runs: Run[] })[] = [];
  for (const item of items) {
    const line = lines.at(-1);
    const bounds = place(item);
    const run = { text: item.str, x: bounds.x };
    const space = { text: " ", x: bounds.x };
    if (!item.str.trim()) {
      line?.runs.push(space);
      continue;
    }
    const part = { runs: [run], bounds, size: item.height };
    const gap = line ? gapBetween(line, part) : Number.NaN;
    if (line && gap > -part.size) {
      const isFar = gap > 2 * part.size;
      line.runs.push(...(isFar ? [space, run] : [run]));
      if (gap > 0.9 * part.size) line.lastCell = part.bounds;
      line.bounds = around(line.bounds, part.bounds);
      line.size = Math.max(line.size, part.size);
      line.isRow ||= isFar;
    } else {
      lines.push(part);
    }
    if (item.hasEOL) lines.at(-1)!.runs.push(space);
  }
  return lines.map(({ runs, ...line }) => ({ ...line, text: textInReadingOrder(runs) }));
}

/**
 * How far the two stand apart, whichever way the text runs; less than 0 where they overlap, and not a
 * number when the part stands on another line.
 */
function gapBetween(
  { bounds: line, size }: Omit<Line, "text">,
  { bounds: part, size: partSize }: Omit<Line, "text">,
): number {
  if (sharedHeight(line, part) < 0.5 * Math.min(size, partSize)) return Number.NaN;
  return Math.max(part.x - (line.x + line.width), line.x - (part.x + part.width));
}

/** Chinese and Japanese have no spaces, so none stands for the end of a line. */
const UNSPACED = String.raw`[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}]`;
const UNSPACED_LINE_END = new RegExp(`(?<=${UNSPACED})\n(?=${UNSPACED})`, "gu");

interface Block {
  lines: Line[];
  bounds: Bounds;
  /** The lines under each other that the next one may continue: those of the last cell in a row. */
  column: Line[];
  isRow: boolean;
}

/** Joins the lines of each paragraph, and the cells of each table row. */
export function joinLines(lines: readonly Line[]): TextBlock[] {
  const blocks: Block[] = [];
  for (const line of lines) {
    const block = blocks.at(-1);
    const column = block && columnWith(line, block);
    if (block && column) {
      block.lines.push(line);
      block.bounds = around(block.bounds, line.bounds);
      block.isRow ||= column[0] !== block.column[0];
      block.column = column;
    } else {
      const { bounds, isRow = false } = line;
      blocks.push({ lines: [line], bounds, column: [line], isRow });
    }
  }
  return blocks
    .map(({ lines, bounds }) => ({
      text: lines
        .map((line) => line.text.trim())
        .join("\n")
        .replace(UNSPACED_LINE_END, "")
        .replace(/\s+/gu, " "),
      bounds: rounded(bounds),
    }))
    .filter((block) => block.text);
}

/** The column that the line continues or begins in the block; undefined when it belongs to the next one. */
function columnWith(line: Line, block: Block): Line[] | undefined {
  if (isBeside(line, block)) return [line];
  const last = block.column.at(-1)!;
  if (last.lastCell) {
    const cell = { ...last, bounds: last.lastCell };
    if (areAligned(cell, line) && continuesColumn([cell], line)) return [cell, line];
  }
  const isOpen = block.isRow ? !last.isRow && areAligned(last, line) : true;
  return isOpen && continuesColumn(block.column, line) ? [...block.column, line] : undefined;
}

/** The most that a table row is high, in letter sizes, so that columns of text are not taken for one. */
const MAX_ROW_HEIGHT = 8;

function isBeside({ bounds: line, size }: Line, { bounds: block }: Block): boolean {
  const isApart = line.x > block.x + block.width || line.x + line.width < block.x;
  return (
    isApart && sharedHeight(line, block) > 0.2 * line.height && block.height < MAX_ROW_HEIGHT * size
  );
}

function areAligned({ bounds: a, size }: Line, { bounds: b }: Line): boolean {
  return Math.abs(a.x - b.x) < 0.3 * size;
}

const LIST_ITEM = /^\s*(?:[•◦▪‣·–—-]|\(?(?:\d{1,3}|\p{L}|[ivxlc]+)[.)])\s+\S/iu;

function continuesColumn(column: readonly Line[], line: Line): boolean {
  const last = column.at(-1)!;
  const size = Math.max(last.size, line.size);
  const step = line.bounds.y - last.bounds.y;
  const isBelow = step > 0.5 * size && step < 1.75 * size;
  if (!isBelow || !areInOneColumn(last.bounds, line.bounds)) return false;
  if (Math.abs(last.size - line.size) > 0.15 * size) return false;
  if (line.isRow || LIST_ITEM.test(line.text)) return false;
  return !endsParagraph(column, line);
}

function areInOneColumn(a: Bounds, b: Bounds): boolean {
  return a.x < b.x + b.width && b.x < a.x + a.width;
}

/** A paragraph ends where a line stops short after a full stop, or where the next one is indented. */
function endsParagraph(block: readonly Line[], next: Line): boolean {
  const last = block.at(-1)!;
  const nearby = [...block.slice(-5), next];
  const right = Math.max(...nearby.map(({ bounds }) => bounds.x + bounds.width));
  const stopsShort = last.bounds.x + last.bounds.width < right - 4 * last.size;
  const isIndented = block.length > 1 && next.bounds.x > last.bounds.x + next.size;
  return isIndented || (stopsShort && /[.!?:;。][”"')\]]*\s*$/u.test(last.text));
}

/** The area of a run of text, whichever way it or the page is turned. */
function boundsOf(item: TextItem, style: TextStyle | undefined, page: number[]): Bounds {
  const [a, b, c, d, x, y] = item.transform as Matrix;
  const along = unit(a, b);
  const up = unit(c, d);
  const ascent = item.height * between(0.8, style?.ascent, 1.2);
  const descent = item.height * between(0.2, -(style?.descent ?? 0), 0.4);
  const corners = [
    [0, -descent],
    [0, ascent],
    [item.width, -descent],
    [item.width, ascent],
  ].map(([right = 0, above = 0]) =>
    onPage(x + along[0] * right + up[0] * above, y + along[1] * right + up[1] * above, page),
  );
  const xs = corners.map((corner) => corner[0]);
  const ys = corners.map((corner) => corner[1]);
  const left = Math.min(...xs);
  const top = Math.min(...ys);
  return { x: left, y: top, width: Math.max(...xs) - left, height: Math.max(...ys) - top };
}

/** Some fonts say nothing of how far their letters reach, and some say nonsense. */
function between(least: number, value = 0, most: number): number {
  return Math.min(Math.max(value || 0, least), most);
}

type Matrix = [number, number, number, number, number, number];
type Point = [x: number, y: number];

function unit(x: number, y: number): Point {
  const length = Math.hypot(x, y) || 1;
  return [x / length, y / length];
}

function onPage(x: number, y: number, page: number[]): Point {
  const [a, b, c, d, e, f] = page as Matrix;
  return [a * x + c * y + e, b * x + d * y + f];
}

function sharedHeight(a: Bounds, b: Bounds): number {
  return Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
}

function around(a: Bounds, b: Bounds): Bounds {
  const x = Math.min(a.x, b.x);
  const y = Math.min(a.y, b.y);
  return {
    x,
    y,
    width: Math.max(a.x + a.width, b.x + b.width) - x,
    height: Math.max(a.y + a.height, b.y + b.height) - y,
  };
}

function rounded(bounds: Bounds): Bounds {
  const round = (value: number) => Math.round(value * 100) / 100;
  const { x, y, width, height } = bounds;
  return { x: round(x), y: round(y), width: round(width), height: round(height) };
}
