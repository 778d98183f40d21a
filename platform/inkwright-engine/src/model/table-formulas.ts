// Formulas in tables name the cells that they read by their places, such as "B2" or "D2:D4". Other programs work them
// out anew whenever they open a file.
import type { PackageState } from "../package/package.ts";
import { cached, child, elementsOf, type XmlElement } from "../xml/tree.ts";
import { cellsOf, columnsOf, paragraphsOf, rowsOf } from "./blocks.ts";
import { bookmarkedParagraphs, bookmarkedPieces } from "./bookmarks.ts";
import {
  type ComputedField,
  computedFieldsIn,
  holdsFields,
  paragraphsWithFields,
} from "./computed-fields.ts";
import { storyPartsOf } from "./parts.ts";
import { liveTextOf, textBoxesIn } from "./pieces.ts";
import { columnsIn } from "./properties.ts";

/** A formula, and the innermost table and cell around it, if any. */
export interface TableFormula {
  readonly field: ComputedField;
  readonly paragraph: XmlElement;
  readonly table: XmlElement | undefined;
  readonly cell: XmlElement | undefined;
  /** What the bookmarks mark whose names stand in formulas, if it was asked for. Names are in lower case. */
  readonly marked?: ReadonlyMap<string, string>;
}

/** The place of a cell, counted from 0. Merged cells count as one in their row. */
export interface CellPlace {
  readonly row: number;
  readonly column: number;
}

/** The cells between two corners, which may be the same. */
export interface CellRange {
  readonly first: CellPlace;
  readonly last: CellPlace;
}

/** A longer code is no calculation that somebody wrote. */
export const LONGEST_CODE = 500;

/** The formulas of a document. */
export const formulasOf = cached((state: PackageState): readonly TableFormula[] =>
  paragraphsWithFields(state).some((paragraph) => computedFieldsIn(paragraph).some(isFormula))
    ? storyPartsOf(state).flatMap(({ root }) => formulasIn(root))
    : [],
);

export const formulasByKey = cached(
  (state: PackageState): ReadonlyMap<number, TableFormula> =>
    new Map(formulasOf(state).map((each) => [each.field.key, each])),
);

/** Gives a formula as it was, by its present key. */
export type FormulaFinder = (key: number) => TableFormula | undefined;

/** Finds formulas in the first of these states that has them, with what their bookmarks mark there. */
export function formulasFrom(...states: readonly PackageState[]): FormulaFinder {
  return (key) => {
    const state = states.find((each) => formulasByKey(each).has(key));
    return state && withMarkedTexts(formulasByKey(state).get(key)!, state);
  };
}

/** A formula of a document with what the bookmarks mark that it names, such as the total of another table. */
export function withMarkedTexts(formula: TableFormula, state: PackageState): TableFormula {
  return bookmarksNamedIn(formula.field).length > 0
    ? { ...formula, marked: markedTextsIn(state) }
    : formula;
}

/** Whether a formula of a document names a bookmark. */
export const hasNamedBookmarks = cached((state: PackageState) => markedTextsIn(state).size > 0);

const markedTextsIn = cached((state: PackageState): ReadonlyMap<string, string> => {
  const names = new Set(formulasOf(state).flatMap(({ field }) => bookmarksNamedIn(field)));
  if (names.size === 0) return new Map();
  return new Map(
    [...bookmarkedParagraphs(state, names)].flatMap(([name, paragraph]) => {
      const pieces = bookmarkedPieces(paragraph, name);
      return pieces ? [[name, pieces.map(({ text }) => text).join("")] as const] : [];
    }),
  );
});

/** The formulas under an element. */
export const formulasIn = cached((parent: XmlElement): readonly TableFormula[] => {
  const found: TableFormula[] = [];
  // There may be too many to pass them as arguments.
  const addWithin = (each: XmlElement) => {
    for (const formula of formulasIn(each)) found.push(formula);
  };
  const visit = (each: XmlElement, table?: XmlElement, cell?: XmlElement) => {
    if (each.name === "w:p") {
      if (!holdsFields(each)) return;
      for (const field of computedFieldsIn(each))
        if (isFormula(field)) found.push({ field, paragraph: each, table, cell });
      textBoxesIn(each).forEach(addWithin);
    } else if (each.name === "w:tbl" && each !== parent) addWithin(each);
    else
      for (const node of elementsOf(each)) visit(node, table, node.name === "w:tc" ? node : cell);
  };
  visit(parent, parent.name === "w:tbl" ? parent : undefined);
  return found;
});

function isFormula({ instruction }: ComputedField): boolean {
  return instruction.keyword === "=";
}

/** What a formula calculates, without the picture of its result and other switches. */
export function calculationOf({ field }: Pick<TableFormula, "field">): string {
  return /^\s*=([^\\]*)/.exec(field.code)?.[1] ?? "";
}

/** Whether a formula reads cells by where it stands itself, as in "=SUM(ABOVE)". */
export function isPositional({ field }: TableFormula): boolean {
  return field.code.search(SIDE) >= 0;
}

