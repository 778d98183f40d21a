import { isAmount } from "./amounts.ts";
import { textOfPieces } from "./block-text.ts";
import { areSideBySide } from "./gutters.ts";
import { joined, type Piece, partsOf, WIDE_GAP } from "./pieces.ts";

/** What stands in each column of a row, from the left. An empty cell has no pieces. */
export type Cells = readonly (readonly Piece[])[];

/** The pieces of a row in reading order. */
export type Row = readonly Piece[];

/** An upright strip in which cells stand below each other. */
export interface Column {
  left: number;
  right: number;
  /** The rows that have something in it. */
  rows: Set<number>;
  /** What stands in it below the headings. */
  cells: Piece[];
}

/** No printed table has more. */
export const MAX_COLUMNS = 100;
/** In letter sizes: how far a cell reaches into its column at least, and the narrowest gap between two. */
const MIN_OVERLAP = 0.1;
const MIN_GAP = 0.4;
/** In letter sizes: how exactly a heading is in line with its column. */
const ALIGNED = 0.5;
/** A text below a table may seem to have columns of its own. So small a share of the rows makes none. */
const RARE = 0.1;
/** Labels often have no heading. Compared with amounts that have none, so much is missing then. */
const UNNAMED_TEXTS = 0.5;

/**
 * The columns that rows and the lines of their headings have in common, as what stands above each, and a function that
 * sorts a row into them. Its pieces keep their order: where they would have to change places it returns undefined.
 */
export function inColumns(
  lines: readonly Row[],
  rows: readonly Row[],
): { headings: Cells; cellsIn: (row: Row) => Cells | undefined } {
  const { columns: below } = columnsIn(rows, 0);
  const parts = new Map(lines.flat().map((piece) => [piece, headingsIn([piece], below)]));
  const withHeadingsApart = (row: Row) => row.flatMap((piece) => parts.get(piece) ?? piece);
  const apart = [...lines.map(withHeadingsApart), ...rows];
  const { columns: found, wide } = columnsIn(apart, lines.length);
  const cut = new Map(
    wide.map((piece) => [piece, cutAtGaps(piece).flatMap((part) => cutAtBorders(part, found))]),
  );
  const withAllApart = (row: Row) =>
    withHeadingsApart(row).flatMap((piece) => cut.get(piece) ?? piece);
  const parted = [...lines, ...rows].map(withAllApart);
  const strips = wide.length > 0 ? columnsIn(parted, lines.length).columns : found;
  const columns =
    lines.length > 0 ? withSidesJoined(strips, lines.length) : withWordsJoined(strips);
  return {
    headings: headingsOf(parted.slice(0, lines.length), columns),
    cellsIn: (row) => cellsOf(withAllApart(row), columns),
  };
}

/** Where the columns of rows without headings are, from the left. */
export function columnsOf(rows: readonly Row[]): Column[] {
  const { columns } = columnsIn(rows, 0);
  return columns.filter((column) => column.rows.size > rows.length * RARE);
}

/** The headings of a row: they may stand as close as words do if each is in line with a column. */
export function headingsIn(row: Row, columns: readonly Column[]): Row {
  return row
    .flatMap((piece) => cutAtGaps(piece, undefined, WIDE_GAP))
    .flatMap((text) => {
      const below = columns.filter((column) => touches(text, column));
      const parts = cutAtBorders(text, below);
      const areInLine =
        parts.length === below.length && parts.every((part, at) => isInLine(part, below[at]!));
      return areInLine ? parts : text;
    });
}

/** Cuts a piece between parts that stand in one column each. */
function cutAtBorders(piece: Piece, columns: readonly Column[]): Piece[] {
  const columnOf = (part: Piece) => {
    const touched = columns.filter((one) => touches(part, one));
    const [column, ...others] =
      touched.length > 1 ? touched.filter((one) => isInLine(part, one)) : touched;
    return others.length === 0 ? column : undefined;
  };
  return cutWhere(piece, (before, next) => {
    const [one, other] = [columnOf(before), columnOf(next)];
    return one !== undefined && other !== undefined && one !== other;
  });
}

/** The columns of the rows from the left, and the pieces that reach over several of them. */
function columnsIn(rows: readonly Row[], headingCount: number) {
  let columns: Column[] = [];
  const wide: Piece[] = [];
  const headings = mainHeadings(rows.slice(0, headingCount));
  const pieces = rows.flatMap((row, index) => {
    // "Year" may stand above the gap between two columns.
    const isAbove = index < headingCount && row !== headings;
    return row.map((piece) => ({ piece, index, isAbove, width: piece.right - piece.left }));
  });
  // The narrowest come first, as a wide one may reach over several columns.
  pieces.sort((a, b) => Number(a.isAbove) - Number(b.isAbove) || a.width - b.width);
  for (const { piece, index, isAbove } of pieces) {
    const touched = columns.filter((column) => touches(piece, column));
    if (areSideBySide(touched)) wide.push(piece);
    else if (!isAbove) {
      const column = touched.length > 0 ? touched.reduce(united) : newColumn(piece);
      column.left = Math.min(column.left, piece.left);
      column.right = Math.max(column.right, piece.right);
      column.rows.add(index);
      if (index >= headingCount) column.cells.push(piece);
      if (touched.length !== 1)
        columns = columns.filter((one) => !touched.includes(one)).concat(column);
    }
    if (columns.length > MAX_COLUMNS) return { columns: [], wide: [] };
  }
  columns.sort((a, b) => a.left - b.left);
  const reachesOver = (piece: Piece) =>
    columns.filter((column) => touches(piece, column)).length > 1;
  return { columns, wide: wide.filter(reachesOver) };
}

