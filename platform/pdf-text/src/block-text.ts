import type { Piece } from "./pieces.ts";

/** Chinese and Japanese use no spaces, so none is inserted at a line break. */
const UNSPACED = String.raw`[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}]`;
const SEAMLESS_LINE_END = new RegExp(`(?<=${UNSPACED})\n(?=${UNSPACED})|\u00AD\n?`, "gu");

/** The text of pieces that are read one after the other, on one line with single spaces. */
export function textOf(pieces: readonly Piece[]): string {
  const parts = pieces.map(({ text, left }, index) => {
    const isNextCell = left >= (pieces[index - 1]?.right ?? -Infinity);
    return (isNextCell ? " " : "\n") + text;
  });
  return parts.join("").replace(SEAMLESS_LINE_END, "").replace(/\s+/gu, " ").trim();
}

/** The cells of a table's row with a "|" between them, also around an empty one. */
export function rowText(cells: readonly (readonly Piece[])[]): string {
  return cells.map(textOf).join(" | ").replace(/\s+/gu, " ").trim();
}
