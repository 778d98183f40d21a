// Rows and columns come and go, and the formulas of a table go on reading the cells that they read before. One whose
// cells are gone becomes plain text with what it shows, because other programs would work it out wrongly.
import { cellsOf, paragraphsOf, rowsOf } from "../model/blocks.ts";
import { fieldPartOf, isFieldCode, type Leaf, liveTextOf, piecesOf } from "../model/pieces.ts";
import {
  type CellPlace,
  type CellRange,
  calculationOf,
  cellRowsOf,
  cellsNamedIn,
  cellsReadBy,
  formulaAt,
  formulasByKey,
  formulasIn,
  formulasOf,
  hasOnlyCells,
  hasSide,
  includes,
  isPositional,
  isSamePlace,
  liveTextIn,
  placeOf,
  placesIn,
  readsItself,
  type TableFormula,
  withCells,
} from "../model/table-formulas.ts";
import type { PackageState } from "../package/package.ts";
import {
  cached,
  element,
  elementsOf,
  withAttributes,
  withChildren,
  type XmlElement,
} from "../xml/tree.ts";
import { beginEditing, type Editing } from "./editing.ts";
import { withFormulasRenewed } from "./field-renewal.ts";
import { withLeaves } from "./leaves.ts";
import type { Excerpt } from "./moved-ranges.ts";
import { replaceElements } from "./rewrite.ts";

/** Gives the places of a cell by its key. One that is being moved may have two. */
type PlaceFinder = (key: number) => readonly CellPlace[];

/** Gives the cells that are now what a range of an earlier table was; nothing if they are gone. */
type Follower = (range: CellRange) => CellRange | undefined;

/** A formula with its new code, or with none if it becomes plain text. */
type NewCode = readonly [formula: TableFormula, code: string | undefined];

/**
 * The document after an edit, in which formulas read the cells that they read before it. A formula with another code
 * than it had was written for the table as it is now. Where the edit brings back what there was in an `earlier` state,
 * sums take in the rows again that they had then.
 */
export function withFormulasFollowing(
  state: PackageState,
  before: PackageState,
  earlier: PackageState = before,
): PackageState {
  const codes = formulasOf(state).flatMap((formula): NewCode[] => {
    const { key, code } = formula.field;
    const [present, first] = [before, earlier].map((each) => formulasByKey(each).get(key));
    const old = hasFollowed(first, present)
      ? first
      : [present, first].find((each) => each?.field.code === code);
    if (!old?.table || old.table === formula.table) return [];
    return [[formula, codeFollowing(old, formula)]];
  });
  return withoutCircles(withCodes(state, codes), before);
}

/**
 * A new formula that reads its own result by way of others becomes text. That happens to the tax of an invoice where it
 * is copied to the items.
 */
function withoutCircles(state: PackageState, before: PackageState): PackageState {
  const known = formulasByKey(before);
  const added = formulasOf(state).filter(({ field }) => !known.has(field.key));
  return withCodes(
    state,
    added.filter(readsItself).map((formula) => [formula, undefined]),
  );
}

/** Whether a formula still reads what it read in an earlier state, as far as that is there, or has itself gone. */
function hasFollowed(
  old: TableFormula | undefined,
  now: TableFormula | undefined,
): old is TableFormula {
  return old !== now && old !== undefined && codeFollowing(old, now) === now?.field.code;
}

/**
 * The document after a paste of these blocks, whose copies have the same cells. The formulas in them read the copies of
 * the cells that they read, or else these cells themselves, or become text. Sums take in the rows again that were cut out of them.
 */
