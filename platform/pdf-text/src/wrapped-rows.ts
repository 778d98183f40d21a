import { hasFigures, isAmount, isTotalBelow, isYearOrDate } from "./amounts.ts";
import { overlap, reachesOut } from "./cells.ts";
import {
  endsSentence,
  isFull,
  type Line,
  MAX_LINE_STEP,
  MAX_ROW_STEP,
  NARROWEST_SPACE,
  type Piece,
  partsOf,
  readsOn,
  stepBetween,
} from "./pieces.ts";

/** Lines that follow each other. Those of a table's row belong together, whatever their words are. */
export interface Band {
  lines: readonly Line[];
  isRow: boolean;
}

/** The lines from `start` to before `end`. */
interface Range {
  start: number;
  end: number;
}

/** A table, or one of its rows, with those of its lines that have amounts. */
interface Table extends Range {
  amounts: number[];
}

/** No printed table has more, and no cell has more lines. */
const MAX_COLUMNS = 100;
const MAX_LINES = 12;
/** In letter sizes: lines that lie nearer to each other belong to cells side by side. */
const LEVEL = 0.9;
/** In letter sizes: how exactly the labels of rows are aligned. */
const ALIGNED = 0.05;
/** In letter sizes: rows that lie nearer may be the lines of one cell. */
const MIN_ROW_STEP = 1.2;
/** "Customer no." is no sentence. */
const SEVERAL_WORDS = /\S \S+ \S/;
const ROW_NUMBER = /^\d{1,3}\.?$/;
/** How much farther apart than the lines of a cell two lines must lie that surely aren't in one. */
const ROW_GAP = 1.05;

/**
 * Finds the rows of tables whose cells have several lines, be they aligned at the top, the middle or the
 * bottom. A table in which one row can't be told from the next stays with the lines around it.
 */
export function bandsOf(lines: readonly Line[]): Band[] {
  const bands: Band[] = [];
  let next = 0;
  const add = (end: number, isRow: boolean) => {
    if (end > next) bands.push({ lines: lines.slice(next, end), isRow });
    next = end;
  };
  const rows = tablesIn(lines).flatMap((table) => rowsOf(table, lines));
  for (const { start, end } of rows.flatMap((row) => withHeadingsApart(row, lines))) {
    if (lines.slice(start, end).every((line) => line.length === 1)) continue;
    add(start, false);
    add(end, true);
  }
  add(lines.length, false);
  return bands;
}

/** Finds lines with amounts that are near each other, and the lines around them that may belong to their rows. */
function tablesIn(lines: readonly Line[]): Table[] {
  const tables: Table[] = [];
  for (const [index, line] of lines.entries()) {
    if (!isRowWithAmounts(line, index, lines)) continue;
    const last = tables.at(-1);
    const end = endOfTable(lines, index, 1);
    if (last && index < last.end) {
      if (last.amounts.at(-1)! < firstLevelWith(lines, index)) last.amounts.push(index);
      last.end = end;
    } else {
      const start = Math.max(last?.end ?? 0, endOfTable(lines, index, -1) + 1);
      tables.push({ start, end, amounts: [index] });
    }
  }
  // A single row with two columns may be anything.
  return tables
    .filter(({ amounts }) => amounts.length > 1 || lines[amounts[0]!]!.length > 2)
    .map((table) => (isLastRowWhole(table, lines) ? { ...table, end: lastOf(table) + 1 } : table));
}

const lastOf = ({ amounts }: Table) => amounts.at(-1)!;

/**
 * Whether what is directly below a table, whose rows have one line each, is no second line of its last row,
 * as it would have fitted behind the words above it, or is a sentence as no cell is.
 */