/** Whether it reads those of its column in that way, or those of its row. */
export function hasSide({ field }: TableFormula, line: "column" | "row"): boolean {
  const sides = field.code.match(SIDE) ?? [];
  return sides.some((side) => /above|below/i.test(side) === (line === "column"));
}

/** Matches the words for the cells beside a formula. */
const SIDE = /\b(?:above|below|left|right)\b/gi;

/** The cells of each row of a table. */
export const cellRowsOf = cached((table: XmlElement) => rowsOf(table).map(cellsOf));

/** The text of a cell, without what is deleted. */
export const liveTextIn = cached((cell: XmlElement): string =>
  paragraphsOf(cell).map(liveTextOf).join(" "),
);

/** The places of a table's cells, by their keys. */
export const placesIn = cached(
  (table: XmlElement): ReadonlyMap<number, CellPlace> =>
    new Map(
      cellRowsOf(table).flatMap((cells, row) =>
        cells.map(({ key }, column) => [key, { row, column }] as const),
      ),
    ),
);

/** Where a formula stands in its table. */
export function placeOf({ table, cell }: TableFormula): CellPlace | undefined {
  return table && cell && placesIn(table).get(cell.key);
}

/** Matches a text, the switches at the end, and a cell or range with the word before it. */
const REFERENCE =
  /"[^"]*"?|\\.*|(?<![\p{L}\p{N}_.])(\p{L}[\p{L}\p{N}_]*\s+)?([a-z]{1,2})([1-9]\d{0,4})(?:\s*:\s*([a-z]{1,2})([1-9]\d{0,4}))?(?![\p{L}\p{N}_.(])/gisu;