export function withFormulasPasted(
  before: PackageState,
  state: PackageState,
  { state: source, blocks }: Excerpt,
  copies: readonly XmlElement[],
): PackageState {
  const known = formulasByKey(source);
  const [old, fresh] = [blocks, copies].map((each) => element("w:body", undefined, each));
  const [cells, copiedCells] = [old!, fresh!].map(cellsWithin);
  const copyOfCell = new Map(cells!.map(({ key }, index) => [key, copiedCells![index]?.key]));
  const copied = new Map(
    formulasIn(fresh!).map(({ field }, index) => [field.key, formulasIn(old!)[index]?.field.key]),
  );

  const movedBetween = cached((from: XmlElement) =>
    cached((now: XmlElement) => movedRows(from, now, copyOfCell)),
  );

  const codes = formulasOf(state).flatMap((formula): NewCode[] => {
    const { key } = formula.field;
    const find = finderIn(formula.table);
    const findCopy = (cell: number) => find(copyOfCell.get(cell) ?? -1);
    const original = known.get(copied.get(key) ?? key);
    if (!original) return [];
    if (copied.has(key)) {
      const along = copiedAlong(original, formula);
      const followCopies = wholeFollower(original.table, findCopy);
      const followOriginals = wholeFollower(original.table, find);
      const follow: Follower = (range) =>
        along?.follow(range) ?? followCopies(range) ?? followOriginals(range);
      const isLost =
        isPositional(original) &&
        !along?.keepsSides &&
        textsReadBy(formula) !== textsReadBy(original);
      return [[formula, isLost ? undefined : codeBy(follow, original, formula)]];
    }
    const present = formulasByKey(before).get(key);
    if (!original.table || !present?.table || !hasFollowed(original, present)) return [];
    const moved = movedBetween(original.table)(present.table);
    if (moved.length === 0) return [];
    const findBoth = (cell: number) => [...find(cell), ...findCopy(cell)];
    return [[formula, codeBy(follower(original.table, findBoth, moved), original, formula)]];
  });
  // The cells may have changed since they were copied.
  return withFormulasRenewed(withCodes(state, codes), (key) => known.get(copied.get(key) ?? -1));
}

/**
 * The formulas among blocks that were copied out of a document and read nothing but cells that came along, with the
 * codes that name these there.
 */
export function formulasCopied(
  copy: XmlElement,
  source: PackageState,
): (readonly [formula: TableFormula, code: string])[] {
  const known = formulasByKey(source);
  return formulasIn(copy).flatMap((formula) => {
    const original = known.get(formula.field.key);
    if (!original?.table || !formula.table || !hasOnlyCells(original)) return [];
    if (isPositional(original) && placesIn(formula.table).size !== placesIn(original.table).size)
      return [];
    const follow = wholeFollower(original.table, finderIn(formula.table));
    const code = codeBy(follow, original, formula);
    return code === undefined ? [] : [[formula, code] as const];
  });
}

/**
 * How a formula goes on that was copied to another row of its column, or to another column of its row: it reads there
 * what it read in its own.
 */
function copiedAlong(original: TableFormula, copy: TableFormula) {
  const [from, to] = [placeOf(original), placeOf(copy)];
  if (!from || !to || original.table!.key !== copy.table!.key) return undefined;
  const line = from.column === to.column ? "row" : "column";
  if (line === "column" && from.row !== to.row) return undefined;
  const follow: Follower = ({ first, last }) =>
    first[line] === from[line] && last[line] === from[line]
      ? { first: { ...first, [line]: to[line] }, last: { ...last, [line]: to[line] } }
      : undefined;
  return { follow, keepsSides: !hasSide(original, line === "row" ? "column" : "row") };
}

function textsReadBy(formula: TableFormula): string {
  return cellsReadBy(formula).map(liveTextIn).join("\n");
}

/** The rows of an earlier table that were copied, and in which nothing is left since. */
function movedRows(
  from: XmlElement,
  now: XmlElement,
  copies: ReadonlyMap<number, unknown>,
): number[] {
  const left = new Set(rowsOf(now).flatMap((row) => (isBlank(row) ? [] : row.key)));
  return rowsOf(from).flatMap((row, index) =>
    !left.has(row.key) && cellsOf(row).some(({ key }) => copies.has(key)) ? index : [],
  );
}

function isBlank(row: XmlElement): boolean {
  return paragraphsOf(row).every((paragraph) => liveTextOf(paragraph) === "");
}

function cellsWithin(parent: XmlElement): XmlElement[] {
  return elementsOf(parent).flatMap((each) =>
    each.name === "w:tc" ? [each, ...cellsWithin(each)] : cellsWithin(each),
  );
}

/** The code by which a formula reads the cells that it read in an earlier table; nothing if they are gone. */
function codeFollowing(old: TableFormula, now: TableFormula | undefined): string | undefined {
  if (!old.table || !now?.table) return undefined;
  const follow = followerBetween(old.table)(now.table);
  if (!follow && !balanceBeside(old, now)) return old.field.code;
  return codeBy(follow ?? ((range) => range), old, now);
}

/** There is none between tables with the same cells at the same places. */
const followerBetween = cached((from: XmlElement) =>
  cached((to: XmlElement): Follower | null => {
    const places = placesIn(to);
    const isSame = placesIn(from)
      .entries()
      .every(([key, { row, column }]) => {
        const place = places.get(key);
        return place?.row === row && place.column === column;
      });
    return isSame ? null : follower(from, finderIn(to));
  }),
);

