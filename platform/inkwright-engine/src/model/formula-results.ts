// Works out the formulas of tables: sums, products and the like of cells.
import { type PackageState, partBytes } from "../package/package.ts";
import { cached, type XmlElement } from "../xml/tree.ts";
import { paragraphsOf } from "./blocks.ts";
import {
  type Figure,
  figureIn,
  type Notation,
  notationIn,
  ROUNDS_UP,
  withFigure,
} from "./figures.ts";
import { liveTextOf, plainTextOf } from "./pieces.ts";
import {
  type CellRange,
  cellRowsOf,
  type FormulaFinder,
  formulasIn,
  formulasOf,
  isPositional,
  rangeBeside,
  rangeNamed,
  rangesBeside,
  readsItself,
  type TableFormula,
} from "./table-formulas.ts";

/** What a formula gives. */
interface Result extends Figure {
  /**
   * How far rounding may have moved it, because some of the numbers in it are results themselves. Some programs go on
   * with what these were before.
   */
  readonly rounding: number;
}

/** What a formula shows, and what that was before it was rounded, if it was worked out here. */
interface Written {
  readonly text: string;
  readonly value?: number;
}

/** Gives the number in a cell, if it has nothing else. */
type CellReader = (cell: XmlElement, notation: Notation) => Figure | null;

/** A longer code is no calculation that somebody wrote. */
const LONGEST_CODE = 500;

/** Cents of what is larger can get lost. Such a result isn't written, and the formula shows the next smaller one. */
const LARGEST = 1e13;

/**
 * What formulas give after an edit, where they show something else. One is only worked out here if it showed earlier
 * what its cells gave, and so is understood as whoever wrote it meant it, or if there is only one way to read it.
 */
export function changedResults(
  after: PackageState,
  findEarlier: FormulaFinder,
): ReadonlyMap<TableFormula, string> {
  const formulas = formulasOf(after);
  const changedTables = new Set(
    formulas.flatMap(({ field, table }) => {
      const old = findEarlier(field.key);
      return table && old?.table && old.table !== table ? table : [];
    }),
  );
  const changed = formulas.filter(({ table }) => table && changedTables.has(table));
  const byCell = new Map(changed.map((formula) => [formula.cell, formula]));
  const results = new Map<TableFormula, Written>();
  const goesOnExactly = changed.length > 0 && isFromExactProgram(after);
  const begun = new Set<TableFormula>();
  // Recursion would run out of stack where a balance goes through thousands of rows.
  const waiting = changed.toReversed();
  while (waiting.length > 0) {
    const formula = waiting.pop()!;
    if (results.has(formula)) continue;
    const { key, text, isDeleted } = formula.field;
    /** The formulas that have to be worked out first. In a circle, one of them is taken as it shows. */
    const needed: TableFormula[] = [];
    const readCell: CellReader = (cell, notation) => {
      const other = byCell.get(cell);
      if (!other || (other.field.isDeleted && !isDeleted))
        return readerFor(formula)(cell, notation);
      if (!results.has(other) && !begun.has(other)) needed.push(other);
      const { text: written, value } = results.get(other) ?? { text: other.field.text };
      const figure = figureIn(
        textIn(cell, isDeleted).replace(other.field.text, () => written),
        notation,
      );
      return figure && goesOnExactly && value !== undefined ? { ...figure, value } : figure;
    };
    const old = findEarlier(key);
    const result = old?.table
      ? resultAfter(old, formula, readCell)
      : resultBehind(formula, readCell);
    if (needed.length === 0 || begun.has(formula)) results.set(formula, result ?? { text });
    else {
      begun.add(formula);
      waiting.push(formula);
      for (const other of needed) waiting.push(other);
    }
  }
  return new Map(
    [...results].flatMap(([formula, { text }]) =>
      text === formula.field.text ? [] : [[formula, text]],
    ),
  );
}

/** Whether a new formula shows the number that it gives, if it is understood as this other one is. */
export function hasResultLike(model: TableFormula, formula: TableFormula): boolean {
  const notation = notationOf(formula.table!);
  const shown = figureIn(formula.field.text, notation);
  const result = shown && resultAfter(model, formula, readerFor(formula));
  return Boolean(result) && figureIn(result!.text, notation)?.value === shown!.value;
}

