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
import { insertionOf, piecesOf, plainTextOf } from "./pieces.ts";
import {
  calculationOf,
  cellRowsOf,
  cellsNamed,
  cellsReadBy,
  type FormulaFinder,
  formulasIn,
  formulasOf,
  formulasReadBy,
  isPositional,
  LONGEST_CODE,
  liveTextIn,
  readsItself,
  type TableFormula,
  withMarkedTexts,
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

/** Gives the number that a cell stands for, if any. */
type CellReader = (cell: XmlElement, notation: Notation) => Figure | null;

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
  const formulas = formulasOf(after).map((formula) => withMarkedTexts(formula, after));
  const changedTables = new Set(
    formulas.flatMap((formula) => {
      const { field, table } = formula;
      const old = findEarlier(field.key);
      const isChanged = old?.table !== table || hasOtherMarkedTexts(formula, old);
      return table && old?.table && isChanged ? table : [];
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

function hasOtherMarkedTexts({ marked }: TableFormula, old: TableFormula | undefined): boolean {
  return marked?.entries().some(([name, text]) => old?.marked?.get(name) !== text) ?? false;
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
  if (!now.field.isOpen) return undefined;
  // Other programs leave a total as it is when somebody changes its cells, and so while changes are tracked, too.
  for (const readOld of [readerFor(old), readUntracked]) {
    const [belowOld, belowNow] = [withoutHeading(old, readOld), withoutHeading(now, readCell)];
    const hasHeading = belowOld !== readOld || belowNow !== readCell;
    const result =
      (hasHeading ? understoodAfter(old, now, belowOld, belowNow) : undefined) ??
      understoodAfter(old, now, readOld, readCell);
    if (result) return result;
  }
  return outdatedAfter(old, now, readCell);
}

/** What a formula gives after an edit if it showed before what it gave then, in any of the ways to read its cells. */
function understoodAfter(
  old: TableFormula,
  now: TableFormula,
  readOld: CellReader,
  readNow: CellReader,
): Written | undefined {
  const { text } = old.field;
  for (const [index, { cells, result: notation }] of readingsOf(old).entries()) {
    const shown = figureIn(text, notation);
    const earlier = workOut(old, readOld, cells);
    if (!shown || !earlier || !isShown(earlier, shown)) continue;
    const reading = readingsOf(now)[index]!;
    const result = workOut(now, readNow, reading.cells);
    // The next smaller one stays.
    if (!result || Math.abs(result.value) > LARGEST) return { text };
    // Who wrote the result may have rounded otherwise, which is no reason to change it while its cells are the same.
    if (result.value === earlier.value && result.decimals === earlier.decimals)
      return { text, value: result.value };
    // Some results have as many decimals as the cells, others only those that they need, or always the same.
    const decimalsIn = [
      ({ value, decimals }: Figure) => Math.max(decimals, decimalsOf(value)),
      ({ value }: Figure) => decimalsOf(value),
    ].find((each) => !pictureOf(old) && each(earlier) === shown.decimals);
    return writtenLike(old, result.value, decimalsIn?.(result) ?? shown.decimals, reading.result);
  }
  return undefined;
}

/** Reads the cells that "=SUM(ABOVE)" adds up, without the heading that the first may be although it has a number. */
function withoutHeading(formula: TableFormula, readCell: CellReader): CellReader {
  const [first, ...others] = isPositional(formula) ? cellsReadBy(formula) : [];
  if (!first || !(isHeading(first, others) || isLabel(first, formula.table!))) return readCell;
  return (cell, notation) => (cell === first ? null : readCell(cell, notation));
}

/** Such as "2 nights in Bern" or "3 months to June 2024", but not "2 (was 3 nights)" or "42.00 for two nights". */
function isLabel(cell: XmlElement, table: XmlElement): boolean {
  const text = liveTextIn(cell);
  const hasCents = /^\D*\d[\d.,'’]*[.,]\d\d(?![\d.])/.test(text);
  return !hasCents && /^[^(]*\p{L}{4}/u.test(text) && !figureIn(text, notationOf(table));
}

/** Such as "2024" or "Q1", but not "CHF 30" above other amounts like that. 1900 and 2000 are rather amounts. */
function isHeading(cell: XmlElement, others: readonly XmlElement[]): boolean {
  const text = liveTextIn(cell).trim();
  const [unit] = /[^\d\s]+/.exec(text) ?? [];
  return (
    /^(?:\p{L}|(?:19|20)(?!00)\d\d(?![\d.,]))/u.test(text) &&
    !(unit && others.some((other) => liveTextIn(other).includes(unit)))
  );
}

/**
 * What a formula gives that had already not followed its cells, as other programs may change these alone. Nothing if it
 * can be read in two ways, or if no number of the table has changed, because somebody may have written that result.
 */
function outdatedAfter(
  old: TableFormula,
  now: TableFormula,
  readCell: CellReader,
): Written | undefined {
  const isSame = numbersIn(old.table!) === numbersIn(now.table!);
  if (isSame || now.field.isDeleted || !isClear(now, readCell) || readsItself(now))
    return undefined;
  const [written, ...others] = readingsOf(now).map(({ cells, result: notation }) => {
    const shown = figureIn(old.field.text, notation);
    const { value = Infinity } = workOut(now, readCell, cells) ?? {};
    if (!shown || Math.abs(value) > LARGEST) return undefined;
    const needed = pictureOf(old) ? 0 : decimalsOf(value);
    return writtenLike(old, value, Math.max(shown.decimals, needed), notation);
  });
  return others.every((other) => other?.text === written?.text) ? written : undefined;
}

/**
 * Whether all programs take the same cells for the numbers of a formula. They differ in what a date is, and in how far
 * "=SUM(ABOVE)" goes: a year above the numbers may be one of them, a blank cell their end, and a subtotal counted twice.
 * What a bookmark marks may be more than a number.
 */
function isClear(formula: TableFormula, readCell: CellReader): boolean {
  const cells = cellsReadBy(formula);
  const isNumber = (cell: XmlElement) => readCell(cell, notationOf(formula.table!)) !== null;
  if (!cells.every((cell) => isNumber(cell) || !/\d/.test(liveTextIn(cell)))) return false;
  if (formula.marked || hasThousandsOrDecimals(formula)) return false;
  if (!isPositional(formula)) return true;
  const [heading, ...others] = cells;
  const known = new Set(cells);
  const isSubtotal = (each: TableFormula) => cellsReadBy(each).some((cell) => known.has(cell));
  return (
    heading !== undefined &&
    !(isNumber(heading) && isHeading(heading, others)) &&
    others.every(isNumber) &&
    !formulasReadBy(formula).some(isSubtotal)
  );
}

/** Whether a formula has a number such as "1,250" where "," isn't the decimal point of the table. */
function hasThousandsOrDecimals(formula: TableFormula): boolean {
  const { point } = notationOf(formula.table!);
  const numbers = calculationOf(formula).matchAll(/(?<![\d.,])[1-9]\d{0,2}([.,])\d{3}(?!\d)/g);
  return numbers.some(([, sign]) => sign !== point);
}

/** A number in the form of the result that a formula had, with more decimals if its picture asks for them. */
function writtenLike(
  old: TableFormula,
  value: number,
  decimals: number,
  notation: Notation,
): Written {
  const picture = pictureOf(old);
  const [, asked = ""] = /[.,](0{1,9})(?![.,#0])/.exec(picture) ?? [];
  const figure = { value, decimals: Math.max(decimals, asked.length) };
  return { text: withFigure(old.field.text, figure, notation, picture), value };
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

/** How the numbers are written that formulas read. Others may be dates, or have points between their parts. */
const notationOf = cached((table: XmlElement): Notation => {
  const cells = new Set<XmlElement | undefined>();
  // Together they may read a great many, most of them again and again.
  for (const formula of formulasIn(table)) for (const cell of cellsReadBy(formula)) cells.add(cell);
  return notationIn([...cells.difference(formulaCellsIn(table))].map((cell) => liveTextIn(cell!)));
});

/** The same where a number with a note behind it, such as "1.5 (was 2)", is still that number. */
const notedNotationOf = cached(
  (table: XmlElement): Notation => ({ ...notationOf(table), notes: "behind" }),
);

/** The same for a cell that a formula names alone, as in "=A1*B1". Nobody does that with a text, so "about 2" is 2 there. */
const singleNotationOf = cached(
  (notation: Notation): Notation => (notation.notes ? { ...notation, notes: "around" } : notation),
);

/** The same for a formula that takes "Q1" and "12 h" for texts, as some programs do. */
const bareNotationOf = cached((table: XmlElement) => ({ ...notationOf(table), isBare: true }));

/** The same where only the results tell whether "1.499" has decimals. */
const notationWithResultsOf = cached((table: XmlElement) =>
  notationOf(table).point
    ? notationOf(table)
    : notationIn(cellRowsOf(table).flat().map(liveTextIn)),
);

/** The ways in which programs may read the cells of a formula and write its result. */
function readingsOf(formula: TableFormula): { cells: Notation; result: Notation }[] {
  const table = formula.table!;
  const [usual, shown] = [notationOf(table), notationWithResultsOf(table)];
  const readings = [
    { cells: notedNotationOf(table), result: usual },
    { cells: usual, result: usual },
    { cells: bareNotationOf(table), result: usual },
    { cells: shown, result: shown },
  ];
  // With the picture "0%", some programs show 25 as "25%", and others 0.25.
  return pictureOf(formula).includes("%")
    ? [...readings, { cells: usual, result: { ...usual, hasPlainPercents: true } }]
    : readings;
}

/** The numbers in the cells of a table, in a row. */
const numbersIn = cached((table: XmlElement): string =>
  cellRowsOf(table)
    .flat()
    .flatMap((cell) => liveFiguresIn(notationOf(table))(cell)?.value ?? [])
    .join(),
);

const formulaCellsIn = cached(
  (table: XmlElement): ReadonlySet<XmlElement | undefined> =>
    new Set(formulasIn(table).map(({ cell }) => cell)),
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

/** Reads cells as they were before the tracked changes in them. */
const readUntracked: CellReader = (cell, notation) => untrackedFiguresIn(notation)(cell);

const untrackedFiguresIn = cached((notation: Notation) =>
  cached((cell: XmlElement) => {
    const texts = paragraphsOf(cell).map((paragraph) =>
      piecesOf(paragraph).map((piece) => (insertionOf(piece) ? "" : piece.text)),
    );
    return figureIn(texts.map((each) => each.join("")).join(" "), notation);
  }),
);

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
const TOKEN = /\d+(?:[.,]\d+)?|\.\d+|\p{L}[\p{L}\p{N}_]*(?::[a-z]+\d+)?|\S/giu;

/**
 * What a formula gives; nothing if it has more in it than is known here. Each formula that is known has a result
 * whatever its cells read, also while somebody is typing there: a share of nothing is 0.
 */
function workOut(
  formula: TableFormula,
  readCell: CellReader,
  notation: Notation,
): Result | undefined {
  const code = calculationOf(formula);
  if (code.length > LONGEST_CODE) return undefined;
  const tokens = code.match(TOKEN) ?? [];
  let at = 0;
  let [decimals, rounding] = [0, 0];
  /** In how many functions the next number stands. A comma may separate it there from what follows. */
  let functions = 0;
  const point = notation.point ?? notationIn([formula.field.text]).point;
  const canSeparate = point !== "," && !code.includes(";");

  function numberIn(figure: Figure | null, isResult: boolean): number | [] {
    decimals = Math.max(decimals, figure?.decimals ?? 0);
    if (figure && isResult) rounding += 0.5 / 10 ** figure.decimals;
    return figure?.value ?? [];
  }

  /** The numbers in the cells or in the bookmark that a word names; nothing if it names none. */
  function numbersNamed(name = "", written = notation): number[] | undefined {
    const cells = cellsNamed(formula, name);
    if (cells)
      return cells.flatMap((cell) =>
        numberIn(readCell(cell, written), formulaCellsIn(formula.table!).has(cell)),
      );
    const text = formula.marked?.get(name.toLowerCase());
    return text === undefined ? undefined : [numberIn(figureIn(text, notation), true)].flat();
  }

  function numbersGiven(): number[] {
    if (tokens[at] !== "(") return numbersNamed(tokens[at++]) ?? [Number.NaN];
    const numbers: number[][] = [];
    functions++;
    do {
      at++;
      const isWhole = /^[,;)]$/.test(tokens[at + 1] ?? "");
      const cells = isWhole ? numbersNamed(tokens[at]) : undefined;
      if (cells) at++;
      numbers.push(cells ?? [sum()]);
    } while (/^[,;]$/.test(tokens[at] ?? ""));
    functions--;
    return tokens[at++] === ")" ? numbers.flat() : [Number.NaN];
  }

  function factor(): number {
    const token = tokens[at++] ?? "";
    if (token === "-") return -factor();
    if (token === "+") return factor();
    if (token === "(") {
      const value = sum();
      return tokens[at++] === ")" ? value : Number.NaN;
    }
    if (/^\.?\d/.test(token)) {
      const [whole, next] = token.split(",");
      if (!next || functions === 0 || !canSeparate) return Number(token.replace(",", "."));
      tokens.splice(at, 0, ",", next);
      return Number(whole);
    }
    const work = FUNCTIONS.get(token.toLowerCase());
    if (work) return work(numbersGiven());
    const numbers = token.includes(":")
      ? undefined
      : numbersNamed(token, singleNotationOf(notation));
    return numbers ? (numbers[0] ?? 0) : Number.NaN;
  }

  function share(): number {
    let value = factor();
    for (; tokens[at] === "%"; at++) value /= 100;
    return value;
  }

  function product(): number {
    let value = share();
    while (tokens[at] === "*" || tokens[at] === "/") {
      const divides = tokens[at++] === "/";
      const other = share();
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
