// Works out the formulas of tables: sums, products and the like of cells.
import type { PackageState } from "../package/package.ts";
import { cached, type XmlElement } from "../xml/tree.ts";
import { paragraphsOf } from "./blocks.ts";
import { type Figure, figureIn, type Notation, notationIn, withFigure } from "./figures.ts";
import { liveTextOf } from "./pieces.ts";
import {
  type CellRange,
  cellRowsOf,
  formulasByKey,
  formulasIn,
  formulasOf,
  placesIn,
  rangeNamed,
  type TableFormula,
} from "./table-formulas.ts";

/** Gives the number in a cell, if it has nothing else. */
type CellReader = (cell: XmlElement, notation: Notation) => Figure | null;

/** A longer code is no calculation that somebody wrote. */
const LONGEST_CODE = 500;

/** How many formulas can wait for each other's results. The next one is taken as it shows. */
const MOST_NESTED = 50;

/**
 * What formulas give after an edit, where they show something else. One is only worked out here if it showed before
 * the edit what its cells gave. Then it is understood as whoever wrote it meant it.
 */
export function changedResults(
  before: PackageState,
  after: PackageState,
): ReadonlyMap<TableFormula, string> {
  const formulas = formulasOf(after);
  const known = formulasByKey(before);
  const byCell = new Map(formulas.map((formula) => [formula.cell, formula]));
  const results = new Map<TableFormula, string>();
  const pending = new Set<TableFormula>();

  function read(formula: TableFormula): string {
    const { key, text } = formula.field;
    const old = known.get(key);
    if (!old || old.table === formula.table || pending.has(formula) || pending.size === MOST_NESTED)
      return text;
    if (!results.has(formula)) {
      pending.add(formula);
      results.set(formula, resultAfter(old, formula, readCell) ?? text);
      pending.delete(formula);
    }
    return results.get(formula)!;
  }

  function readCell(cell: XmlElement, notation: Notation): Figure | null {
    const formula = byCell.get(cell);
    if (!formula) return readShown(cell, notation);
    return figureIn(
      textOf(cell).replace(formula.field.text, () => read(formula)),
      notation,
    );
  }

  for (const formula of formulas) read(formula);
  return new Map([...results].filter(([{ field }, text]) => text !== field.text));
}