/** The row that has the most headings. Those above others don't tell where a column is. */
function mainHeadings(rows: readonly Row[]): Row | undefined {
  const most = rows.reduce((count, { length }) => Math.max(count, length), 0);
  return rows.findLast(({ length }) => length === most);
}

function newColumn({ left, right }: Piece): Column {
  return { left, right, rows: new Set(), cells: [] };
}

function touches(piece: Piece, column: Column): boolean {
  return commonWidth(piece, column) > MIN_OVERLAP * piece.size;
}

/** Whether a text begins or ends where a column does, or has the same middle. */
function isInLine({ left, right, size }: Piece, column: Column): boolean {
  const [before, after] = [left - column.left, right - column.right];
  return [before, after, (before + after) / 2].some((one) => Math.abs(one) < ALIGNED * size);
}

/** Whether a text stands above a column rather than beside it, where it may reach a little over its edge. */
export function isAbove(text: Piece, column: Column): boolean {
  const width = Math.min(text.right - text.left, column.right - column.left);
  return commonWidth(text, column) > width / 2;
}

/** Negative if there is a gap between the two. */
function commonWidth(piece: Piece, { left, right }: Column): number {
  return Math.min(piece.right, right) - Math.max(piece.left, left);
}

function united(one: Column, other: Column): Column {
  return {
    left: Math.min(one.left, other.left),
    right: Math.max(one.right, other.right),
    rows: one.rows.union(other.rows),
    cells: [...one.cells, ...other.cells],
  };
}

/**
 * Joins a strip with the one before it where no row has something in both, and one has a single text in words.
 * Where no headings are known, they are among the rows, and may be aligned to another side than what is below them.
 */
function withWordsJoined(columns: readonly Column[]): Column[] {
  const joined: Column[] = [];
  for (const column of columns) {
    const before = joined.at(-1);
    const isPart = (one: Column) => one.rows.size === 1 && !hasOwnFigures(one);
    if (
      before &&
      ([before, column].some(isPart) || areTextsBeforeFigures([before, column])) &&
      !areSideBySide([before, column])
    )
      joined[joined.length - 1] = united(before, column);
    else joined.push(column);
  }
  return joined;
}

/**
 * Joins the parts of columns whose heading and cells are aligned to different sides, so that none stands above the
 * other, or which mix texts at the left with amounts at the right. A heading alone between two others may belong to
 * either, so the columns are joined in the way that leaves the fewest of them incomplete.
 */
function withSidesJoined(columns: readonly Column[], headingCount: number): Column[] {
  /** The best way to join the columns before each place. */
  const ways: { missing: number; joined: Column[] }[] = [{ missing: 0, joined: [] }];
  for (const last of columns.keys()) {
    let best = { missing: Infinity, joined: [] as Column[] };
    for (let first = last; first >= 0; first--) {
      const parts = columns.slice(first, last + 1);
      if (areSideBySide(parts)) break;
      const { missing, joined } = ways[first]!;
      const all = missing + missingIn(parts, headingCount, columns[last + 1]);
      if (all < best.missing) best = { missing: all, joined: [...joined, parts.reduce(united)] };
    }
    ways.push(best);
  }
  return ways.at(-1)!.joined;
}

/** How much is missing in a column with these parts: 1 if it is its heading, its cells, or room for both. */
function missingIn(parts: readonly Column[], headingCount: number, next?: Column): number {
  const heading = parts.find(({ rows }) => rows.values().some((row) => row < headingCount));
  const cells = parts.flatMap((part) => part.cells);
  const areSides = areTextsBeforeFigures(parts);
  if (!heading) {
    if (parts.length > 1 && !areSides) return Infinity;
    return cells.some(beginsWithFigure) ? 1 : UNNAMED_TEXTS;
  }
  const [first] = parts as [Column];
  const isAtSide = heading === first || (areSides && heading === parts.at(-1));
  return cells.length > 0 && (isAtSide || isInMiddle(heading, first, next)) ? 0 : 1;
}

/** Whether strips are the sides of a column with amounts at the right, where few rows have a text at the left instead. */
function areTextsBeforeFigures(parts: readonly Column[]): boolean {
  const [texts, figures] = [parts.slice(0, -1), parts.at(-1)!];
  const count = texts.reduce((sum, { rows }) => sum + rows.size, 0);
  return (
    texts.length > 0 &&
    count <= figures.rows.size / 2 &&
    hasOwnFigures(figures) &&
    !texts.some(hasOwnFigures)
  );
}