function isLastRowWhole(table: Table, lines: readonly Line[]): boolean {
  const last = lastOf(table);
  const [below, ...others] = last + 1 < table.end ? lines[last + 1]! : [];
  const hasSingleLines = lines.slice(table.amounts[0], last).every(({ length }) => length > 1);
  const above = below && lines[last]!.find((piece) => overlap(piece, below));
  if (!above || others.length > 0 || table.amounts.length < 2 || !hasSingleLines) return false;
  if (below.first === above.last + 1 || readsOn(above, below)) return false;
  const cells = lines.slice(table.amounts[0], last + 1).flat();
  const isSentence = (piece: Piece) => endsSentence(piece) && SEVERAL_WORDS.test(piece.text);
  if (isSentence(below) && !cells.some(isSentence)) return true;
  const column = lines
    .slice(table.start, last + 2)
    .flat()
    .filter((piece) => overlap(piece, above));
  return !isFull(
    above,
    below,
    column.reduce((edge, { right }) => Math.max(edge, right), 0),
  );
}

/**
 * Whether the line above a row is its headings: it has something above each amount, where the first line of a
 * wrapped text has nothing.
 */
function isBelowHeadings(lines: readonly Line[], index: number): boolean {
  const [headings = [], row] = [lines[index - 1], lines[index]!];
  if (Math.min(headings.length, row.length) < 2) return false;
  const isOwnAmount = (piece: Piece) => isAmount(piece) && !goesOn(piece, index, lines);
  if (headings.some(isAmount) || !row.some(isOwnAmount)) return false;
  const hasHeading = (amount: Piece, place: number) => {
    const start = (row[place - 1]?.right ?? -Infinity) - NARROWEST_SPACE * amount.size;
    return headings.flatMap(partsOf).some(({ left }) => left > start && left < amount.right);
  };
  return (
    stepTo(lines, index) > LEVEL &&
    // The number of a row, at its beginning, needs no heading.
    row.every(
      (piece, place) =>
        !isAmount(piece) ||
        hasHeading(piece, place) ||
        (place === 0 && ROW_NUMBER.test(piece.text)),
    )
  );
}

/** Whether a line has amounts, or begins with a date. A number before a text may be that of a list's item. */
function isRowWithAmounts(line: Line, index: number, lines: readonly Line[]): boolean {
  const [first, ...others] = line;
  if (others.length === 0 || others.length >= MAX_COLUMNS) return false;
  const isFigure = (piece: Piece) => hasFigures([piece]) && !goesOn(piece, index, lines);
  return (isYearOrDate(first!) && isFigure(first!)) || others.some(isFigure);
}

/** Whether a figure is the second line of a cell, as "12.50" below "CHF", or "2026" below "01/03/". */
function goesOn(figure: Piece, index: number, lines: readonly Line[]): boolean {
  const above = lines
    .slice(Math.max(0, index - 2), index)
    .flat()
    .find(({ last }) => last === figure.first - 1);
  if (!above || !overlap(above, figure)) return false;
  if (hasFigures([above]) && !/\d[-–/]$/.test(above.text)) return false;
  return figure.baseline - above.baseline < MAX_LINE_STEP * figure.size;
}

/** The first line below a row, or above it, that can't belong to the same table. */
function endOfTable(lines: readonly Line[], row: number, direction: 1 | -1): number {
  const isAcross = (line: Line, index: number) =>
    line.length > MAX_COLUMNS ||
    (isAlone(lines, index) &&
      (lines[row]!.filter((cell) => overlap(line[0]!, cell)).length > 1 ||
        isOutside(line[0]!, [lines[row]!, lines[row - direction]])));
  let end = row + direction;
  while (lines[end] && Math.abs(end - row) <= MAX_LINES && !isAcross(lines[end]!, end)) {
    if (stepTo(lines, direction > 0 ? end : end + 1) > MAX_ROW_STEP) break;
    end += direction;
  }
  return end;
}

/** Whether a text begins farther left than two rows, whose labels are aligned there. */
function isOutside({ left, size }: Piece, [row, next]: readonly [Line, Line | undefined]): boolean {
  const edge = row[0]!.left;
  const isAligned = next !== undefined && Math.abs(next[0]!.left - edge) < ALIGNED * size;
  return isAligned && left < edge - ALIGNED * size;
}

/** Whether a line has one piece, and no cell begins beside it half a line lower. */
function isAlone(lines: readonly Line[], index: number): boolean {
  return lines[index]!.length === 1 && !(lines[index + 1] && stepTo(lines, index + 1) < LEVEL);
}