function codeBy(follow: Follower, old: TableFormula, now: TableFormula) {
  const own = placeOf(now);
  const balance = balanceBeside(old, now);
  return withCells(old.field.code, (range, isOneCell) => {
    const isBalance = isOneCell && balance && isSamePlace(range.first, balance.earlier);
    const followed = isBalance ? { first: balance.place, last: balance.place } : follow(range);
    if (!followed || !own) return followed;
    // A sum can't read itself.
    if (includes(followed, own)) return undefined;
    return isOneCell ? followed : withNewRows(followed, range, old, now);
  });
}

/**
 * Where the amount stood with which a running balance went on, and the one with which it goes on now: it reads the next
 * one above or below, whatever rows come and go between them. So does a total that repeats the last balance.
 */
function balanceBeside(old: TableFormula, now: TableFormula) {
  for (const step of [-1, 1]) {
    const earlier = cellReadBeside(old, step);
    const place = earlier && filledCellBeside(now, step);
    if (!place) continue;
    const next = formulaAt(now.table, place);
    const nextBefore = placesIn(old.table!).get(next?.cell?.key ?? -1);
    // That one may have come back, and doesn't go on with what is above it yet.
    const other = (nextBefore && formulaAt(old.table, nextBefore)) ?? next;
    const balances = [old, formulaAt(old.table, earlier), other].filter(
      (each) => each && isBalance(each),
    );
    // An amount that goes on with no other itself, such as a fee in front of the total, is no balance.
    if (balances.length >= 2) return { earlier, place };
  }
  return undefined;
}

/** Whether a formula adds cells of its row to the next amount above or below it. */
function isBalance(formula: TableFormula): boolean {
  const cells = cellsNamedIn(formula);
  const row = placeOf(formula)?.row;
  return (
    !/[*/]/.test(calculationOf(formula)) &&
    cells.some((each) => each.row === row) &&
    [-1, 1].some((step) => cellReadBeside(formula, step))
  );
}

/** The cell above or below a formula that it names, with nothing between them. It may itself be deleted by now. */
function cellReadBeside(formula: TableFormula, step: number): CellPlace | undefined {
  const own = placeOf(formula);
  const named = cellsNamedIn(formula).filter(
    ({ row, column }) => own?.column === column && (row - own.row) * step > 0,
  );
  // Most formulas name none, and looking for the next number may take long.
  if (named.length === 0) return undefined;
  const end = filledCellBeside(formula, step)?.row ?? step * Infinity;
  return named.find(({ row }) => (end - row) * step >= 0);
}

/** The next cell above or below a formula that has a number in it. */
function filledCellBeside(formula: TableFormula, step: number): CellPlace | undefined {
  const own = placeOf(formula);
  if (!own) return undefined;
  const rows = cellRowsOf(formula.table!);
  let row = own.row + step;
  while (rows[row] && !hasNumber(rows[row]![own.column])) row += step;
  return rows[row] && { row, column: own.column };
}

function hasNumber(cell: XmlElement | undefined): boolean {
  return cell !== undefined && /\d/.test(liveTextIn(cell));
}

/**
 * A range that went down to the row above its formula, or up to the first row, still does when there are new rows
 * between. Else the last item of an invoice would be missing in its sum.
 */
function withNewRows(
  { first, last }: CellRange,
  earlier: CellRange,
  old: TableFormula,
  now: TableFormula,
): CellRange {
  const [own, ownBefore] = [placeOf(now)!, placeOf(old)];
  const [rows, known] = [cellRowsOf(now.table!), placesIn(old.table!)];
  const isNew = (row: number) => row !== own.row && rows[row]!.every(({ key }) => !known.has(key));
  let [top, bottom] = [first.row, last.row];
  if (earlier.first.row === 1) while (top > 1 && isNew(top - 1)) top--;
  if (earlier.last.row + 1 === ownBefore?.row)
    while (bottom < own.row && isNew(bottom + 1)) bottom++;
  return { first: { ...first, row: top }, last: { ...last, row: bottom } };
}

/** Finds the cells that are in a table. */
function finderIn(table: XmlElement | undefined): PlaceFinder {
  const places = table && placesIn(table);
  return (key) => {
    const place = places?.get(key);
    return place ? [place] : [];
  };
}

