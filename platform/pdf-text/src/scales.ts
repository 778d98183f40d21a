import { FIGURES, valuesOf } from "@kyr/node-kit/amounts.ts";
import { hasAmounts, isAmount } from "./amounts.ts";
import { overlap } from "./cells.ts";
import type { Piece } from "./pieces.ts";

type Row = readonly Piece[];

/** How many rows below headings tell how a table's amounts are written. */
const ROWS_SEARCHED = 5;
const DECIMAL = /^\D*\d[\d.,'’\s]*[.,]\d\d?\D*$/;

/** Whether a row has amounts that aren't headings. */
export function isOfAmounts(rows: readonly Row[], at: number): boolean {
  if (!hasAmounts(rows[at]!)) return false;
  const above = rows[at - 1] ?? [];
  return (
    hasAmounts(above) || !isScale(rows[at]!, above, rows.slice(at + 1, at + 1 + ROWS_SEARCHED))
  );
}

/**
 * Whether the figures of a row are the steps of a scale above the amounts below, as "1–9", "10–49" and "50+" are: they
 * grow to the right, have no headings, and are written in another way than the amounts or in another font.
 */
function isScale(row: Row, above: Row, below: readonly Row[]): boolean {
  const steps = stepsIn(row);
  const haveHeadings = steps.every((step) => above.some((piece) => overlap(piece, step)));
  if (haveHeadings || !areGrowing(steps)) return false;
  const rows = below.filter(hasAmounts);
  const amounts = rows.flat().filter((piece) => isAmount(piece) && hasDigits(piece));
  const forms = new Set(amounts.map(formOf));
  const hasOwnForm = amounts.length > 0 && steps.some((step) => !forms.has(formOf(step)));
  // A single row below may be a total.
  return hasOwnForm || (rows.length > 1 && amounts.every(({ font }) => font !== steps[0]!.font));
}

/** What stands from the first to the last figure, but for other lines of their cells, as "years" below "0–17". */
function stepsIn(row: Row): Row {
  const first = row.findIndex((piece, at) => hasDigits(piece) && (at > 0 || isAmount(piece)));
  const last = row.findLastIndex(hasDigits);
  const steps = row.slice(first, last + 1);
  const figures = steps.filter(hasDigits);
  return steps.filter(
    (piece) => hasDigits(piece) || !figures.some((figure) => overlap(figure, piece)),
  );
}

function hasDigits({ text }: Piece): boolean {
  return /\d/.test(text);
}

function areGrowing(steps: Row): boolean {
  if (steps.length < 2 || !steps.every(hasDigits)) return false;
  if (steps.some(({ text }) => DECIMAL.test(text))) return false;
  const values = steps.flatMap(({ text }) =>
    (text.replaceAll(":", ".").match(FIGURES) ?? []).map((figure) => Number(valuesOf(figure)[0])),
  );
  return values.every((value, at) => at === 0 || value >= values[at - 1]!);
}

/** How an amount is written, whatever its size and sign are. */
function formOf({ text }: Piece): string {
  return text.replace(/^\D+|\D+$/g, "").replace(/\d+(?:[.,'’\s]\d{3}(?!\d))*/g, "0");
}
