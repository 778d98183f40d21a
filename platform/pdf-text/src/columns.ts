import {
  endsSentence,
  isFull,
  type Line,
  linesOfPieces,
  MAX_ROW_STEP,
  type Piece,
  readsOn,
  stepBetween,
} from "./pieces.ts";
import { withSpacesClosed } from "./spaces.ts";

/** An upright strip without text that runs through the lines from `start` to before `end`. */
interface Gutter {
  /** Where the text to its right begins. */
  x: number;
  start: number;
  end: number;
}

/** A column has most of its lines begin at its edge, so only the edges with most lines are looked at. */
const MAX_EDGES = 100;
/** The fewest lines that make a column. */
const MIN_LINES = 3;
/** In letter sizes: the narrowest gutter. */
const MIN_GUTTER_WIDTH = 0.6;

/**
 * Divides a page into regions that are read one after the other, each from the top down. Columns of
 * prose become regions of their own; the columns of a table stay together.
 */
export function regionsOf(pieces: readonly Piece[]): Line[][] {
  const lines = linesOfPieces(pieces);
  for (const { x, start, end } of guttersIn(lines)) {
    const beside = lines.slice(start, end);
    const left = beside.map((line) => line.filter((piece) => piece.left < x));
    const right = beside.map((line) => line.filter((piece) => piece.left >= x));
    if (!areColumns(left, right, x)) continue;
    // What stands above may run on into the first column, so the two stay together.
    const parts = [[...lines.slice(0, start), ...left], right, lines.slice(end)];
    return parts.flatMap((part) => regionsOf(part.flat()));
  }
  return lines.length > 0 ? [lines] : [];
}

function* guttersIn(lines: readonly Line[]): Generator<Gutter> {
  const byEdge = Map.groupBy(lines.flat(), ({ left }) => Math.round(left / 2));
  const edges = [...byEdge]
    .filter(([, pieces]) => pieces.length >= MIN_LINES - 1)
    .sort(([, a], [, b]) => b.length - a.length)
    .slice(0, MAX_EDGES);
  for (const [step, [first]] of edges.sort(([a], [b]) => a - b)) {
    // The lines of a column don't begin at exactly the same place.
    const x = 2 * step - 2;
    const isCrossing = ({ left, right }: Piece) =>
      left < x && right > x + 2 - MIN_GUTTER_WIDTH * first!.size;
    const isBeginning = ({ left }: Piece) => left >= x && left < x + 4;
    let start = 0;
    for (let index = 0; index <= lines.length; index++) {
      const isCrossed = lines[index]?.some(isCrossing) ?? true;
      if (!isCrossed && stepTo(lines, index) < MAX_ROW_STEP) continue;
      const beside = lines.slice(start, index);
      const beginning = beside.filter((line) => line.some(isBeginning));
      if (beside.length >= MIN_LINES && beginning.length >= MIN_LINES - 1)
        yield trimmed({ x, start, end: index }, lines);
      start = isCrossed ? index + 1 : index;
    }
  }
}

/** How far a line lies below the one before it; the first one belongs to what follows. */
function stepTo(lines: readonly Line[], index: number): number {
  return index > 0 ? stepBetween(lines[index - 1]![0]!, lines[index]![0]!) : 0;
}

/** Leaves out a last line that stands apart: a footer, or the heading of what follows the columns. */
function trimmed(gutter: Gutter, lines: readonly Line[]): Gutter {
  return stepTo(lines, gutter.end - 1) > 2 ? { ...gutter, end: gutter.end - 1 } : gutter;
}

/**
 * Whether the two sides of a gutter are separate columns. Each side has an entry for every line. A
 * table with running text in its cells looks like columns, but is drawn row by row.
 */
function areColumns(left: readonly Line[], right: readonly Line[], x: number): boolean {
  // In justified text, a line with few words has gaps as wide as those between cells.
  const before = withSpacesClosed(left).map((line) => line.at(-1));
  const after = withSpacesClosed(right).map(([piece]) =>
    piece && piece.left < x + 4 * piece.size ? piece : undefined,
  );
  const counts = [before, after].map((side) => side.filter(Boolean).length);
  if (Math.min(...counts) < MIN_LINES) return false;
  const pairs = before.flatMap((piece, index) => (piece && after[index] ? index : []));
  const { isApart, turns } = drawingOf([...left, ...right].flat(), x);
  const [wrappedBefore, wrappedAfter] = [wrappedLines(before), wrappedLines(after)];
  const proseSides = [wrappedBefore, wrappedAfter].filter((wrapped, side) => {
    const isMuch = ({ size }: Set<number>) => size >= 0.35 * counts[side]!;
    if (isMuch(wrapped)) return true;
    // Many lines of German prose begin with a noun. In a list, all of them begin with a capital letter.
    return isApart && wrapped.size > 0 && isMuch(wrappedLines([before, after][side]!, mayReadOn));
  }).length;
  if (proseSides === 2) return isApart || turns > 1.5 * pairs.length;
  if (!isApart || pairs.length > 0.9 * Math.max(...counts)) return false;
  if (pairs.length < 0.5 * Math.min(...counts)) return true;
  // In a table, the cells of a row begin together.
  const outOfStep = pairs.filter((index) => wrappedBefore.has(index) !== wrappedAfter.has(index));
  return proseSides === 1 && outOfStep.length > pairs.length / 2;
}

/** The narrowest column of prose, in letter sizes. */
const MIN_PROSE_WIDTH = 9;
/** The dots that lead to a page number in an index. */
const LEADER = /(?:\. ?){4}/;

const mayReadOn = (above: Piece) => !endsSentence(above);

/** The places of the lines that carry on the running text of the line above them. */
function wrappedLines(side: readonly (Piece | undefined)[], isNext = readsOn): Set<number> {
  const edges = side.flatMap((piece) => piece?.right ?? []).sort((a, b) => a - b);
  const edge = edges[Math.floor(0.9 * (edges.length - 1))]!;
  const wrapped = new Set<number>();
  let above: Piece | undefined;
  for (const [index, piece] of side.entries()) {
    if (!piece) continue;
    if (above && above.right - above.left > MIN_PROSE_WIDTH * above.size) {
      const runsOn = isNext(above, piece) || LEADER.test(above.text);
      if (runsOn && isFull(above, piece, edge)) wrapped.add(index);
    }
    above = piece;
  }
  return wrapped;
}

/** What stands on one side of a gutter: how many pieces, and how many of them are drawn in one go at most. */
interface Side {
  count: number;
  longest: number;
}

/** How often the drawing changes sides of a gutter, and whether most of each side is drawn in one go. */
function drawingOf(pieces: readonly Piece[], x: number) {
  const sides: [Side, Side] = [
    { count: 0, longest: 0 },
    { count: 0, longest: 0 },
  ];
  let turns = -1;
  let streak = 0;
  let last: Side | undefined;
  for (const { left } of pieces.toSorted((a, b) => a.first - b.first)) {
    const side = left < x ? sides[0] : sides[1];
    if (side !== last) [turns, streak, last] = [turns + 1, 0, side];
    side.count++;
    side.longest = Math.max(side.longest, ++streak);
  }
  return { turns, isApart: sides.every(({ count, longest }) => longest > 0.7 * count) };
}