/** Matches what else can name cells: whole columns and rows, and "R1C2". */
const OTHER_REFERENCE =
  /(?<![\p{L}\p{N}_.])(?:[a-z]{1,2}\s*:\s*[a-z]{1,2}|\d+\s*:\s*\d+|R\d*C\d+)(?![\p{L}\p{N}_.(])/iu;

/** What stands before a cell without brackets, as in "sum A1:A3". Any other word is the name of another table. */
const OPERATORS = new Set(
  "sum mean average count min max product sqrt pow round abs sign int mod and or xor not if eq neq l g leq geq phd sin cos tan asin acos atan".split(
    " ",
  ),
);

/**
 * The code of a formula with other cells in the place of those that it reads in its own table; nothing if `follow`
 * finds none for some of them, or if the formula names them in another way.
 */
export function withCells(
  code: string,
  follow: (range: CellRange, isOneCell: boolean) => CellRange | undefined,
): string | undefined {
  if (OTHER_REFERENCE.test(code.replace(/"[^"]*"?|\\.*/gs, ""))) return undefined;
  let isLost = false;
  const changed = code.replace(
    REFERENCE,
    (all, word = "", column?: string, row?: string, lastColumn = column, lastRow = row) => {
      if (!column || (word && !OPERATORS.has(word.trim().toLowerCase()))) return all;
      const [first, last] = [placeNamed(column, row!), placeNamed(lastColumn!, lastRow!)];
      const isOneCell = /^[a-z]+\d+$/i.test(all.slice(word.length));
      const range = follow({ first, last }, isOneCell);
      isLost ||= !range;
      if (!range) return all;
      const name = `${nameOf(range.first)}${isOneCell ? "" : `:${nameOf(range.last)}`}`;
      return word + (/[a-z]/.test(column) ? name.toLowerCase() : name);
    },
  );
  return isLost ? undefined : changed;
}

/** Whether a formula has only cells, numbers and functions, and so tells nothing else about its document. */
export function hasOnlyCells(formula: TableFormula): boolean {
  const calculation = calculationOf(formula);
  const [, ...switches] = formula.field.code.split("\\");
  return (
    /^[\p{L}\d\s.,;:+\-*/^()%<>=|]*$/u.test(calculation) &&
    unknownWordsIn(calculation).length === 0 &&
    switches.every((each) => /^(?:#[\s"#0x.,;%+\-()\p{Sc}]*|\*\s*mergeformat\s*)$/iu.test(each))
  );
}

/** The words in a formula that stand for no function and no cells. They may name bookmarks. */
function unknownWordsIn(calculation: string): string[] {
  const words = calculation.match(/[\p{L}\p{N}_]+/gu) ?? [];
  return words.filter(
    (word) =>
      /\p{L}/u.test(word) &&
      !OPERATORS.has(word.toLowerCase()) &&
      word.search(SIDE) !== 0 &&
      rangesIn(word).length === 0,
  );
}

// Fields last longer than what is known of their tables, which changes with every key in one of these.
const bookmarksNamedIn = cached((field: ComputedField): readonly string[] => {
  if (field.code.length > LONGEST_CODE) return [];
  return unknownWordsIn(calculationOf({ field })).map((word) => word.toLowerCase());
});

const rangesNamedIn = cached(({ code }: ComputedField): readonly CellRange[] => rangesIn(code));

/** The cells and ranges that a code names. */
function rangesIn(code: string): CellRange[] {
  const ranges: CellRange[] = [];
  withCells(code, (range) => {
    ranges.push(range);
    return range;
  });
  return ranges;
}

/** The cells that a name such as "B2", "D2:D4" or "above" stands for in a formula. */
export function cellsNamed(formula: TableFormula, name: string): XmlElement[] | undefined {
  const [range] = rangesIn(name);
  return range && formula.table ? cellsWithin(formula.table, range) : cellsBeside(formula, name);
}

function cellsWithin(table: XmlElement, { first, last }: CellRange): XmlElement[] {
  return cellRowsOf(table)
    .slice(first.row, last.row + 1)
    .flatMap((cells) => cells.slice(first.column, last.column + 1));
}

/** The cells beside a formula to which a word such as "above" points. */
function cellsBeside(formula: TableFormula, side: string): XmlElement[] | undefined {
  const own = placeOf(formula);
  if (!own) return undefined;
  const rows = rowsOf(formula.table!);
  const row = rows[own.row]!;
  const inColumn = (each: XmlElement) => cellInColumn(each, row, own.column) ?? [];
  switch (side.toLowerCase()) {
    case "above":
      return rows.slice(0, own.row).flatMap(inColumn);
    case "below":
      return rows.slice(own.row + 1).flatMap(inColumn);
    case "left":
      return cellsOf(row).slice(0, own.column);
    case "right":
      return cellsOf(row).slice(own.column + 1);
    default:
      return undefined;
  }
}

/**
 * The cell of a row above or below a cell of another one. Where cells are merged in only one of them, such as those
 * before a total, it is the one with the same borders.
 */
function cellInColumn(row: XmlElement, other: XmlElement, column: number): XmlElement | undefined {
  const cells = cellsOf(row);
  if (cells.length === cellsOf(other).length) return cells[column];
  const borders = bordersIn(other)[column];
  return cells[bordersIn(row).indexOf(borders!)];
}

/** Between which borders of the table's grid each cell of a row stands. */
const bordersIn = cached((row: XmlElement): readonly string[] => {
  let end = columnsIn(child(row, "w:trPr"), "w:gridBefore", 0);
  return cellsOf(row).map((cell) => {
    const start = end;
    end += columnsOf(cell);
    return `${start}-${end}`;
  });
});

/** The single cells that a formula names. */
export function cellsNamedIn({ field }: TableFormula): CellPlace[] {
  return rangesNamedIn(field).flatMap(({ first, last }) => (isSamePlace(first, last) ? first : []));
}

/** The cells of its table that a formula reads. */
export const cellsReadBy = cached((formula: TableFormula): readonly XmlElement[] => {
  const { field, table } = formula;
  if (!table || field.code.length > LONGEST_CODE) return [];
  const sides = [...field.code.matchAll(SIDE)].map(([side]) => cellsBeside(formula, side) ?? []);
  return [...sides, ...rangesNamedIn(field).map((range) => cellsWithin(table, range))].flat();
});

/** Those of them that stand in its own row. */
export function cellsReadInRow(formula: TableFormula): XmlElement[] {
  const own = placeOf(formula);
  const row = own && cellRowsOf(formula.table!)[own.row];
  return cellsReadBy(formula).filter((cell) => row?.includes(cell));
}

const formulasByCell = cached((table: XmlElement) =>
  Map.groupBy(formulasIn(table), ({ cell }) => cell),
);

/** The formula in a cell, if any. */
export function formulaAt(
  table: XmlElement | undefined,
  { row, column }: CellPlace,
): TableFormula | undefined {
  return table && formulasByCell(table).get(cellRowsOf(table)[row]?.[column])?.[0];
}

/** The formulas of its table whose results a formula reads. */
export const formulasReadBy = cached((formula: TableFormula): readonly TableFormula[] =>
  cellsReadBy(formula).flatMap((cell) => formulasByCell(formula.table!).get(cell) ?? []),
);

/** Whether a formula reads its own result by way of others. */
export function readsItself(formula: TableFormula): boolean {
  const found = new Set([formula]);
  // A set also gives what is added to it meanwhile.
  for (const each of found)
    for (const other of formulasReadBy(each)) {
      if (other.field === formula.field) return true;
      found.add(other);
    }
  return false;
}

export function isSamePlace(a: CellPlace, b: CellPlace): boolean {
  return a.row === b.row && a.column === b.column;
}

export function includes({ first, last }: CellRange, { row, column }: CellPlace): boolean {
  return first.row <= row && row <= last.row && first.column <= column && column <= last.column;
}

function placeNamed(column: string, row: string): CellPlace {
  const letters = [...column.toUpperCase()];
  const number = letters.reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0);
  return { row: Number(row) - 1, column: number - 1 };
}

function nameOf({ row, column }: CellPlace): string {
  const letter = (index: number) => String.fromCharCode(65 + index);
  const letters = column < 26 ? "" : letter(Math.floor(column / 26) - 1);
  return `${letters}${letter(column % 26)}${row + 1}`;
}
