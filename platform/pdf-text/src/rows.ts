import { withRowsApart } from "./cell-edges.ts";
import { type Cell, cellsOf, isWrappedLine } from "./cells.ts";
import { type Line, linesOfPieces, type Piece } from "./pieces.ts";
import { withSpacesClosed } from "./spaces.ts";

/** Cells that stand side by side. A paragraph is a row of one cell. */
interface Row {
  cells: Cell[];
  /** The baselines of its first and last line. */
  top: number;
  bottom: number;
  size: number;
}

/** What stands side by side in a row, from the left; each stack is read line by line. */
export type Stacks = Piece[][];

/** The paragraphs and rows that lines are, judging by where their texts stand, each in reading order. */
export function rowsOf(lines: readonly Line[]): Stacks[] {
  const rows = sideBySide(cellsOf(withRowsApart(withSpacesClosed(lines))));
  return rows
    .flatMap((row, index) => takenApart(row, [rows[index - 1], rows[index + 1]]))
    .map(inReadingOrder);
}

function sideBySide(cells: readonly Cell[]): Row[] {
  const rows: Row[] = [];
  for (const cell of cells) {
    const { baseline: top, size } = cell[0]!;
    const bottom = cell.at(-1)!.baseline;
    // Much larger letters are a stamp or a title, and would tie the rows beside them together.
    const row = rows
      .slice(-2)
      .findLast(
        (row) =>
          top - row.bottom < 0.75 * Math.min(size, row.size) &&
          Math.max(size / row.size, row.size / size) < 2,
      );
    if (row) {
      row.cells.push(cell);
      row.bottom = Math.max(row.bottom, bottom);
    } else rows.push({ cells: [cell], top, bottom, size });
  }
  return rows;
}

/** Column by column from the left; cells that lie above each other are read line by line. */
function inReadingOrder(cells: readonly Cell[]): Stacks {
  const spans = cells.map((cell) => ({
    cell,
    left: Math.min(...cell.map(({ left }) => left)),
    right: Math.max(...cell.map(({ right }) => right)),
  }));
  const columns: Piece[][] = [];
  let edge = -Infinity;
  for (const { cell, left, right } of spans.sort((a, b) => a.left - b.left)) {
    if (left >= edge) columns.push([]);
    columns.at(-1)!.push(...cell);
    edge = Math.max(edge, right);
  }
  return columns.map((column) => linesOfPieces(column).flat());
}

/** The number of row-like lines from which they count as a table, whatever surrounds them. */
const SURELY_A_TABLE = 5;

/**
 * Splits a row into its real rows. A table that is drawn column by column arrives as one row of
 * tall cells, and a cell that spans several rows merges them.
 */
function takenApart(row: Row, neighbours: readonly (Row | undefined)[]): Cell[][] {
  if (row.cells.length === 1 || row.bottom - row.top < row.size / 2) return [row.cells];
  const above = new Map(
    row.cells.flatMap((cell) => cell.map((piece, at) => [piece, cell[at - 1]])),
  );
  const lines = linesOfPieces(row.cells.flat()).filter((line) => line.length > 1);
  const alike = lines.slice(1).filter(
    (line) =>
      !isWrappedLine(
        line,
        line.map((piece) => above.get(piece)),
      ),
  );
  const isInTable = neighbours.some(
    (other) =>
      other &&
      other.cells.length > 1 &&
      Math.max(other.top - row.bottom, row.top - other.bottom) < 3 * row.size,
  );
  const isTable =
    alike.length >= SURELY_A_TABLE || (!isInTable && alike.length > (lines.length - 1) / 2);
  const starts = alike
    .filter(
      (line) =>
        isTable || line.filter((piece) => !above.get(piece)).length > Math.max(1, line.length / 2),
    )
    .map(([piece]) => piece!.baseline - 0.45 * piece!.size);
  const rows = Array.from({ length: starts.length + 1 }, (): Cell[] => []);
  for (const cell of row.cells) {
    const parts = Map.groupBy(
      cell,
      ({ baseline }) => starts.findLastIndex((y) => y <= baseline) + 1,
    );
    for (const [index, part] of parts) rows[index]!.push(part);
  }
  return rows.filter((cells) => cells.length > 0);
}
