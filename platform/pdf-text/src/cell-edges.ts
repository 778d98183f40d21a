import { hasFigures, isEndOf, isHyphenOf, isMinusOf, mayBeOneAmount } from "./amounts.ts";
import { areTouching, type Line, type Piece, partsOf } from "./pieces.ts";
import { cutWhere, type Row } from "./table-columns.ts";
import { firstFrom } from "./text-places.ts";

/** In letter sizes: how exactly the cells of a column are aligned. */
const TOLERANCE = 0.05;
/** In letter sizes: the widest space within an amount, and the narrow one that is made for its thousands. */
const WIDEST_SPACE = 0.4;
const NARROW_SPACE = 0.21;
/** So many cells begin or end at a column's edge. */
const MIN_CELLS = 2;
/** In words. */
const LONGEST_HEADING = 4;

/**
 * Cuts pieces that are several cells, which may stand as close as words do. They were drawn apart, and are aligned
 * with cells of other rows.
 */
export function withCellsApart(rows: readonly Row[]): Row[] {
  const pieces = rows.flat();
  if (!pieces.some(({ parts }) => parts)) return [...rows];
  const parts = pieces.flatMap(partsOf);
  const isFigure = (piece: Piece) => hasFigures([piece]);
  const edgesOf = (of: readonly Piece[], side: "left" | "right") =>
    of.map((piece) => piece[side]).sort((a, b) => a - b);
  const [cellStarts, starts] = [edgesOf(pieces, "left"), edgesOf(parts, "left")];
  const [figureEnds, ends] = [edgesOf(parts.filter(isFigure), "right"), edgesOf(parts, "right")];
  const leading = new Set(parts.filter((part, at) => isThousands(part, parts[at + 1])));
  const ownEnds = edgesOf(
    parts.filter((part) => isFigure(part) && !leading.has(part)),
    "right",
  );
  const areApart = (before: Piece, next: Piece) => {
    if (areInOneCell(before, next)) return false;
    const { size } = next;
    if (leading.has(before))
      return next.left - before.right > NARROW_SPACE * size && isEdge(ownEnds, before.right, size);
    if (isEdge(cellStarts, next.left, size) || isEdge(figureEnds, before.right, size)) return true;
    const isGap = next.left - before.right >= WIDEST_SPACE * size;
    if (isGap && isEdge(starts, next.left, size) && isEdge(ends, before.right, size)) return true;
    // The words of a text may be aligned with other words by chance.
    if (!isFigure(before) && !isFigure(next))
      return !areTouching(before, next) && isEdge(figureEnds, next.right, size);
    return (
      isEdge(starts, next.left, size) ||
      isEdge(ends, before.right, size) ||
      isEdge(ends, next.right, size)
    );
  };
  return rows.map((row) => {
    const cells = row.flatMap((piece) => cutWhere(piece, areApart));
    return row.length === 1 && isSentence(cells) ? [...row] : cells;
  });
}

/** Whether the cells of a line without any wide gap are a text, whose words stand below a table's cells by chance. */
function isSentence(cells: readonly Piece[]): boolean {
  // A bare number is that of a table's row.
  if (hasFigures(cells.slice(-1)) || /^\d+$/.test(cells[0]!.text)) return false;
  const figures = cells.filter((cell) => hasFigures([cell]));
  const isLong = cells.some(
    ({ text }) => text.split(" ", LONGEST_HEADING + 1).length > LONGEST_HEADING,
  );
  return isLong && figures.length <= cells.length / 2;
}

/** Cuts lines with figures into their cells where two follow each other. Others may be running text. */
export function withRowsApart(lines: readonly Line[]): Line[] {
  const cut = withCellsApart(lines);
  const isRow = cut.map((line) => line.length > 1 && hasFigures(line.flatMap(partsOf)));
  return lines.map((line, at) =>
    isRow[at] && (isRow[at - 1] || isRow[at + 1]) ? [...cut[at]!] : line,
  );
}

/**
 * Whether parts surely aren't cells of their own, as the raised number of a note behind its amount, or an amount in
 * place of one that is struck out.
 */
function areInOneCell(before: Piece, next: Piece): boolean {
  const isRaised = Math.abs(before.size - next.size) > 0.15 * Math.max(before.size, next.size);
  const isSpace = !before.text.trim() || !next.text.trim();
  const isReplaced = before.isStruck && !next.isStruck && hasFigures([next]);
  const isEnd = next.left - before.right < WIDEST_SPACE * next.size && isEndOf(before, next);
  const isSign = isMinusOf(before, next) || isHyphenOf(before, next) || isEnd;
  return before.font !== next.font || isRaised || isSpace || isReplaced || isSign;
}

/** Whether a part seems to be the thousands of an amount that goes on behind a space, as "2 939,17". */
function isThousands(part: Piece, next: Piece | undefined): boolean {
  const gap = next && next.left - part.right;
  return (
    gap !== undefined && gap >= 0 && gap < WIDEST_SPACE * part.size && mayBeOneAmount(part, next!)
  );
}

function isEdge(edges: readonly number[], x: number, size: number): boolean {
  const first = firstFrom(edges, x - TOLERANCE * size, (edge) => edge);
  return edges[first + MIN_CELLS]! <= x + TOLERANCE * size;
}