/** What a formula gives after an edit, written like its result before; nothing if it isn't understood. */
function resultAfter(
  old: TableFormula,
  now: TableFormula,
  readCell: CellReader,
): Written | undefined {
  const { text } = old.field;
  const shown = figureIn(text, notationOf(old.table!));
  if (!now.field.isOpen || !shown) return undefined;
  for (const notationFor of [notationOf, bareNotationOf]) {
    const earlier = workOut(old, readerFor(old), notationFor(old.table!));
    if (!earlier || !isShown(earlier, shown)) continue;
    const result = workOut(now, readCell, notationFor(now.table!));
    if (!result || Math.abs(result.value) > LARGEST) return undefined;
    // Who wrote the result may have rounded otherwise, which is no reason to change it while its cells are the same.
    if (result.value === earlier.value && result.decimals === earlier.decimals)
      return { text, value: result.value };
    // Some results have as many decimals as the cells, others only those that they need, or always the same.
    const decimalsIn = [
      ({ value, decimals }: Figure) => Math.max(decimals, decimalsOf(value)),
      ({ value }: Figure) => decimalsOf(value),
    ].find((each) => !pictureOf(old) && each(earlier) === shown.decimals);
    return writtenLike(old, now, result.value, decimalsIn?.(result) ?? shown.decimals);
  }
  return outdatedAfter(old, now, shown, readCell);
}

/**
 * What a formula gives that was outdated before the edit, as other programs may change cells alone. Nothing if what it
 * reads can be read in two ways, or is its own result.
 */
function outdatedAfter(
  old: TableFormula,
  now: TableFormula,
  shown: Figure,
  readCell: CellReader,
): Written | undefined {
  if (now.field.isDeleted || readsItself(now)) return undefined;
  if (isPositional(now) && !readsBelowHeading(now, readCell)) return undefined;
  const [result, other] = [notationOf, bareNotationOf].map((notationFor) =>
    workOut(now, readCell, notationFor(now.table!)),
  );
  if (!result || result.value !== other?.value || Math.abs(result.value) > LARGEST)
    return undefined;
  const needed = pictureOf(old) ? 0 : decimalsOf(result.value);
  return writtenLike(old, now, result.value, Math.max(shown.decimals, needed));
}

/**
 * Whether a formula such as "=SUM(ABOVE)" has only numbers beside it, up to a heading. Programs differ in whether they
 * go on beyond a blank cell, and a heading may be a year.
 */
function readsBelowHeading(formula: TableFormula, readCell: CellReader): boolean {
  const notation = notationOf(formula.table!);
  return rangesBeside(formula).every((range) => {
    const [heading, ...others] = cellsWithin(formula, range).map((cell) =>
      readCell(cell, notation),
    );
    return heading === null && others.every(Boolean);
  });
}

/** A number in the form of the result that a formula had. */
function writtenLike(
  old: TableFormula,
  now: TableFormula,
  value: number,
  decimals: number,
): Written {
  const notation = notationOf(now.table!);
  return { text: withFigure(old.field.text, { value, decimals }, notation, pictureOf(old)), value };
}

/** The picture of the numbers that a formula asks for, such as "#,##0.00". */
function pictureOf({ field }: TableFormula): string {
  return /\\#\s*("[^"]*|\S+)/.exec(field.code)?.[1] ?? "";
}

/** What a new formula shows, and what that was before rounding. The sum above it may go on with that. */
function resultBehind(formula: TableFormula, readCell: CellReader): Written | undefined {
  const { text } = formula.field;
  const notation = notationOf(formula.table!);
  const shown = figureIn(text, notation);
  const result = workOut(formula, readCell, notation);
  return shown && result && isShown(result, shown) ? { text, value: result.value } : undefined;
}

/**
 * Whether the program that a document comes from goes on with results as they were before rounding. It will do so again
 * when it opens the file, and others add up what is shown, which may make a cent.
 */
function isFromExactProgram(state: PackageState): boolean {
  const properties = partBytes(state, "docProps/app.xml");
  return properties !== undefined && namesExactProgram(properties);
}

const namesExactProgram = cached((properties: Uint8Array) =>
  /<(?:\w+:)?Application>(?:Libre|Open)Office/.test(new TextDecoder().decode(properties)),
);

function isShown({ value, rounding }: Result, shown: Figure): boolean {
  const error = 0.501 / 10 ** shown.decimals + rounding;
  return Math.abs(value) > LARGEST || Math.abs(value - shown.value) <= error;
}

/** How the numbers are written that somebody has written. */
const notationOf = cached((table: XmlElement): Notation => {
  const cells = cellRowsOf(table).flat();
  return notationIn(cells.filter((cell) => !formulaCellsIn(table).has(cell)).map(liveTextIn));
});

