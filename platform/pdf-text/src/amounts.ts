import type { Piece } from "./pieces.ts";
import { seenText } from "./seen-text.ts";

const SIGNS = String.raw`(?:\p{Sc}|%|[-–−+()*\s]|[A-Z]{3}(?![A-Z]))*`;
const AMOUNT = new RegExp(String.raw`^${SIGNS}(?:\d[\d.,'’\s]*${SIGNS}|[-–—]|n/a)$`, "u");
const YEAR_OR_DATE = /^(?:(?:19|20)\d\d|\d{1,4}([./-])\d\d?\1\d{1,4})$/;
const DECIMALS = String.raw`\d[.,]\d\d`;
const UNIT = String.raw`\s?(?:[\p{Sc}%]|[A-Z]{3})`;
const WHOLE = String.raw`\d[\d.,'’\s]{0,20}`;
/** The space between two amounts with decimals, which no thousands follow. Both have their units behind, or neither. */
export const AMOUNTS_APART = new RegExp(
  String.raw`\s(?:(?<=${DECIMALS}\)?\s)(?=[-–−(]?\p{Sc}?${WHOLE}[.,]\d\d(?!\d))|(?<=${DECIMALS}${UNIT}\s)(?=[-–−]?\s?${WHOLE}[.,]\d\d${UNIT}))`,
  "gu",
);
/** In characters. */
const LONGEST_AMOUNT = 40;

/** Whether a piece is an amount, or the dash in place of one. Years are mostly headings. */
export function isAmount(piece: Piece): boolean {
  if (piece.text.length > LONGEST_AMOUNT) return false;
  return AMOUNT.test(withoutNotes(piece)) && !isYearOrDate(piece);
}

/** Whether a piece is several amounts that stand too close to tell where a column ends. */
export function isSeveralAmounts(piece: Piece): boolean {
  return isAmount(piece) && /[.,]\d+\s+[(+\-–−]?\d/.test(piece.text);
}

export function isYearOrDate(piece: Piece): boolean {
  return YEAR_OR_DATE.test(withoutNotes(piece));
}

/** Whether some of the pieces of a line are nothing but an amount, a year or a date, as those of a table's row are. */
export function hasFigures(line: readonly Piece[]): boolean {
  return line.some((piece) => isAmount(piece) || isYearOrDate(piece));
}

/** The number of a note behind "2025" doesn't make it 20251. */
function withoutNotes(piece: Piece): string {
  return seenText(piece)
    .replace(/[⁰¹²³⁴⁵⁶⁷⁸⁹]+|~~/g, "")
    .trim();
}

/** Whether a piece is a sign that belongs to the amount beside it, as in "$   900" or "19   %". */
export function isSignBefore({ text }: Piece): boolean {
  return /^\p{Sc}$/u.test(text);
}

export function isSignAfter({ text }: Piece): boolean {
  return /^[%)]$/.test(text);
}

/** Whether two parts of a text are amounts side by side, however close. */
export function areAmounts(before: Piece, next: Piece): boolean {
  const end = before.text.slice(-LONGEST_AMOUNT).trimEnd();
  const both = `${end} ${next.text.slice(0, LONGEST_AMOUNT).trimStart()}`;
  return both.matchAll(AMOUNTS_APART).some(({ index }) => index === end.length);
}
