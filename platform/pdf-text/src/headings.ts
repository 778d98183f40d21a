import type { Piece } from "./pieces.ts";
import { fontOf, isNearer, isTitle } from "./row-look.ts";
import { type Column, columnsOf, headingsIn, isAbove, type Row } from "./table-columns.ts";

/** The rows from `start` to before `end`. */
export interface Range {
  start: number;
  end: number;
}

const MAX_ROWS = 5;

/**
 * Where the headings of rows are: right above the first one with amounts, up to a title.
 *
 * - A text above most of the columns is the table's title. It tells no column from another.
 * - A text above the labels alone is a title, too: that of a section, if the rows follow it.
 * - One row of headings has something above the labels. If more do, all but the first are rows of words. The first one
 *   is, too, unless it has another font and a heading for each text below.
 * - A row that is numbered as rows below are, such as "01.10" above "01.20", is one of them, too.
 */
export function headingsAbove(rows: readonly Row[], firstAmounts: number): Range {
  const columns = columnsOf(rows.slice(firstAmounts).filter((row) => !isTitle(row)));
  const isAboveLabels = ([first]: Row) => first!.left < (columns[0]?.right ?? 0);
  const numbers = new Set(rows.slice(firstAmounts).map(numberFormOf));
  let [start, end] = [firstAmounts, firstAmounts];
  const font = fontOf(rows[firstAmounts]!);
  /** The last row with something above the labels. */
  let labelled: number | undefined;
  for (let at = firstAmounts - 1; at >= 0 && end - at <= MAX_ROWS; at--) {
    const texts = headingsIn(rows[at]!, columns);
    const number = numberFormOf(rows[at]!);
    const isNumberedAsBelow = number !== undefined && numbers.has(number);
    if (isAboveLabels(texts) && (isNumberedAsBelow || texts.length === 1)) {
      if (start < end) break;
      [start, end] = [at, at];
    } else if (texts.some((text) => isAboveMost(text, columns))) break;
    else if (!isAboveLabels(texts)) start = at;
    else if (labelled === at + 1 && areAlike(rows, at)) start = end = labelled = at;
    else if (start < end && labelled !== undefined) {
      const isOther = fontOf(rows[labelled]!) === font && fontOf(rows[at]!) !== font;
      if (!isOther || texts.length < rows[labelled]!.length) break;
      [start, end, labelled] = [at, labelled, at];
    } else start = labelled = at;
  }
  return { start, end };
}

/** Where the headings of a table without amounts are: its first row, if that differs from the others. */
export function headingsOfWords(rows: readonly Row[]): Range {
  const start = Math.max(
    0,
    rows.findIndex((row) => !isTitle(row)),
  );
  const [first, next] = rows.slice(start);
  const labels = rows.slice(start + 1).find((row) => !isTitle(row))?.[0];
  const isOther =
    next !== undefined &&
    (isTitle(next) ||
      fontOf(first!) !== fontOf(next) ||
      first![0]!.left >= (labels?.right ?? Infinity));
  return { start, end: start + Number(isOther) };
}

/** How the number is written with which a row begins. A year may begin headings, too. */
function numberFormOf([first]: Row): string | undefined {
  const text = first!.text.trim();
  return /\d/.test(text) && !/^\d{4}$/.test(text) ? text.replace(/\d+/g, "0") : undefined;
}

/** Whether two rows that follow each other have the same font, and lie no farther apart than the next one. */
function areAlike(rows: readonly Row[], at: number): boolean {
  const [row, next, last] = rows.slice(at, at + 3) as [Row, Row, Row | undefined];
  return fontOf(row) === fontOf(next) && !(last && isNearer(last, next, row));
}

function isAboveMost(text: Piece, columns: readonly Column[]): boolean {
  return columns.filter((column) => isAbove(text, column)).length > columns.length / 2;
}