function hasOwnFigures({ cells }: Column): boolean {
  return cells.some(beginsWithFigure);
}

/** Whether a heading may stand in the middle of a column whose cells begin at the left, before the next column. */
function isInMiddle(heading: Column, { left, cells }: Column, next: Column | undefined): boolean {
  const right = heading.right + heading.left - left;
  return cells.every((cell) => cell.left < left + 1) && right < (next?.left ?? Infinity);
}

/** As amounts do, and also years, dates and "10 years". */
function beginsWithFigure(cell: Piece): boolean {
  return isAmount(cell) || /^\d/.test(cell.text);
}

function cellsOf(row: Row, columns: readonly Column[]): Cells | undefined {
  const cells = columns.map((): Piece[] => []);
  let last = 0;
  for (const piece of row) {
    const overlaps = columns.map((column) => commonWidth(piece, column));
    const place = overlaps.indexOf(Math.max(...overlaps));
    if (place < last) return undefined;
    cells[place]?.push(piece);
    last = place;
  }
  return cells;
}

/** What stands above each column. A heading may reach over several; one above the gap between two may be of any. */
function headingsOf(rows: readonly Row[], columns: readonly Column[]): Cells {
  const headings = columns.map((): Piece[] => []);
  for (const piece of rows.flat()) {
    for (const [place, column] of columns.entries())
      if (isAbove(piece, column)) headings[place]!.push(piece);
  }
  const most = Math.max(...rows.map(({ length }) => length));
  const main = rows.findIndex(({ length }) => length === most);
  const shared = rows.slice(0, main).flat();
  const names = headings.map((cell) =>
    textOfPieces(cell.filter((piece) => !shared.includes(piece))),
  );
  return headings.map((cell, place) => {
    // Columns with the same name are told apart by the headings above, each of which has one of them.
    const alike = names.flatMap((name, at) => (name === names[place] ? at : []));
    const isUnclear = names[place] && alike.length > 1;
    if (!isUnclear || shared.length === 0 || shared.includes(cell[0]!)) return cell;
    if (shared.length === alike.length) return [shared[alike.indexOf(place)]!, ...cell];
    const column = columns[place]!;
    const nearest = leastOf(shared, (piece) => distanceOf(piece, column, column));
    const mostCentred = leastOf(shared, (piece) => {
      const isOther = (at: number) =>
        headings[at]!.some((one) => one !== piece && shared.includes(one));
      return distanceFromMiddle(piece, columns, place, isOther);
    });
    return nearest === mostCentred ? [nearest, ...cell] : cell;
  });
}

function leastOf(pieces: readonly Piece[], measure: (piece: Piece) => number): Piece {
  return pieces.reduce((a, b) => (measure(b) < measure(a) ? b : a));
}

/** How far the middle of a piece lies from that of the columns from `first` to `last`. */
function distanceOf(piece: Piece, first: Column, last: Column): number {
  return Math.abs(piece.left + piece.right - first.left - last.right) / 2;
}

/**
 * How far a heading stands at least from the middle of neighbouring columns that have this one among them, but none
 * below another heading.
 */
function distanceFromMiddle(
  heading: Piece,
  columns: readonly Column[],
  place: number,
  isOther: (place: number) => boolean,
): number {
  const start = columns.findLastIndex((_, at) => at < place && isOther(at)) + 1;
  const next = columns.findIndex((_, at) => at > place && isOther(at));
  const firsts = columns.slice(start, place + 1);
  const lasts = columns.slice(place, next < 0 ? undefined : next);
  const distances = firsts.flatMap((first) =>
    lasts.map((last) => distanceOf(heading, first, last)),
  );
  return Math.min(...distances);
}

/**
 * Cuts a piece where there is more than a space between two of its stretches. With `areApart`, only where
 * the two are cells of their own.
 */
export function cutAtGaps(
  piece: Piece,
  areApart: (before: Piece, next: Piece) => boolean = () => true,
  width = MIN_GAP,
): Piece[] {
  const isGap = (before: Piece, part: Piece) => part.left - before.right >= width * piece.size;
  const stretches = gathered(partsOf(piece), isGap);
  if (stretches.length === 1) return [piece];
  return gathered(stretches.map(joined), areApart).map(joined);
}

/** Cuts a piece between the parts that are cells of their own. */
export function cutWhere(piece: Piece, areApart: (before: Piece, next: Piece) => boolean): Piece[] {
  const cells = gathered(partsOf(piece), areApart);
  return cells.length === 1 ? [piece] : cells.map(joined);
}

/** Pieces that follow each other, in groups that end where two of them are apart. */
function gathered(
  pieces: readonly Piece[],
  areApart: (before: Piece, next: Piece) => boolean,
): Piece[][] {
  const groups: Piece[][] = [];
  for (const piece of pieces) {
    const group = groups.at(-1);
    if (group && !areApart(group.at(-1)!, piece)) group.push(piece);
    else groups.push([piece]);
  }
  return groups;
}
