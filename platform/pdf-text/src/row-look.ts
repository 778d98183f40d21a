import { isAmount } from "./amounts.ts";
import { stepBetween } from "./pieces.ts";
import type { Row } from "./table-columns.ts";

export function isTitle(row: Row): boolean {
  return row.length === 1 && !isAmount(row[0]!);
}

/** The font of the widest piece. */
export function fontOf(row: Row): string | undefined {
  return row.reduce((a, b) => (b.right - b.left > a.right - a.left ? b : a)).font;
}

/** Whether a row is much nearer to the one below it than to the one above it. */
export function isNearer(below: Row, row: Row, above: Row): boolean {
  return below.length > 0 && stepBetweenRows(above, row) > 1.5 * stepBetweenRows(row, below);
}

/** How far a row lies below another, each of which may have several lines. */
export function stepBetweenRows(above: Row, row: Row): number {
  const lowest = above.reduce((a, b) => (b.baseline > a.baseline ? b : a));
  const highest = row.reduce((a, b) => (b.baseline < a.baseline ? b : a));
  return stepBetween(lowest, highest);
}
