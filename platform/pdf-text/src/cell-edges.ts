import { hasFigures } from "./amounts.ts";
import { joined, type Piece, partsOf } from "./pieces.ts";
import type { Row } from "./table-columns.ts";
import { firstFrom } from "./text-places.ts";

/** In letter sizes: how exactly the cells of a column are aligned. */
const TOLERANCE = 0.05;
/** So many cells begin or end at a column's edge. */
const MIN_CELLS = 2;

/**
 * Cuts pieces that are several cells, which may stand as close as words do. They were drawn apart, and are aligned
 * with cells of other rows.
 */
export function withCellsApart(rows: readonly Row[]): Row[] {
  const pieces = rows.flat();
  if (!pieces.some(({ parts }) => parts)) return [...rows];
  const parts = pieces.flatMap(partsOf);
  const cellStarts = sorted(pieces.map(({ left }) => left));
  const [starts, ends] = [
    sorted(parts.map(({ left }) => left)),
    sorted(parts.map(({ right }) => right)),
  ];
  const areApart = (before: Piece, next: Piece) => {
    if (before.font !== next.font) return false;
    if (isEdge(cellStarts, next.left, next.size)) return true;
    // The words of a text may be aligned with others by chance.
    if (!hasFigures([before, next])) return false;
    return (
      isEdge(starts, next.left, next.size) ||
      isEdge(ends, before.right, next.size) ||
      isEdge(ends, next.right, next.size)
    );
  };
  return rows.map((row) => row.flatMap((piece) => cutWhere(piece, areApart)));
}

const sorted = (numbers: readonly number[]) => numbers.toSorted((a, b) => a - b);

function isEdge(edges: readonly number[], x: number, size: number): boolean {
  const first = firstFrom(edges, x - TOLERANCE * size, (edge) => edge);
  return edges[first + MIN_CELLS]! <= x + TOLERANCE * size;
}

function cutWhere(piece: Piece, areApart: (before: Piece, next: Piece) => boolean): Piece[] {
  const cells: Piece[][] = [];
  for (const part of partsOf(piece)) {
    const cell = cells.at(-1);
    if (cell && !areApart(cell.at(-1)!, part)) cell.push(part);
    else cells.push([part]);
  }
  return cells.length === 1 ? [piece] : cells.map(joined);
}