/** How far a line lies below the one before it. */
function stepTo(lines: readonly Line[], index: number): number {
  return index > 0 ? stepBetween(lines[index - 1]![0]!, lines[index]![0]!, Math.min) : Infinity;
}

/** The first of the lines that belong to cells side by side with this one. */
function firstLevelWith(lines: readonly Line[], index: number): number {
  let first = index;
  while (index - first < MAX_LINES && stepTo(lines, first) < LEVEL) first--;
  return first;
}

/** Cuts off headings that lie as near to the row below them as the lines of a cell do. */
function withHeadingsApart(row: Range, lines: readonly Line[]): Range[] {
  for (let line = row.start + 1; line < row.end; line++) {
    if (isBelowHeadings(lines, line))
      return [
        { start: row.start, end: line },
        { start: line, end: row.end },
      ];
  }
  return [row];
}

/** The rows of a table; none if one can't be told from the next. */
function rowsOf(table: Table, lines: readonly Line[]): Range[] {
  const own = lines.slice(table.start, table.end);
  const titles = titlesIn(own);
  const steps = stepsInColumns(own)
    .filter(({ from }) => !titles.has(from))
    .sort((a, b) => a.height - b.height);
  const drawn = steps.filter(({ isDrawnNext }) => isDrawnNext);
  // Most programs draw cell by cell. Where one doesn't, only the distances tell what is in a cell.
  const byDrawing = () => rowsByCells(table, lines, drawn, drawn[drawn.length >> 1]?.height, LEVEL);
  const byDistance = () => rowsByCells(table, lines, steps, steps[0]?.height);
  const rowStep = usualRowStep(own);
  const isTight = rowStep !== undefined && steps[0] && steps[0].height > 0.95 * rowStep;
  // Where no lines lie nearer to each other than rows do, the distances don't tell what is in a cell.
  if (isTight && isDrawnByLine(own)) return [];
  // The distances say nothing about a single row.
  if (table.amounts.length === 1) return byDrawing() ?? [];
  return (isDrawnByLine(own) ? (byDistance() ?? byDrawing()) : (byDrawing() ?? byDistance())) ?? [];
}

/** The lines that are titles above some rows, and not the first line of a label that has several. */
function titlesIn(lines: readonly Line[]): Set<number> {
  const start = lines.reduce((least, [first]) => Math.min(least, first!.left), Infinity);
  const isLabel = (line: Line | undefined) => line && line[0]!.left < start + line[0]!.size;
  const edge = lines.filter(isLabel).reduce((most, [label]) => Math.max(most, label!.right), 0);
  const rowStep = usualRowStep(lines);
  const titles = lines.flatMap((line, index) => {
    const next = lines[index + 1];
    if (line.length > 1 || !isLabel(line) || !isLabel(next)) return [];
    const [title, label] = [line[0]!, next![0]!];
    if (readsOn(title, label)) return [];
    if (title.font !== label.font) return index;
    // The lines of a label lie nearer than rows do. Where rows lie as near, it goes on only if its column is full.
    const isTitle = rowStep
      ? stepTo(lines, index + 1) > 0.95 * rowStep
      : !isFull(title, label, edge);
    return isTitle ? index : [];
  });
  return new Set(titles);
}

/** How far rows with one line lie apart; undefined if that is no farther than the lines of a cell may lie. */
function usualRowStep(lines: readonly Line[]): number | undefined {
  const hasAmounts = lines.map(isRowWithAmounts);
  const steps = lines.flatMap((_, index) =>
    hasAmounts[index] && hasAmounts[index - 1] ? stepTo(lines, index) : [],
  );
  const usual = steps.sort((a, b) => a - b)[steps.length >> 1];
  return usual !== undefined && usual > MIN_ROW_STEP ? usual : undefined;
}

function isDrawnByLine(lines: readonly Line[]): boolean {
  let last = -1;
  return lines.every((line) => {
    const before = last;
    last = line.reduce((most, piece) => Math.max(most, piece.last), last);
    return line.every(({ first }) => first > before);
  });
}

