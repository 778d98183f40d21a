import { hasAmounts, hasDays } from "./amounts.ts";
import type { GridCell } from "./grid.ts";
import type { Piece } from "./pieces.ts";

/** What is in a cell, line by line. */
export interface Filled {
  cell: GridCell;
  pieces: readonly Piece[];
}

type Row = readonly Filled[];

/** A table has no more rows of headings. */
const MAX_HEADINGS = 5;

/**
 * How many rows of a table whose cells are known are headings: those that the file names so; or else the first ones with
 * another font or shade than all below; or else those above the first figures, if that is one row, or more whose cells
 * are merged.
 */
export function headingCount(rows: readonly Row[], columnCount: number, isTagged: boolean): number {
  // Double lines leave narrow columns before that of the labels.
  const labels = rows.reduce((least, [first]) => Math.min(least, first!.cell.column), Infinity);
  const named = rows.findIndex((row) =>
    row.some(({ cell }) => !cell.isHeading && cell.column > labels),
  );
  if (named > 0 && rows[0]!.some(({ cell }) => cell.isHeading)) return named;
  // Where a table goes on from the page before, its first rows aren't on this one.
  const isWhole = rows[0]?.[0]?.cell.row === 0;
  if (isTagged && !isWhole) return 0;
  // Merged headings reach into the next row, or stand above several that have nothing above the labels.
  const goesOn = ([first]: Row, above: readonly Row[]) =>
    first!.cell.column > labels ||
    above.some((row) => row.some(({ cell }) => cell.rowEnd > first!.cell.row));
  const texts = rows.map((row) => row.map(({ pieces }) => pieces[0]!));
  const haveFigures = (at: number) => hasFigures(rows[at], labels) || hasDays(texts, at);
  const [top, next] = rows;
  const isMerged = hasMerged(top) && next && goesOn(next, [top!]);
  let count = firstOther(rows, labels) || Number(!haveFigures(0) && (isMerged || haveFigures(1)));
  if (isTagged && columnCount > 2 && !haveFigures(0)) count ||= 1;
  while (
    count > 0 &&
    count < MAX_HEADINGS &&
    rows[count + 1] &&
    !haveFigures(count) &&
    goesOn(rows[count]!, rows.slice(0, count))
  )
    count++;
  return count;
}

const hasMerged = (row: Row = []): boolean =>
  row.some(({ cell }) => cell.columnEnd > cell.column + 1);

/**
 * The first row with another look than the rows above it, if none below looks like those. It is no more than a total if
 * there are amounts above it. Those of headings, such as quantities, are in the first of several rows, or below merged
 * cells there.
 */
function firstOther(rows: readonly Row[], labels: number): number {
  const looks = rows.map(lookOf);
  const other = looks.findIndex((look) => look !== looks[0]);
  if (other < 0 || other > MAX_HEADINGS || looks.slice(other + 1).includes(looks[0]!)) return 0;
  const start = hasMerged(rows[0]) ? 2 : Number(rows.length > 2);
  const above = rows.slice(start, other);
  return above.some((row) => hasAmounts(valuesIn(row, labels))) ? 0 : other;
}

/** The font and shade of a row. Labels may have their own. */
function lookOf(row: Row): string {
  const { cell, pieces } = row[1] ?? row[0]!;
  return `${pieces[0]!.font} ${cell.shade}`;
}

/** Whether a row has figures beside its label. Those of years may be headings. */
function hasFigures(row: Row = [], labels: number): boolean {
  const values = valuesIn(row, labels);
  return hasAmounts(values) || values.some(({ text }) => /^\d.*\p{L}/u.test(text));
}

/** The first lines of the cells beside a row's label. */
const valuesIn = (row: Row, labels: number): Piece[] =>
  row.flatMap(({ cell, pieces: [piece] }) => (cell.column > labels ? piece! : []));
