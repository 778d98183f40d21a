import type { PDFPageProxy } from "pdfjs-dist";
import { cellsOf } from "./cells.ts";
import { regionsOf } from "./columns.ts";
import { byDirection, type DrawnText, drawnTexts } from "./drawn-text.ts";
import { type PageEntry, withEntries } from "./entries.ts";
import { around, type Bounds, type Matrix, rounded } from "./geometry.ts";
import { type Piece, piecesOf } from "./pieces.ts";
import { rowsOf } from "./rows.ts";
import { withSpacesClosed } from "./spaces.ts";

/** A paragraph, heading, table row or other piece of text that belongs together. */
export interface TextBlock {
  /** One line, with single spaces. */
  text: string;
  bounds: Bounds;
}

/** The blocks of a page in reading order. */
export async function pageBlocks(
  page: PDFPageProxy,
  entries: readonly PageEntry[],
): Promise<TextBlock[]> {
  const toPage = page.getViewport({ scale: 1 }).transform as Matrix;
  const texts = drawnTexts(await page.getTextContent(), toPage);
  return blocksOf(withEntries(texts, entries, toPage));
}

/** Arranges texts into blocks by their positions. The drawing order decides only what those leave open. */
export function blocksOf(texts: readonly DrawnText[]): TextBlock[] {
  return byDirection(texts)
    .flatMap((group) => regionsOf(piecesOf(group)))
    .flatMap((lines) => rowsOf(cellsOf(withSpacesClosed(lines))))
    .map(blockOf)
    .filter(({ text }) => text);
}

/** Chinese and Japanese use no spaces, so none is inserted at a line break. */
const UNSPACED = String.raw`[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}]`;
const SEAMLESS_LINE_END = new RegExp(`(?<=${UNSPACED})\n(?=${UNSPACED})|\u00AD\n?`, "gu");

function blockOf(pieces: readonly Piece[]): TextBlock {
  const parts = pieces.map(({ text, left }, index) => {
    const isNextCell = left >= (pieces[index - 1]?.right ?? -Infinity);
    return (isNextCell ? " " : "\n") + text;
  });
  return {
    text: parts.join("").replace(SEAMLESS_LINE_END, "").replace(/\s+/gu, " ").trim(),
    bounds: rounded(pieces.map(({ bounds }) => bounds).reduce(around)),
  };
}