/**
 * Cuts a table between lines that no cell has in common. The lines of its cells mostly have the `usual`
 * distance. Returns undefined if amounts of several rows stay together.
 */
function rowsByCells(
  { start, end, amounts }: Table,
  lines: readonly Line[],
  steps: readonly Step[],
  usual = 0,
  leastStep = ROW_GAP * usual,
): Range[] | undefined {
  if (steps.length === 0) return undefined;
  const inCells = new Set<number>();
  for (const { from, to } of steps.filter(({ height }) => height < ROW_GAP * usual)) {
    for (let line = from + 1; line <= to; line++) inCells.add(start + line);
  }
  const rows: Table[] = [];
  const hasAmounts = new Set(amounts);
  for (let line = start; line < end; line++) {
    const isFirst = line === start || (stepTo(lines, line) > leastStep && !inCells.has(line));
    if (isFirst) rows.push({ start: line, end: line, amounts: [] });
    const row = rows.at(-1)!;
    row.end = line + 1;
    if (hasAmounts.has(line)) row.amounts.push(line);
  }
  return withAmountsApart(rows, lines);
}

/** Cuts rows with the amounts of several ones where these stand at the top, the middle or the bottom of the others. */
function withAmountsApart(rows: readonly Table[], lines: readonly Line[]): Range[] | undefined {
  if (rows.every(({ amounts }) => amounts.length < 2)) return [...rows];
  const clear = rows.filter(({ start, end, amounts }) => amounts.length === 1 && end - start > 1);
  const atTop = clear.filter(({ start, amounts }) => amounts[0] === start).length;
  const atBottom = clear.filter(({ end, amounts }) => amounts[0] === end - 1).length;
  if (clear.length > 0 && atTop + atBottom === 0) {
    const parts = rows.map((row) => (row.amounts.length < 2 ? [row] : aroundAmounts(row, lines)));
    return parts.every((part) => part !== undefined) ? parts.flat() : undefined;
  }
  if (atTop === atBottom) return undefined;
  return rows.flatMap(({ start, end, amounts }) => {
    const next = atTop > atBottom ? amounts.slice(1) : amounts.slice(0, -1).map((line) => line + 1);
    return [start, ...next].map((line, at) => ({ start: line, end: next[at] ?? end }));
  });
}

/** Cuts a row so that each part reaches as far below its amounts as above them. Returns undefined if none does. */
function aroundAmounts(row: Table, lines: readonly Line[]): Range[] | undefined {
  const parts: Range[] = [];
  let start = row.start;
  for (const [at, amount] of row.amounts.entries()) {
    const { baseline, size } = lines[amount]![0]!;
    const bottom = 2 * baseline - lines[start]![0]!.baseline + (LEVEL / 2) * size;
    const limit = row.amounts[at + 1] ?? row.end;
    let end = amount + 1;
    while (end < limit && lines[end]![0]!.baseline < bottom) end++;
    parts.push({ start, end });
    start = end;
  }
  return start === row.end ? parts : undefined;
}

interface Step {
  from: number;
  to: number;
  /** In letter sizes. */
  height: number;
  /** The lower piece was drawn right after the upper one. */
  isDrawnNext: boolean;
}

/** From each piece to the nearest one above it, if both may belong to one cell. */
function stepsInColumns(lines: readonly Line[]): Step[] {
  const steps: Step[] = [];
  for (const [to, line] of lines.entries()) {
    for (const piece of line) {
      for (let from = to - 1; from >= 0; from--) {
        const height = (piece.baseline - lines[from]![0]!.baseline) / piece.size;
        if (height > MAX_LINE_STEP) break;
        const above = height > LEVEL && lines[from]!.find((other) => overlap(piece, other));
        if (!above) continue;
        if (line.length === 1 && isTotalBelow(above, piece)) break;
        // Words above a table may reach over a heading such as "2025".
        if (isAlone(lines, from) && reachesOut(piece, above)) break;
        const isDrawnNext = piece.first === above.last + 1;
        if (Math.abs(above.size - piece.size) < 0.15 * piece.size)
          steps.push({ from, to, height, isDrawnNext });
        break;
      }
    }
  }
  return steps;
}
