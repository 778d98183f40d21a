import { isTotalBelow } from "./amounts.ts";
import { endsSentence, isFull, type Line, MAX_LINE_STEP, type Piece, readsOn } from "./pieces.ts";
import { PlacedLine } from "./placed-line.ts";

/** Vertically stacked pieces that are read in sequence: a paragraph, or a table's cell. */
export type Cell = Piece[];

/** How many lines up the piece above another is looked for; other cells' lines may lie between. */
const LINES_SEARCHED = 3;

/** Stacks the pieces of a region into cells, ordered by their first lines. */
export function cellsOf(lines: readonly Line[]): Cell[] {
  const drawn = lines.flat().sort((a, b) => a.first - b.first);
  const drawnAfter = new Map(drawn.map((piece, index) => [piece, drawn[index + 1]]));
  const alone = piecesAlone(lines);
  const placed = lines.map((line) => new PlacedLine(line));
  const cells: Cell[] = [];
  const byLastPiece = new Map<Piece, Cell>();
  /** The cells that have no neighbour beside any of their pieces. */
  const paragraphs = new Set<Cell>();
  for (const [index, line] of lines.entries()) {
    const earlier = placed.slice(Math.max(0, index - LINES_SEARCHED), index);
    const aboves = line.map((piece) => pieceAbove(piece, placed[index]!, earlier));
    const isWrapped = isWrappedLine(line, aboves);
    const isOfForm = line.some(({ entry }) => entry);
    for (const [place, piece] of line.entries()) {
      const above = aboves[place];
      const open = above && byLastPiece.get(above);
      const isDrawnNext = above !== undefined && drawnAfter.get(above) === piece;
      const isAlone = alone.has(piece);
      const isParagraph = open !== undefined && paragraphs.has(open);
      const next = place === 0 ? line[1] : undefined;
      const surroundings = { isOfForm, next, isAlone, isDrawnNext, isWrapped, isParagraph };
      const cell = open && continues(open, piece, surroundings) ? open : [];
      if (cell === open) byLastPiece.delete(above!);
      else {
        cells.push(cell);
        paragraphs.add(cell);
      }
      if (!isAlone) paragraphs.delete(cell);
      cell.push(piece);
      byLastPiece.set(piece, cell);
    }
  }
  return cells;
}

/** The pieces that have no neighbour beside them, even half a line higher or lower. */
function piecesAlone(lines: readonly Line[]): Set<Piece> {
  const isAlone = (piece: Piece, index: number) =>
    [...(lines[index - 1] ?? []), ...(lines[index + 1] ?? [])].every(
      (other) =>
        overlap(piece, other) ||
        Math.abs(other.baseline - piece.baseline) > 0.75 * Math.min(piece.size, other.size),
    );
  return new Set(
    lines.flatMap((line, index) => (line.length === 1 && isAlone(line[0]!, index) ? line : [])),
  );
}

/** The one piece that stands directly above this one, and above no other of its line. */
function pieceAbove(
  piece: Piece,
  line: PlacedLine,
  earlier: readonly PlacedLine[],
): Piece | undefined {
  const piecesAbove = (one: PlacedLine) =>
    one
      .between(piece.left, piece.right)
      .filter(({ baseline }) => piece.baseline - baseline > 0.5 * piece.size);
  let nearest: Piece[] = [];
  for (let at = earlier.length - 1; at >= 0 && nearest.length === 0; at--)
    nearest = piecesAbove(earlier[at]!);
  const [above, second] = nearest;
  if (!above || second) return;
  if (line.between(above.left, above.right).some((other) => other !== piece)) return;
  const size = Math.max(above.size, piece.size);
  const step = piece.baseline - above.baseline;
  if (piece.entry || above.entry)
    return step < 2.5 * size && isLabelOf(above, piece, line.pieces) ? above : undefined;
  return step < MAX_LINE_STEP * size && Math.abs(above.size - piece.size) < 0.15 * size
    ? above
    : undefined;
}