/** What a formula gives after an edit, written like its result before; nothing if it isn't understood. */
function resultAfter(
  old: TableFormula,
  now: TableFormula,
  readCell: CellReader,
): string | undefined {
  if (!old.table || !now.table || !now.field.isOpen || now.field.isDeleted) return undefined;
  const { code, text } = old.field;
  const [, picture = ""] = /\\#\s*("[^"]*|\S+)/.exec(code) ?? [];
  const shown = figureIn(text, notationOf(old.table));
  const [earlier, result] = [workOut(old, readShown), workOut(now, readCell)];
  if (!shown || !earlier || !result || !isSameFigure(earlier, shown)) return undefined;
  const hasOwnDecimals = picture !== "" || shown.decimals !== earlier.decimals;
  const decimals = hasOwnDecimals ? shown.decimals : result.decimals;
  const figure = { value: result.value, decimals };
  return withFigure(text, figure, notationOf(now.table), /#[.,]##/.test(picture));
}

function isSameFigure({ value }: Figure, shown: Figure): boolean {
  return Math.abs(value - shown.value) <= 0.501 / 10 ** shown.decimals;
}

/** How the numbers are written that somebody has written. */
const notationOf = cached((table: XmlElement): Notation => {
  const workedOut = new Set(formulasIn(table).map(({ cell }) => cell));
  const cells = cellRowsOf(table).flat();
  return notationIn(cells.filter((cell) => !workedOut.has(cell)).map(textOf));
});

const textOf = cached((cell: XmlElement): string => paragraphsOf(cell).map(liveTextOf).join(" "));

const readShown: CellReader = (cell, notation) => figuresIn(notation)(cell);

const figuresIn = cached((notation: Notation) =>
  cached((cell: XmlElement) => figureIn(textOf(cell), notation)),
);

/** What functions make of the numbers that they are given. */
const FUNCTIONS = new Map<string, (numbers: readonly number[]) => number>([
  ["sum", sumOf],
  ["product", (numbers) => (numbers.length > 0 ? numbers.reduce((a, b) => a * b) : 0)],
  ["average", (numbers) => sumOf(numbers) / (numbers.length || 1)],
  ["mean", (numbers) => sumOf(numbers) / (numbers.length || 1)],
  ["min", (numbers) => (numbers.length > 0 ? numbers.reduce((a, b) => Math.min(a, b)) : 0)],
  ["max", (numbers) => (numbers.length > 0 ? numbers.reduce((a, b) => Math.max(a, b)) : 0)],
  ["count", (numbers) => numbers.length],
]);

function sumOf(numbers: readonly number[]): number {
  return numbers.reduce((a, b) => a + b, 0);
}

/** The cells beside a formula to which a word such as "above" points. */
function rangeBeside({ table, cell }: TableFormula, side: string): CellRange | undefined {
  const own = cell && placesIn(table!).get(cell.key);
  if (!own) return undefined;
  const { row, column } = own;
  switch (side.toLowerCase()) {
    case "above":
      return { first: { row: 0, column }, last: { row: row - 1, column } };
    case "below":
      return { first: { row: row + 1, column }, last: { row: Infinity, column } };
    case "left":
      return { first: { row, column: 0 }, last: { row, column: column - 1 } };
    case "right":
      return { first: { row, column: column + 1 }, last: { row, column: Infinity } };
    default:
      return undefined;
  }
}

/** As many decimals as a number has, up to those of an amount of money. */
function decimalsOf(value: number): number {
  const isWhole = (number: number) => Math.abs(number - Math.round(number)) < 1e-6;
  return isWhole(value) ? 0 : isWhole(value * 10) ? 1 : 2;
}

/** A number, a cell or range, a word or a sign. */
const TOKEN = /\d+(?:[.,]\d+)?|[a-z]+\d*(?::[a-z]+\d+)?|\S/gi;

/**
 * What a formula gives; nothing if it has more in it than is known here. Each formula that is known has a result
 * whatever its cells read, so it doesn't divide by them.
 */
function workOut(formula: TableFormula, readCell: CellReader): Figure | undefined {
  const code = /^\s*=([^\\]*)/.exec(formula.field.code)?.[1] ?? "";
  if (code.length > LONGEST_CODE) return undefined;
  const rows = cellRowsOf(formula.table!);
  const notation = notationOf(formula.table!);
  const tokens = code.match(TOKEN) ?? [];
  let at = 0;
  let decimals = 0;

  /** The numbers in the cells that a word names; nothing if it names none. */
  function numbersIn(name = ""): number[] | undefined {
    const range = rangeNamed(name) ?? rangeBeside(formula, name);
    return (
      range &&
      rows.slice(range.first.row, range.last.row + 1).flatMap((cells) =>
        cells.slice(range.first.column, range.last.column + 1).flatMap((cell) => {
          const figure = readCell(cell, notation);
          decimals = Math.max(decimals, figure?.decimals ?? 0);
          return figure?.value ?? [];
        }),
      )
    );
  }

  function numbersGiven(): number[] {
    if (tokens[at] !== "(") return numbersIn(tokens[at++]) ?? [Number.NaN];
    const numbers: number[][] = [];
    do {
      at++;
      const isWhole = /^[,;)]$/.test(tokens[at + 1] ?? "");
      const cells = isWhole ? numbersIn(tokens[at]) : undefined;
      if (cells) at++;
      numbers.push(cells ?? [sum()]);
    } while (/^[,;]$/.test(tokens[at] ?? ""));
    return tokens[at++] === ")" ? numbers.flat() : [Number.NaN];
  }

  function factor(): number {
    const token = tokens[at++] ?? "";
    if (token === "-") return -factor();
    if (token === "(") {
      const value = sum();
      return tokens[at++] === ")" ? value : Number.NaN;
    }
    if (/^\d/.test(token)) return Number(token.replace(",", "."));
    const work = FUNCTIONS.get(token.toLowerCase());
    if (work) return work(numbersGiven());
    const numbers = token.includes(":") ? undefined : numbersIn(token);
    return numbers ? (numbers[0] ?? 0) : Number.NaN;
  }

  function product(): number {
    let value = factor();
    while (tokens[at] === "*" || tokens[at] === "/") {
      const divides = tokens[at++] === "/";
      if (divides && !/^\d/.test(tokens[at] ?? "")) return Number.NaN;
      const other = factor();
      value = divides ? value / other : value * other;
    }
    return value;
  }

  function sum(): number {
    let value = product();
    while (tokens[at] === "+" || tokens[at] === "-") {
      const sign = tokens[at++] === "-" ? -1 : 1;
      value += sign * product();
    }
    return value;
  }

  const value = sum();
  if (at < tokens.length || !(Math.abs(value) < 1e12)) return undefined;
  return { value, decimals: Math.max(decimals, decimalsOf(value)) };
}
