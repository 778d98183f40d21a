import { isAmount } from "./amounts.ts";
import { rowText } from "./block-text.ts";
import { type Grid, type GridCell, reachesOver } from "./grid.ts";
import { type Filled, headingCount } from "./known-headings.ts";
import { linesOfPieces, type Piece } from "./pieces.ts";
import { rowsOf } from "./rows.ts";
import type { Cells } from "./table-columns.ts";
import type { TableRow } from "./tables.ts";
import { firstFrom } from "./text-places.ts";

/** A row of a table whose cells are known. `row` isn't set for a title, which has one cell over all columns. */
export interface KnownRow {
  pieces: readonly Piece[];
  row: TableRow | undefined;
}

/** If all cells of a box have so many lines, these are rows. */
const LEAST_ROWS = 3;

/** The rows of a table that have text. All `texts` are in its cells. */
export function knownRows({ edges, tops, isForm }: Grid, texts: readonly Piece[]): KnownRow[] {
  const isTagged = tops.length === 0;
  const pieces = isTagged ? texts : withLinesApart(texts, tops);
  const bands = [...Map.groupBy(pieces, ({ cell }) => cell!.row)].sort(([a], [b]) => a - b);
  const rows = bands.flatMap(([, own]) => (isTagged ? [filledIn(own)] : rowsIn(own)));
  if (isForm) return rows.map((row) => formRow(row, edges));
  // Double lines leave narrow columns that never have text.
  const filled = new Set(pieces.map(({ cell }) => cell!.column));
  const columns = edges
    .slice(1)
    .flatMap((right, at) => (filled.has(at) ? { left: edges[at]!, right, at } : []));
  const isTitle = (row: readonly Filled[]) =>
    row.length === 1 && columns.every(({ at }) => reachesOver(row[0]!.cell, at));
  const first = rows.findIndex((row) => !isTitle(row));
  const end = first < 0 ? 0 : first + headingCount(rows.slice(first), columns.length, isTagged);
  const above = rows.slice(0, end).flatMap((row) => (isTitle(row) ? [] : row));
  const headings: Cells = columns.map(({ at }) =>
    above.flatMap(({ cell, pieces: own }) => (reachesOver(cell, at) ? own : [])),
  );
  const text = above.length > 0 ? rowText(headings) : "";
  return rows.map((row, at) => {
    const cells = columns.map(
      (column) => row.find(({ cell }) => cell.column === column.at)?.pieces ?? [],
    );
    return {
      pieces: row.flatMap((one) => one.pieces),
      row: isTitle(row) ? undefined : { cells, headings: at < end ? "" : text, edges: columns },
    };
  });
}

/** A row of a form. Its boxes have no columns in common with those of other rows. */
function formRow(row: readonly Filled[], edges: readonly number[]): KnownRow {
  const cells = row.map(({ pieces }) => pieces);
  const own = row.map(({ cell }) => ({ left: edges[cell.column]!, right: edges[cell.columnEnd]! }));
  return {
    pieces: cells.flat(),
    row: row.length > 1 ? { cells, headings: "", edges: own } : undefined,
  };
}

/**
 * Gives the lines of a cell that reaches over several rows cells of their own, if each belongs to the row beside it: the
 * texts there were drawn between them, they are amounts, or they all stand in one row, and are no label.
 */
function withLinesApart(pieces: readonly Piece[], tops: readonly number[]): readonly Piece[] {
  const tall = pieces.filter(({ cell }) => cell!.rowEnd > cell!.row + 1);
  if (tall.length === 0) return pieces;
  const rowOf = ({ baseline, size }: Piece) =>
    Math.max(firstFrom(tops, baseline - 0.3 * size, (top) => top) - 1, 0);
  const turns = turnsOf(pieces);
  const several = new Set(
    Map.groupBy(tall, ({ cell }) => cell!)
      .entries()
      .filter(([cell, own]) => {
        const areApart = turns.get(cell)! > 1 || own.filter(isAmount).length > 1;
        return areApart || (cell.column > 0 && new Set(own.map(rowOf)).size === 1);
      })
      .map(([cell]) => cell),
  );
  const cells = new Map<string, GridCell>();
  return pieces.map((piece) => {
    const { cell } = piece;
    if (!cell || !several.has(cell)) return piece;
    const row = rowOf(piece);
    const key = `${row} ${cell.column}`;
    const own = cells.get(key) ?? { ...cell, row, rowEnd: row + 1 };
    cells.set(key, own);
    return { ...piece, cell: own };
  });
}

/** How often the drawing came to each cell. */
function turnsOf(pieces: readonly Piece[]): Map<GridCell, number> {
  const turns = new Map<GridCell, number>();
  let last: GridCell | undefined;
  for (const { cell } of pieces.toSorted((a, b) => a.first - b.first)) {
    if (cell !== last) turns.set(cell!, (turns.get(cell!) ?? 0) + 1);
    last = cell;
  }
  return turns;
}

/** The rows in a band of boxes: its lines, if they were drawn across the boxes, or if these have several amounts. */
function rowsIn(pieces: readonly Piece[]): Filled[][] {
  const cells = Map.groupBy(pieces, ({ cell }) => cell!);
  const isAcross = turnsOf(pieces)
    .values()
    .some((count) => count > 1);
  // "$0 –" goes on below.
  const isWhole = (piece: Piece) => isAmount(piece) && !/[-–]$/.test(piece.text);
  const hasSeveral = cells.values().some((own) => own.filter(isWhole).length > 1);
  const heights = new Set(cells.values().map((own) => linesOfPieces(own).length));
  const areAlike = cells.size > 1 && heights.size === 1 && Math.max(...heights) >= LEAST_ROWS;
  if (!isAcross && !hasSeveral && !areAlike) return [filledIn(pieces)];
  return rowsOf(linesOfPieces(pieces)).map((row) => filledIn(row.flat()));
}

function filledIn(pieces: readonly Piece[]): Filled[] {
  return Array.from(
    Map.groupBy(pieces, ({ cell }) => cell!),
    ([cell, own]) => ({ cell, pieces: linesOfPieces(own).flat() }),
  ).sort((a, b) => a.cell.column - b.cell.column);
}