/** Follows only ranges that are as large as before. A copied formula shows what all cells together gave. */
function wholeFollower(from: XmlElement | undefined, find: PlaceFinder): Follower {
  const follow = follower(from, find);
  return (range) => {
    const followed = follow(range);
    return followed && sizeOf(followed) === sizeOf(range) ? followed : undefined;
  };
}

function sizeOf({ first, last }: CellRange): string {
  return `${last.row - first.row} ${last.column - first.column}`;
}

/** `moved` are the rows of the earlier table that may have come to another place among the others. */
function follower(
  from: XmlElement | undefined,
  find: PlaceFinder,
  moved: readonly number[] = [],
): Follower {
  const rows = from ? cellRowsOf(from) : [];

  /** Where the outermost cells of a range's row are that are still there. */
  function placesOf(row: number, { first, last }: CellRange): (readonly CellPlace[])[] {
    const cells = rows[row]!.slice(first.column, last.column + 1);
    const isLeft = ({ key }: XmlElement) => find(key).length > 0;
    return [cells.find(isLeft), cells.findLast(isLeft)].flatMap((cell) =>
      cell ? [find(cell.key)] : [],
    );
  }

  return (range) => {
    const { first, last } = range;
    if (!from) return undefined;
    const end = Math.min(last.row, rows.length - 1);
    const isKnown = (row: number) => rows[row]?.[first.column] !== undefined;
    // Other programs don't find such cells, either.
    if (!isKnown(first.row) && !isKnown(end)) return range;
    const isLeft = (row: number) => !moved.includes(row) && placesOf(row, range).length > 0;
    let [top, bottom] = [first.row, end];
    while (top <= end && !isLeft(top)) top++;
    while (bottom > top && !isLeft(bottom)) bottom--;
    const within = moved
      .filter((row) => first.row <= row && row <= end)
      .flatMap((row) => placesOf(row, range));
    const places =
      top > end
        ? within.map(([place]) => place!)
        : [...[top, bottom].flatMap((row) => placesOf(row, range)), ...within].flat();
    if (places.length === 0) return undefined;
    const [ownRows, columns] = [places.map(({ row }) => row), places.map(({ column }) => column)];
    return {
      first: { row: Math.min(...ownRows), column: Math.min(...columns) },
      last: { row: Math.max(...ownRows), column: Math.max(...columns) },
    };
  };
}

function withCodes(state: PackageState, codes: readonly NewCode[]): PackageState {
  const changed = codes.filter(([{ field }, code]) => code !== field.code);
  if (changed.length === 0) return state;
  const editing = beginEditing(state, null);
  const rewritten = new Map<number, XmlElement>();
  for (const [paragraph, own] of Map.groupBy(changed, ([formula]) => formula.paragraph))
    rewritten.set(paragraph.key, withCodesIn(paragraph, own, editing));
  return replaceElements(state, rewritten);
}

function withCodesIn(
  paragraph: XmlElement,
  codes: readonly NewCode[],
  editing: Editing,
): XmlElement {
  const pieces = piecesOf(paragraph);
  const changes = new Map<Leaf, Leaf | []>();
  /** What stands in the place of simple fields. */
  const simple = new Map<number, XmlElement | []>();
  for (const [{ field }, code] of codes) {
    const { first, last, resultAt, key } = field;
    const own = pieces.slice(first, last + 1);
    const parts = own.filter(({ element: each }) => fieldPartOf(each));
    const [written, ...others] = own.filter(({ element: each }) => isFieldCode(each));
    const wrapper = own[0]!.wrappers.find((each) => each.key === key);
    // The code of one with fields in it can't be written in one piece.
    const isText = code === undefined || parts.length > 3;
    const gone = isText ? [...pieces.slice(first, resultAt), ...parts] : others;
    for (const piece of gone) changes.set(piece, []);
    if (written && !isText)
      changes.set(written, { ...written, element: withChildren(written.element, [code]) });
    if (wrapper) simple.set(key, isText ? [] : withAttributes(wrapper, { "w:instr": code }));
  }
  const leaves = pieces.flatMap((piece): Leaf | [] => {
    if (!piece.wrappers.some(({ key }) => simple.has(key))) return changes.get(piece) ?? piece;
    return { ...piece, wrappers: piece.wrappers.flatMap((each) => simple.get(each.key) ?? each) };
  });
  return withLeaves(paragraph, leaves, editing);
}
