// Who adds an item to an invoice by its texts writes its amount as a number. Where that is what the formulas of the
// other items give, it becomes one of these, or it would stay the same when somebody changes the item.
import { paragraphsOf, rowsOf } from "../model/blocks.ts";
import { holdsFields } from "../model/computed-fields.ts";
import { hasResultLike } from "../model/formula-results.ts";
import { piecesOf, plainTextOf } from "../model/pieces.ts";
import {
  type CellPlace,
  type CellRange,
  cellRowsOf,
  cellsReadInRow,
  formulasIn,
  formulasOf,
  placeOf,
  type TableFormula,
  withCells,
  withMarkedTexts,
} from "../model/table-formulas.ts";
import type { PackageState } from "../package/package.ts";
import type { XmlElement } from "../xml/tree.ts";
import type { Editing } from "./editing.ts";
import { leavesAsField, leavesCutAt, offsetsOf, withLeaves } from "./leaves.ts";
import { replaceElements } from "./rewrite.ts";

/** The document after an edit, in which the rows that it has added to a table calculate like the others. */
export function withAmountsCalculated(
  before: PackageState,
  after: PackageState,
  editing: Editing,
): PackageState {
  const earlier = new Map(formulasOf(before).map(({ table }) => [table?.key, table]));
  const written = new Map<number, XmlElement>();
  for (const table of new Set(formulasOf(after).map((formula) => formula.table))) {
    const old = earlier.get(table?.key);
    if (!table || !old || old === table) continue;
    const known = new Set(rowsOf(old).map(({ key }) => key));
    if (rowsOf(table).every(({ key }) => known.has(key))) continue;
    // A sum below the items reads none in its row.
    const models = formulasIn(table)
      .filter((each) => each.table === table && cellsReadInRow(each).length > 0)
      .map((each) => withMarkedTexts(each, after));
    const columns = Map.groupBy(models, (model) => placeOf(model)!.column);
    for (const [row, { key }] of rowsOf(table).entries()) {
      if (known.has(key)) continue;
      for (const [column, peers] of columns) {
        const place = { row, column };
        const paragraph = nextTo(place, peers, table)
          .values()
          .map((model) => withFormulaLike(model, place, editing))
          .find(Boolean);
        if (paragraph) written.set(paragraph.key, paragraph);
      }
    }
  }
  return written.size > 0 ? replaceElements(after, written) : after;
}

function isInRow({ first, last }: CellRange, row: number): boolean {
  return first.row === row && last.row === row;
}

/** The next of a column's formulas above and below a place, in rows with as many cells. One may be that of a total. */
function nextTo(
  { row }: CellPlace,
  formulas: readonly TableFormula[],
  table: XmlElement,
): TableFormula[] {
  const rows = cellRowsOf(table);
  const isAlike = (other: number) => rows[other]!.length === rows[row]!.length;
  const places = formulas.map((formula) => ({ formula, at: placeOf(formula)!.row }));
  const above = places.findLast(({ at }) => at < row && isAlike(at));
  const below = places.find(({ at }) => at >= row && isAlike(at));
  return [above, below].flatMap((each) => each?.formula ?? []);
}

/** The paragraph of a new cell with a formula around its number, if one like the model gives just that there. */
function withFormulaLike(
  model: TableFormula,
  place: CellPlace,
  editing: Editing,
): XmlElement | undefined {
  const cell = cellRowsOf(model.table!)[place.row]![place.column]!;
  const [paragraph, ...others] = paragraphsOf(cell);
  if (!paragraph || others.length > 0 || holdsFields(paragraph)) return undefined;
  const { begin, end } = amountIn(paragraph, model);
  const text = plainTextOf(paragraph).slice(begin, end);
  const code = codesAt(place, model).find((each) => {
    const field = { ...model.field, code: each, text, isDeleted: false };
    return hasResultLike(model, { ...model, field, paragraph, cell });
  });
  if (code === undefined) return undefined;
  const leaves = leavesCutAt(paragraph, begin, end);
  const offsets = offsetsOf(leaves);
  const [first, last] = [offsets.lastIndexOf(begin), offsets.indexOf(end)];
  const field = leavesAsField(leaves.slice(first, last), code, leaves[first]!);
  return withLeaves(paragraph, leaves.toSpliced(first, last - first, ...field), editing);
}

/** Where the number stands in a new cell: between the texts that stand around the formula, or else anywhere. */
function amountIn(paragraph: XmlElement, { paragraph: peer, field }: TableFormula) {
  const text = plainTextOf(paragraph);
  const pieces = piecesOf(peer);
  const [before, after] = [pieces.slice(0, field.first), pieces.slice(field.last + 1)].map((each) =>
    each.map((piece) => piece.text).join(""),
  );
  return text.startsWith(before!) && text.endsWith(after!)
    ? { begin: before!.length, end: text.length - after!.length }
    : { begin: 0, end: text.length };
}

/**
 * What a formula may be in another row: a balance goes on with the row above, and a share with the same rate, which
 * stands anywhere.
 */
function codesAt({ row }: CellPlace, model: TableFormula): string[] {
  const own = placeOf(model)!.row;
  const moved = ({ first, last }: CellRange) => {
    const [top, bottom] = [first, last].map((each) => ({ ...each, row: each.row - own + row }));
    return top!.row < 0 ? undefined : { first: top!, last: bottom! };
  };
  const { code } = model.field;
  return [
    withCells(code, moved),
    withCells(code, (range) => (isInRow(range, own) ? moved(range) : range)),
  ].filter((each) => each !== undefined);
}
