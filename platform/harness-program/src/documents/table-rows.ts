import type { TableCell } from "@kyr/docx-model/model.ts";
import { COUNTED_IN } from "@kyr/node-kit/amounts.ts";

/** What a cell of a table needs from those around it to be understood. */
export interface RowContext {
  /** All cells of its row, as a person sees them, with a "|" between them. */
  row?: string;
  /** What stands above the columns, in the form of a row; empty if nothing does. */
  columns?: string;
}

type CellMerge = Pick<TableCell, "span" | "isContinued">;

/** In characters. Longer rows hold texts that say enough by themselves. */
const LONGEST_ROW = 1000;

const MOST_HEADING_ROWS = 3;

/**
 * A figure that neither names its column, as "Q1 (6)", "1st run", "IC 708", "VAT 20 %" and "Price from 10" do, nor is
 * a year or in a date.
 */
const AMOUNT =
  /^(?!\d+(?:st|nd|rd|th)\b|[A-Z]{1,2} \d+$|\p{L}+ [\d.,]+\s?%$|\p{L}\d)(?!.*(?:\p{L}{4}|(?<!\d)(?:19|20)\d\d(?!\d))).*(?<![\p{L}\d])\d/su;

/** The fewest figures in equal steps that surely name their columns, as "50 m", "100 m" and "150 m" do. */
const LEAST_STEPS = 3;
/** "Up to 5 kg", "< 30", "10–49", "50+" or "25/26", but not "CHF 900", "-3.00" or a figure with tracked changes. */
const LIMIT = /^(?!\p{Lu}{3}\s?[\d.,'’]+$)(?!.*\{(?:\+\+|--)).*(?:[\p{L}<>≤≥]|\d\s?[-–+/])/su;

/**
 * The cells of a row on one line, with a "|" between them, also around an empty one. `spans` tells how many columns
 * each takes; what stands after a merged one stays below its heading.
 */
export function rowText(cells: readonly string[], spans: readonly number[] = []): string {
  const columns = cells.flatMap((cell, place) => {
    const others = (spans[place] ?? 1) - 1;
    return [cell, ...Array<string>(others).fill("")];
  });
  return columns.join(" | ").replace(/\s+/g, " ").trim();
}

/**
 * For each row of a table, what its cells need to be understood. `marked` is the number of rows that the file marks as
 * headings. Those hold; only where there are none do the texts tell.
 */
export function rowContexts(
  rows: readonly (readonly string[])[],
  merges: readonly (readonly CellMerge[])[] = [],
  marked = 0,
): RowContext[] {
  const spans = merges.map((cells) => cells.map(({ span = 1 }) => span));
  const texts = rows.map((cells, index) => rowText(cells, spans[index]));
  const headingCount = marked > 0 ? marked : headingCountOf(rows);
  const headings = rows
    .slice(0, headingCount)
    .map((cells, index) => rowText(aboveColumns(cells, spans[index])))
    .filter(hasWords)
    .join(" / ");
  const columns = headings.length <= LONGEST_ROW ? headings : "";
  const reachingInto = cellsFromAbove(rows, merges);
  return rows.map((cells, index) => {
    const row = texts[index]!;
    if (cells.length < 2 || !hasWords(row) || row.length > LONGEST_ROW) return {};
    if (index < headingCount) return { row, columns: "" };
    const above = [columns, ...reachingInto[index]!].filter(Boolean).join(" / ");
    return { row, columns: above.length <= LONGEST_ROW ? above : columns };
  });
}

/** For each row, the cells that begin above it and reach into it, each in the form of a row. */
function cellsFromAbove(
  rows: readonly (readonly string[])[],
  merges: readonly (readonly CellMerge[])[],
): string[][] {
  const begun: string[] = [];
  return rows.map((cells, index) => {
    let next = 0;
    return cells.flatMap((cell, place) => {
      const { span = 1, isContinued = false } = merges[index]?.[place] ?? {};
      const column = next;
      next += span;
      if (!isContinued) begun[column] = cell;
      return isContinued && begun[column]
        ? rowText([...Array<string>(column).fill(""), begun[column]])
        : [];
    });
  });
}

/** The headings of a row, with a merged one above each of its columns. A title stands above all of them. */
function aboveColumns(cells: readonly string[], spans: readonly number[] = []): readonly string[] {
  if (cells.length === 1) return cells;
  return cells.flatMap((cell, place) => Array<string>(spans[place] ?? 1).fill(cell));
}

const hasWords = (text: string) => /[\p{L}\d]/u.test(text);

/** How many rows a table begins with that have no amount: a title and headings. Without amounts, it is one. */
function headingCountOf(rows: readonly (readonly string[])[]): number {
  const firstAmounts = rows.findIndex((row, index) => {
    const amounts = row.filter((cell) => AMOUNT.test(cell));
    const isFirst = row.length > (rows[index - 1]?.length ?? 0);
    const areHeadings = () => areNames(amounts, row) || areLimits(row, rows.slice(index + 1));
    return amounts.length > 0 && !(isFirst && areHeadings());
  });
  if (firstAmounts >= 0) {
    const isTitle = ([title, ...others]: readonly string[] = []) =>
      Boolean(title) && others.every((cell) => !cell);
    // The title of the first section isn't a heading of the others.
    const hasSections = isTitle(rows[firstAmounts - 1]) && rows.slice(firstAmounts).some(isTitle);
    return Math.min(hasSections ? firstAmounts - 1 : firstAmounts, MOST_HEADING_ROWS);
  }
  return rows.length > 1 ? 1 : 0;
}

/** Whether the figures of a table's first full row name its columns. */
function areNames(figures: readonly string[], [label = ""]: readonly string[]): boolean {
  if (figures.length === 1) return figures[0] === label && COUNTED_IN.test(label);
  const values = figures.map((figure) => Number.parseFloat(figure));
  const step = values[1]! - values[0]!;
  return (
    figures.length >= LEAST_STEPS &&
    step > 0 &&
    values.every((value, at) => value === values[0]! + at * step)
  );
}

/** Whether the figures of a row are rising limits, and written as none below them is. */
function areLimits(row: readonly string[], below: readonly (readonly string[])[]): boolean {
  const places = [...row.keys()].filter((place) => place > 0 && /\d/.test(row[place]!));
  const values = places.map((place) => Number(/\d+/.exec(row[place]!)![0]));
  return (
    places.length > 1 &&
    values.every((value, at) => at === 0 || value >= values[at - 1]!) &&
    places.every((place) => {
      const figures = below.map((cells) => cells[place] ?? "").filter((cell) => /\d/.test(cell));
      const form = withoutFigures(row[place]!);
      const isOther = figures.every((cell) => withoutFigures(cell) !== form);
      return LIMIT.test(row[place]!) && isOther;
    })
  );
}

const withoutFigures = (text: string) => text.replace(/[\d\s.,'’]/g, "");
