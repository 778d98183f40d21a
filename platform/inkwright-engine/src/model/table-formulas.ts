// Formulas in tables name the cells that they read by their places, such as "B2" or "D2:D4". Other programs work them
// out anew whenever they open a file.
import type { PackageState } from "../package/package.ts";
import { cached, elementsOf, type XmlElement } from "../xml/tree.ts";
import { cellsOf, rowsOf } from "./blocks.ts";
import {
  type ComputedField,
  computedFieldsIn,
  holdsFields,
  paragraphsWithFields,
} from "./computed-fields.ts";
import { storyPartsOf } from "./parts.ts";
import { textBoxesIn } from "./pieces.ts";

/** A formula, and the innermost table and cell around it, if any. */
export interface TableFormula {
  readonly field: ComputedField;
  readonly paragraph: XmlElement;
  readonly table: XmlElement | undefined;
  readonly cell: XmlElement | undefined;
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

/** Finds formulas in the first of these states that has them. */
export function formulasFrom(...states: readonly PackageState[]): FormulaFinder {
  return (key) => states.map((each) => formulasByKey(each).get(key)).find(Boolean);
}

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

/** Whether a formula reads cells by where it stands itself, as in "=SUM(ABOVE)". */
export function isPositional({ field }: TableFormula): boolean {
  return field.code.search(SIDE) >= 0;
}

/** Matches the words for the cells beside a formula. */
const SIDE = /\b(?:above|below|left|right)\b/gi;

/** The cells of each row of a table. */
export const cellRowsOf = cached((table: XmlElement) => rowsOf(table).map(cellsOf));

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

/** The cells that a name such as "B2" or "D2:D4" stands for. */
export function rangeNamed(name: string): CellRange | undefined {
  const [, column, row, lastColumn = column, lastRow = row] =
    /^([a-z]{1,2})([1-9]\d{0,4})(?::([a-z]{1,2})([1-9]\d{0,4}))?$/i.exec(name) ?? [];
  if (!column) return undefined;
  return { first: placeNamed(column, row!), last: placeNamed(lastColumn!, lastRow!) };
}

/** The cells beside a formula to which a word such as "above" points. */
export function rangeBeside(formula: TableFormula, side: string): CellRange | undefined {
  const own = placeOf(formula);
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

/** The cells that a formula reads by where it stands itself. */
export function rangesBeside(formula: TableFormula): CellRange[] {
  return [...formula.field.code.matchAll(SIDE)].flatMap(
    ([side]) => rangeBeside(formula, side) ?? [],
  );
}

/** The cells that a formula reads in its table. */
export function rangesReadBy(formula: TableFormula): CellRange[] {
  const ranges = rangesBeside(formula);
  withCells(formula.field.code, (range) => {
    ranges.push(range);
    return range;
  });
  return ranges;
}

/** The formulas of its table whose results a formula reads. */
const formulasReadBy = cached((formula: TableFormula): readonly TableFormula[] => {
  const { table } = formula;
  if (!table) return [];
  const ranges = rangesReadBy(formula);
  return formulasIn(table).filter((each) => {
    const place = placeOf(each);
    return place && ranges.some((range) => includes(range, place));
  });
});

/** Whether a formula reads its own result by way of others. */
export function readsItself(formula: TableFormula): boolean {
  const found = new Set([formula]);
  // A set also gives what is added to it meanwhile.
  for (const each of found)
    for (const other of formulasReadBy(each)) {
      if (other === formula) return true;
      found.add(other);
    }
  return false;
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