/** The same for a formula that takes "Q1" and "12 h" for texts, as some programs do. */
const bareNotationOf = cached((table: XmlElement) => ({ ...notationOf(table), isBare: true }));

const formulaCellsIn = cached(
  (table: XmlElement): ReadonlySet<XmlElement | undefined> =>
    new Set(formulasIn(table).map(({ cell }) => cell)),
);

const liveTextIn = cached((cell: XmlElement): string =>
  paragraphsOf(cell).map(liveTextOf).join(" "),
);

/** What a formula reads in a cell. A deleted one reads deleted cells, too, as those may come back together with it. */
function textIn(cell: XmlElement, isDeleted: boolean): string {
  return liveTextIn(cell) || (isDeleted ? paragraphsOf(cell).map(plainTextOf).join(" ") : "");
}

const liveFiguresIn = cached((notation: Notation) =>
  cached((cell: XmlElement) => figureIn(liveTextIn(cell), notation)),
);

function readerFor({ field: { isDeleted } }: TableFormula): CellReader {
  return (cell, notation) =>
    isDeleted ? figureIn(textIn(cell, true), notation) : liveFiguresIn(notation)(cell);
}

/** The cells of a range in the table of a formula. */
function cellsWithin({ table }: TableFormula, { first, last }: CellRange): XmlElement[] {
  return cellRowsOf(table!)
    .slice(first.row, last.row + 1)
    .flatMap((cells) => cells.slice(first.column, last.column + 1));
}

/** What functions make of the numbers that they are given. */
const FUNCTIONS = new Map<string, (numbers: readonly number[]) => number>([
  ["sum", sumOf],
  ["product", (numbers) => (numbers.length > 0 ? numbers.reduce((a, b) => a * b) : 0)],
  ["average", averageOf],
  ["mean", averageOf],
  ["min", (numbers) => (numbers.length > 0 ? numbers.reduce((a, b) => Math.min(a, b)) : 0)],
  ["max", (numbers) => (numbers.length > 0 ? numbers.reduce((a, b) => Math.max(a, b)) : 0)],
  ["count", (numbers) => numbers.length],
  ["round", ([value = 0, decimals = 0]) => rounded(value, decimals)],
]);

function rounded(value: number, decimals: number): number {
  const unit = 10 ** decimals;
  return (Math.sign(value) * Math.round((Math.abs(value) + ROUNDS_UP) * unit)) / unit;
}

function sumOf(numbers: readonly number[]): number {
  return numbers.reduce((a, b) => a + b, 0);
}

function averageOf(numbers: readonly number[]): number {
  return sumOf(numbers) / (numbers.length || 1);
}

/** As many decimals as a number has once it is rounded like an amount of money. */
function decimalsOf(value: number): number {
  const cents = Math.round((Math.abs(value) + ROUNDS_UP) * 100);
  return [100, 10, 1].findIndex((unit) => cents % unit === 0);
}

/** A number, a cell or range, a word or a sign. */
const TOKEN = /\d+(?:[.,]\d+)?|[a-z]+\d*(?::[a-z]+\d+)?|\S/gi;

/**
 * What a formula gives; nothing if it has more in it than is known here. Each formula that is known has a result
 * whatever its cells read, also while somebody is typing there: a share of nothing is 0.
 */
function workOut(
  formula: TableFormula,
  readCell: CellReader,
  notation: Notation,
): Result | undefined {
  const code = /^\s*=([^\\]*)/.exec(formula.field.code)?.[1] ?? "";
  if (code.length > LONGEST_CODE) return undefined;
  const tokens = code.match(TOKEN) ?? [];
  let at = 0;
  let [decimals, rounding] = [0, 0];

  /** The numbers in the cells that a word names; nothing if it names none. */
  function numbersIn(name = ""): number[] | undefined {
    const range = rangeNamed(name) ?? rangeBeside(formula, name);
    return (
      range &&
      cellsWithin(formula, range).flatMap((cell) => {
        const figure = readCell(cell, notation);
        decimals = Math.max(decimals, figure?.decimals ?? 0);
        if (figure && formulaCellsIn(formula.table!).has(cell))
          rounding += 0.5 / 10 ** figure.decimals;
        return figure?.value ?? [];
      })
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
      const other = factor();
      value = divides && other !== 0 ? value / other : value * other;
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
  return at < tokens.length || Number.isNaN(value) ? undefined : { value, decimals, rounding };
}
