import { type FigureHeight, figuresAt } from "@kyr/node-kit/raised-figures.ts";
import { NARROWEST_SPACE, type Piece, partsOf } from "./pieces.ts";

/** A raised or lowered figure is at most this large, and at least so far off the line, in letter sizes. */
const MAX_SIZE = 0.92;
const MIN_RISE = 0.2;
const MIN_FALL = 0.05;
/** A text without the spaces around it. */
const LETTERS = /\S(?:.*\S)?/su;

/**
 * The text of a piece as a person sees it: raised and lowered figures in their own characters, what is
 * struck out between tildes, and boxes to tick that no letters stand for. Text of which nothing is seen, because it
 * isn't selected, is left out unless `isWhole` is set.
 */
export function seenText(piece: Piece, isWhole = false): string {
  const parts = partsOf(piece);
  const onLine = parts.find(({ size }) => size === piece.size) ?? piece;
  const isPlain = ({ size, isStruck, seen }: Piece) =>
    !isStruck && seen === undefined && size > MAX_SIZE * piece.size;
  if (parts.every(isPlain)) return withShadedBoxes(piece.text);
  const texts = parts.map((part, index) => {
    const height = heightOf(part, onLine, parts[index - 1]);
    const text = height ? figuresAt(height, part.text) : part.text;
    const seen = text.replace(LETTERS, (letters) =>
      isWhole && part.seen === "" ? letters : (part.seen ?? letters),
    );
    return part.isStruck ? seen.replace(LETTERS, "~~$&~~") : seen;
  });
  return withShadedBoxes(texts.join(""));
}

/**
 * Shaded boxes and filled squares may be the bullets of a list. Both in one line are boxes to tick, and the
 * filled ones are ticked.
 */
function withShadedBoxes(text: string): string {
  if (!/[❏❐❑❒]/.test(text) || !/[☑☒■✔✖✘]/.test(text)) return text;
  return text.replace(/[❏❐❑❒]/g, "☐").replace(/[■✔✖✘]/g, "☒");
}

function heightOf(part: Piece, onLine: Piece, before?: Piece): FigureHeight | undefined {
  const gap = before ? part.left - before.right : 0;
  if (part.size > MAX_SIZE * onLine.size || gap > NARROWEST_SPACE * onLine.size) return undefined;
  const rise = (onLine.baseline - part.baseline) / onLine.size;
  if (rise > MIN_RISE) return "superscript";
  return rise < -MIN_FALL && /[\p{L})\]]$/u.test(before?.text ?? "") ? "subscript" : undefined;
}
