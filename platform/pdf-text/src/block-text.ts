import { withReadableBoxes } from "@kyr/node-kit/tick-boxes.ts";
import type { Piece } from "./pieces.ts";
import { seenText } from "./seen-text.ts";

/** Chinese and Japanese use no spaces, so none is inserted at a line break. */
const UNSPACED = String.raw`[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}]`;
export const SEAMLESS_LINE_END = new RegExp(`\n(?<=${UNSPACED}\n)(?=${UNSPACED})|\u00AD\n?`, "gu");
/** What stands from place 16 on in the fonts of TeX. Where these are pictures, nothing else tells what they show. */
const TEX_LETTERS = "“ ” „ « » – —   ı ȷ ff fi fl ffi ffl".split(" ");
/** White space that isn't a single space. */
const OTHER_SPACE = /\s{2,}|[^\S ]/gu;

/**
 * The text of pieces that are read one after the other, on one line with single spaces. `read` gives that
 * of each piece. At a line's end that matches `seam` there is no space.
 */
export function textOfPieces(
  pieces: readonly Piece[],
  read: (piece: Piece) => string = ({ text }) => text,
  seam = SEAMLESS_LINE_END,
): string {
  const parts = pieces.map((piece, index) => {
    return (isOnNextLine(piece, pieces[index - 1]) ? "\n" : " ") + read(piece);
  });
  return parts.join("").replace(seam, "").replace(OTHER_SPACE, " ").trim();
}

/** Whether a piece begins a line below the one that is read before it. */
export function isOnNextLine(piece: Piece, before: Piece | undefined): boolean {
  return before !== undefined && piece.left < before.right;
}

/** The text of pieces as a person sees it. `plain` is their text without that. */
export function shownText(pieces: readonly Piece[], plain = textOfPieces(pieces)): string {
  if (pieces.every((piece) => seenText(piece) === piece.text))
    return withReadableBoxes(withTexLetters(plain));
  // Struck-out words that follow each other are struck out as one.
  const text = textOfPieces(pieces, seenText).replace(/(?<=\S)~~(\s?)~~(?=\S)/g, "$1");
  return withReadableBoxes(withTexLetters(text));
}

/** The text with dashes and ligatures in place of control characters, as "2–900". Other fonts have lower ones, too. */
export function withTexLetters(text: string): string {
  if (!/\p{Cc}/u.test(text)) return text;
  const codes = Array.from(text.matchAll(/\p{Cc}/gu), ([letter]) => letter.charCodeAt(0) - 16);
  if (!codes.every((code) => code in TEX_LETTERS)) return text;
  return text.replace(/\p{Cc}/gu, (letter) => TEX_LETTERS[letter.charCodeAt(0) - 16]!);
}

/** The cells of a table's row as a person sees them, with a "|" between them, also around an empty one. */
export function rowText(cells: readonly (readonly Piece[])[]): string {
  // Timetables have upright lines of their own, where a train doesn't stop.
  const texts = cells.map((pieces) => shownText(pieces).replace(/^\|$/, "│"));
  return withBorders(texts);
}

/** Texts side by side with a "|" between them, also around an empty one. */
export function withBorders(texts: readonly string[]): string {
  return texts.join(" | ").replace(OTHER_SPACE, " ").trim();
}