/** A form's field has its label above it when it has none before it. */
function isLabelOf(above: Piece, piece: Piece, line: Line): boolean {
  return (
    !above.entry &&
    piece.entry === "value" &&
    line.every((one) => one.entry || one.left > piece.left)
  );
}

/** Whether one stands above the other. */
export function overlap(
  a: Pick<Piece, "left" | "right">,
  b: Pick<Piece, "left" | "right">,
): boolean {
  return a.left < b.right && b.left < a.right;
}

/** Whether a line carries on the cells above it, judging by its words, or begins a row of its own. */
export function isWrappedLine(line: Line, aboves: readonly (Piece | undefined)[]): boolean {
  const wrapped = line.filter((piece, place) => {
    const above = aboves[place];
    return above && (piece.entry || (readsOn(above, piece) && hasSeveralWords(above)));
  });
  return wrapped.length > line.length / 2 && wrapped[0] === line[0];
}

function hasSeveralWords({ text, left, right, size }: Piece): boolean {
  return text.includes(" ") || right - left > 8 * size;
}

interface Surroundings {
  /** Its line has fields of a form. */
  isOfForm: boolean;
  /** The piece after it, if it is the first of its line. */
  next: Piece | undefined;
  isAlone: boolean;
  /** The piece was drawn right after the last one of the cell, as the lines of one cell are. */
  isDrawnNext: boolean;
  isWrapped: boolean;
  /** None of the cell's pieces has a neighbour beside it. */
  isParagraph: boolean;
}

function continues(cell: Cell, piece: Piece, surroundings: Surroundings): boolean {
  const { isOfForm, next, isAlone, isDrawnNext, isWrapped, isParagraph } = surroundings;
  // Beside a form's field a new label begins.
  if (isOfForm) return piece.entry !== undefined;
  const above = cell.at(-1)!;
  if (isAlone) {
    const isLower = (isDrawnNext || isWrapped) && !isTotalBelow(above, piece);
    const staysInCell = isLower && !reachesOut(above, piece);
    return (isParagraph || staysInCell) && !beginsParagraph(cell, piece);
  }
  if (isParagraph && next) {
    // Either the text before a table, or the upper lines of a cell that is aligned at its bottom.
    const fits = cell.every(({ right }) => right < next.left);
    const runsOn = readsOn(above, piece) || isFull(above, piece, next.left);
    return isDrawnNext && fits && runsOn && !endsSentence(above) && !reachesOut(piece, above);
  }
  return isDrawnNext || isWrapped;
}

/** Whether a piece starts well to the left of another, without being centred or right-aligned with it. */
export function reachesOut(other: Piece, { left, right, size }: Piece): boolean {
  const [before, after] = [other.left - left, right - other.right];
  return before > 3 * size && Math.abs(after) > size / 2 && Math.abs(before - after) > size;
}

const LIST_ITEM = /^(?:[•◦▪‣●○·–—\uE000-\uF8FF-]|\(?(?:\d{1,3}|\p{L}|[ivxlc]+)[.)])\s+\S/iu;

/**
 * A paragraph begins with a list's mark, an indent, or after a full stop where the line stops short or the next one
 * is farther away than the last.
 */
function beginsParagraph(cell: Cell, piece: Piece): boolean {
  const above = cell.at(-1)!;
  const step = above.baseline - (cell.at(-2)?.baseline ?? -Infinity);
  const isFartherBelow = piece.baseline - above.baseline > 1.2 * step;
  const edge = Math.max(...[...cell.slice(-5), piece].map(({ right }) => right));
  const stopsShort = above.right < edge - 4 * above.size;
  const isIndented = cell.length > 1 && piece.left > above.left + piece.size;
  return (
    LIST_ITEM.test(piece.text) ||
    (isIndented && !readsOn(above, piece)) ||
    ((stopsShort || isFartherBelow) && endsSentence(above))
  );
}
