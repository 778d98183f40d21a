import { COUNTED_IN } from "@kyr/node-kit/amounts.ts";
import { areTouching, type Piece, partsOf } from "./pieces.ts";
import { seenText } from "./seen-text.ts";

const SIGNS = String.raw`(?:\p{Sc}|%|[-–−+()*<>≤≥\s]|[A-Z]{3}(?![A-Z]))*`;
/** On a bank's statement, whether an amount is a credit or a debit; in German, "Haben" or "Soll". */
const SIDE = "(?:CR|DR|Cr|Dr|H|S)?";
const AMOUNT = new RegExp(
  String.raw`^${SIGNS}(?:\d[\d.,:'’\s]*(?:–\s?\d[\d.,:]*)?${SIGNS}${SIDE}|[-–—]|n/a)$`,
  "u",
);
/** A heading such as "€'000" says what amounts are counted in. */
const UNIT = /^\D*000$/;
/** Tells most words from figures at once. */
const MAY_BE_FIGURE = /[\d–—-]|n\/a/;
const YEAR_OR_DATE =
  /^(?:(?:19|20)\d\d(?:\s?[–/-]\s?(?:\d\d){1,2})?|\d{1,4}([./-])\d\d?\1\d{1,4})$/;
const THOUSANDS = /^(?:[A-Z]{3}\s)?[^\p{L}\d]*\d{1,3}(?:\s\d{3})*\s*$/u;
/** In characters. */
const LONGEST_AMOUNT = 40;

/** Whether a piece is an amount, or the dash in place of one. Years are mostly headings. */
export function isAmount(piece: Piece): boolean {
  if (piece.text.length > LONGEST_AMOUNT) return false;
  const text = withoutNotes(piece);
  return AMOUNT.test(text) && !UNIT.test(text) && !isYearOrDate(piece);
}

/** What may stand beside the year or the date of a heading, as in "2025 €", "EUR 2025" and "31.12.2025 EUR". */
const CURRENCY = /^[A-Z]{3}\s|\s?(?:\p{Sc}|[A-Z]{3})$/u;
/** The fewest numbers in order that surely are those of columns, as the holes of a golf course are. */
const MIN_NUMBERED = 3;

/** Whether a row has amounts, other than those that may be headings. */
export function hasAmounts(row: readonly Piece[]): boolean {
  const amounts = row
    .filter((piece, place) => isAmount(piece) && !(place === 0 && COUNTED_IN.test(piece.text)))
    .map(({ text }) => text.trim());
  const years = amounts.map((text) => text.replace(CURRENCY, ""));
  // Prices such as "1950 €" and "2000 €" may look like years, but the years of headings follow each other.
  const areYears =
    years.length > 1 &&
    years.every(
      (text, at) =>
        YEAR_OR_DATE.test(text) &&
        (at === 0 || /\D/.test(text) || Math.abs(Number(text) - Number(years[at - 1])) === 1),
    );
  const areNumbers =
    amounts.length >= MIN_NUMBERED &&
    amounts.every((text, at) => text === String(Number(amounts[0]) + at));
  return amounts.length > 0 && !areYears && !areNumbers;
}

const DAY = /^\s*(?:[12]?\d|3[01])\s*$/;
/** So many lines may stand between the days of two weeks. */
const MOST_LINES = 12;

/** Whether the last number of a row goes on in the next row that begins with one, as the days of a calendar do. */
export function hasDays(rows: readonly (readonly Piece[])[], at: number): boolean {
  const last = rows[at]?.at(-1)?.text ?? "";
  if (!DAY.test(last)) return false;
  const below = rows.slice(at + 1, at + 2 + MOST_LINES);
  const next = below.find(([first]) => first && DAY.test(first.text));
  return next !== undefined && Number(next[0]!.text) === Number(last) + 1;
}

/** Whether a piece is several amounts that stand too close to tell where a column ends. One replaces one struck out. */
export function isSeveralAmounts(piece: Piece): boolean {
  const valid = partsOf(piece).filter(({ isStruck }) => !isStruck);
  const text = valid.map((part) => part.text).join("");
  return isAmount(piece) && /[.,]\d+\s+[(+\-–−]?\d/.test(text);
}

/** Whether two pieces may be the thousands of an amount and what follows them, as in "2 939,17". */
export function mayBeOneAmount({ text }: Piece, next: Piece): boolean {
  return THOUSANDS.test(text) && /^\s*\d{3}(?!\d)/.test(next.text);
}

/**
 * Whether an amount that stands alone on its line is a total without a label. It is no shorter than the amount above
 * it, while digits that found no room in a narrow cell are; and a plain number may be the rest of an article's.
 */
export function isTotalBelow(above: Piece, piece: Piece): boolean {
  const [amount, total] = [above.text.trim(), piece.text.trim()];
  return (
    /\d/.test(amount) &&
    /\d[.,'’]\d/.test(total) &&
    total.length >= amount.length &&
    isAmount(above) &&
    isAmount(piece)
  );
}

export function isYearOrDate(piece: Piece): boolean {
  return YEAR_OR_DATE.test(withoutNotes(piece));
}

/** Whether some of the pieces of a line are nothing but an amount, a year or a date, as those of a table's row are. */
export function hasFigures(line: readonly Piece[]): boolean {
  return line.some(
    (piece) => MAY_BE_FIGURE.test(piece.text) && (isAmount(piece) || isYearOrDate(piece)),
  );
}

/** The number of a note behind "2025" doesn't make it 20251. */
function withoutNotes(piece: Piece): string {
  return seenText(piece, true)
    .replace(/[⁰¹²³⁴⁵⁶⁷⁸⁹]+|~~/g, "")
    .trim();
}

/** Whether a piece ends the amount before it with what it is counted in, or the side that it stands on, as "CR". */
export function isEndOf(amount: Piece, end: Piece): boolean {
  return (
    !hasFigures([end]) && isAmount(amount) && isAmount({ ...amount, text: amount.text + end.text })
  );
}

/** Whether a piece is a sign that belongs to the amount beside it, as in "$   900" or "19   %". */
export function isSignBefore({ text }: Piece): boolean {
  return /^\p{Sc}$/u.test(text);
}

/** Whether a piece is the minus of an amount. Some fonts lack it, so that it is drawn by itself, after the digits. */
export function isMinusOf(sign: Piece, amount: Piece): boolean {
  return /^[-−–]$/.test(sign.text) && areTouching(sign, amount);
}

/** Whether a piece is the hyphen of a word before it, which some programs draw by itself at a line's end. */
export function isHyphenOf(word: Piece, sign: Piece): boolean {
  return /^[-–]$/.test(sign.text) && /\p{L}$/u.test(word.text) && areTouching(word, sign);
}

export function isSignAfter({ text }: Piece): boolean {
  return /^[%)]$/.test(text);
}
