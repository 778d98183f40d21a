import { BLOCK_WRAPPERS, blocksOf, cellsOf, continuesMerge, rowsOf } from "../model/blocks.ts";
import {
  markPropertiesOf,
  twipsOf,
  updateProperties,
  valued,
  withProperty,
} from "../model/properties.ts";
import {
  child,
  childrenNamed,
  copyOf,
  element,
  elementsOf,
  mapChildren,
  withChildren,
  without,
  type XmlElement,
} from "../xml/tree.ts";
import { insertBlocks, mapWithin, newParagraph, withRowMark } from "./blocks.ts";
import type { Editing } from "./editing.ts";
import { formatMark, formatParagraph, visibleLook, withMissing } from "./formatting.ts";
import { rangeMarkersIn } from "./joins.ts";
import { fontOf } from "./look.ts";
import type { Replacement } from "./rewrite.ts";

/** The size of a new table. */
export interface TableSize {
  rows: number;
  columns: number;
}

/** The most columns that the format allows. */
const MAX_COLUMNS = 63;
const MAX_ROWS = 32_767;

/** What the text of a new cell takes from the cell that it is modelled on. */
const COPIED_PROPERTIES = ["w:pStyle", "w:bidi", "w:spacing", "w:ind", "w:jc"];

/** In a new row, a column of automatic numbers goes on. */
const COPIED_IN_ROWS = [...COPIED_PROPERTIES, "w:numPr"];

/** The text width of a letter page with margins of an inch, in twips. New tables fill the real width. */
const NOMINAL_WIDTH = 9360;

/**
 * Inserts a table of empty cells before a container's block number `index`. Adds a paragraph next
 * to a neighbouring table, so that the two don't merge, and after a table that would end the
 * container.
 */
export function insertTable(
  container: XmlElement,
  index: number,
  size: TableSize,
  editing: Editing,
) {
  const table = newTable(size, editing);
  const blocks = blocksOf(container);
  const before = blocks[index - 1]?.name === "w:tbl" ? [newParagraph(editing)] : [];
  const after = blocks[index]?.name === "w:p" ? [] : [newParagraph(editing)];
  return { table, container: insertBlocks(container, index, [...before, table, ...after]) };
}

function newTable({ rows, columns }: TableSize, editing: Editing): XmlElement {
  const isCount = (count: number, most: number) =>
    Number.isInteger(count) && count >= 1 && count <= most;
  if (!isCount(rows, MAX_ROWS) || !isCount(columns, MAX_COLUMNS)) {
    throw new Error(
      `A table has 1 to ${MAX_ROWS} rows and 1 to ${MAX_COLUMNS} columns, not ${rows} and ${columns}.`,
    );
  }
  const cells = () => Array.from({ length: columns }, () => [newParagraph(editing)]);
  const table = tableOf(Array.from({ length: rows }, cells));
  return mapWithin(table, (row) => withRowMark(row, "w:ins", editing));
}

/** A bordered table around the blocks of each cell of each row. */
export function tableOf(rows: readonly (readonly XmlElement[])[][]): XmlElement {
  const columns = rows.reduce((most, cells) => Math.max(most, cells.length), 1);
  const width = String(Math.floor(NOMINAL_WIDTH / columns));
  const line = { "w:val": "single", "w:sz": "4", "w:space": "0", "w:color": "auto" };
  const sides = ["top", "left", "bottom", "right", "insideH", "insideV"];
  const cellOf = (blocks: readonly XmlElement[]) =>
    element("w:tc", undefined, [
      element("w:tcPr", undefined, [element("w:tcW", { "w:w": width, "w:type": "dxa" })]),
      ...blocks,
    ]);
  return element("w:tbl", undefined, [
    element("w:tblPr", undefined, [
      element("w:tblW", { "w:w": "5000", "w:type": "pct" }),
      element(
        "w:tblBorders",
        undefined,
        sides.map((side) => element(`w:${side}`, line)),
      ),
    ]),
    element(
      "w:tblGrid",
      undefined,
      Array.from({ length: columns }, () => element("w:gridCol", { "w:w": width })),
    ),
    ...rows.map((cells) => element("w:tr", undefined, cells.map(cellOf))),
  ]);
}

/**
 * Adds empty rows like the one with this key, above or below it. Vertical merges continue through
 * them.
 */
export function insertRow(
  table: XmlElement,
  rowKey: number,
  side: "above" | "below",
  editing: Editing,
  count = 1,
): XmlElement {
  const rows = rowsOf(table);
  const index = rows.findIndex(({ key }) => key === rowKey);
  const following = rows[side === "above" ? index : index + 1];
  const model = following && cellsOf(following).some(continuesMerge) ? following : rows[index]!;
  const properties = child(model, "w:trPr");
  const added = Array.from({ length: count }, () => {
    const cells = cellsOf(model).map((cell) =>
      emptyCellLike(cell, model === following && continuesMerge(cell), editing, COPIED_IN_ROWS),
    );
    const kept = properties
      ? [copyOf(without(properties, "w:ins", "w:del", "w:trPrChange", "w:tblHeader"))]
      : [];
    return withRowMark(element("w:tr", undefined, [...kept, ...cells]), "w:ins", editing);
  });
  return mapWithin(table, (row) =>
    row.key !== rowKey ? row : side === "above" ? [...added, row] : [row, ...added],
  );
}

/** Whether every row has one cell per column of the grid, which editing columns needs. */
export function isUnmerged(table: XmlElement): boolean {
  const columns = gridOf(table).length;
  return rowsOf(table).every(
    (row) =>
      cellsOf(row).length === columns &&
      !cellsOf(row).some((cell) => child(child(cell, "w:tcPr"), "w:vMerge")),
  );
}

/** Adds a column beside the one at `index` of an unmerged table, which keeps its width. Never tracked. */
export function insertColumn(
  table: XmlElement,
  index: number,
  side: "left" | "right",
  editing: Editing,
): XmlElement {
  const widths = gridOf(table);
  const widened = mapColumns(table, new Set([index]), (cell) => {
    const added = emptyCellLike(cell, false, editing);
    return side === "left" ? [added, cell] : [cell, added];
  });
  return withColumnWidths(widened, widths.toSpliced(index, 0, widths[index]!), widths);
}

/** Removes columns of an unmerged table. Removing all of them removes the table. Never tracked. */
export function deleteColumns(table: XmlElement, indexes: ReadonlySet<number>): Replacement {
  const widths = gridOf(table);
  const rest = widths.filter((_, index) => !indexes.has(index));
  if (rest.length === 0) return rangeMarkersIn(table);
  return withColumnWidths(mapColumns(table, indexes, rangeMarkersIn), rest, widths);
}

/**
 * The table, in which rows have come back from an `earlier` version of it, with their cells in the columns that it has
 * `now`. Merged cells are left as they are.
 */
export function withPresentColumns(
  table: XmlElement,
  earlier: XmlElement,
  now: XmlElement,
  editing: Editing,
): XmlElement {
  const [first] = rowsOf(now);
  const present = new Map(rowsOf(now).map((row) => [row.key, row]));
  const known = rowsOf(earlier).filter(({ key }) => present.has(key));
  const keysOf = (row: XmlElement) => cellsOf(row).map(({ key }) => key);
  // Where headings were only renamed, as for the next year, the cells of other rows are still the same.
  const hasSameColumns =
    known.length > 0
      ? known.some((row) => `${keysOf(row)}` === `${keysOf(present.get(row.key)!)}`)
      : gridOf(earlier).length === gridOf(now).length;
  if (!first || hasSameColumns || !isUnmerged(earlier) || !isUnmerged(now)) return table;
  const old = known[0] && keysOf(known[0]);
  const columns = cellsOf(known[0] ? present.get(known[0].key)! : first);
  return mapWithin(table, (row) => {
    if (present.has(row.key)) return row;
    const own = cellsOf(row);
    const rest = elementsOf(row).filter(
      (each) => !own.includes(each) && !BLOCK_WRAPPERS.has(each.name),
    );
    const cells = columns.map((column, index) => {
      const cell = own[old ? old.indexOf(column.key) : index];
      const width = child(child(column, "w:tcPr"), "w:tcW") ?? null;
      return updateProperties(
        cell ?? emptyCellLike(column, false, editing),
        "w:tcPr",
        (properties) => withProperty(properties, "w:tcW", width),
      );
    });
    return withChildren(row, [...rest, ...cells]);
  });
}

/** Whether columns of `after` were deleted before a table became what it was `before`, and are still missing `now`. */
export function hasLostColumns(before: XmlElement, after: XmlElement, now: XmlElement): boolean {
  const [old, fresh, present] = [before, after, now].map((table) => gridOf(table).length);
  return old! < fresh! && old === present && isUnmerged(after) && isUnmerged(now);
}

/**
 * The table, in which rows have got back cells that they had in `earlier`, with these columns in the rows that others
 * have added, too. A column is in every row or in none: if one is missing somewhere, the table stays as it is `now`.
 */
export function withReturnedColumns(
  table: XmlElement,
  earlier: XmlElement,
  now: XmlElement,
  editing: Editing,
): XmlElement {
  const fitted = withPresentColumns(table, now, earlier, editing);
  const widened = withColumnWidths(fitted, gridOf(earlier), gridOf(now));
  return isUnmerged(widened) ? widened : now;
}

/** The widths of a table's grid columns, in twips. */
export function gridOf(table: XmlElement): number[] {
  return childrenNamed(child(table, "w:tblGrid"), "w:gridCol").map(
    ({ attributes }) => twipsOf(attributes["w:w"]) ?? 0,
  );
}

function emptyCellLike(
  cell: XmlElement,
  isMerged: boolean,
  editing: Editing,
  copied = COPIED_PROPERTIES,
): XmlElement {
  const old = child(cell, "w:tcPr") ?? element("w:tcPr");
  const unmarked = copyOf(without(old, "w:cellIns", "w:cellDel", "w:cellMerge", "w:tcPrChange"));
  const properties = withProperty(unmarked, "w:vMerge", null);
  const paragraph = emptyParagraphLike(blocksOf(cell)[0], editing, copied);
  const added = element("w:tc", undefined, [properties, paragraph]);
  return isMerged ? mergedWithAbove(added) : added;
}

/** A cell that goes on with the one above it. */
export function mergedWithAbove(cell: XmlElement): XmlElement {
  return updateProperties(cell, "w:tcPr", (properties) =>
    withProperty(properties, "w:vMerge", valued("w:vMerge", "continue")),
  );
}

function emptyParagraphLike(
  model: XmlElement | undefined,
  editing: Editing,
  names: readonly string[],
): XmlElement {
  const paragraph = newParagraph(editing);
  if (model?.name !== "w:p") return paragraph;
  const copied = names.flatMap((name) => child(child(model, "w:pPr"), name) ?? []);
  const look = [...fontOf(model).run, ...visibleLook(markPropertiesOf(model))];
  return formatMark(
    formatParagraph(paragraph, (properties) => withMissing(properties, copied), editing),
    (properties) => withMissing(properties, look),
    editing,
  );
}

function mapColumns(
  table: XmlElement,
  indexes: ReadonlySet<number>,
  change: (cell: XmlElement) => Replacement,
): XmlElement {
  return mapWithin(table, (row) =>
    mapWithin(row, (cell) => (indexes.has(cellsOf(row).indexOf(cell)) ? change(cell) : cell)),
  );
}

function withColumnWidths(table: XmlElement, shares: number[], before: number[]): XmlElement {
  const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);
  const widths = shares.map((share) =>
    String(Math.round((share * sum(before)) / (sum(shares) || 1))),
  );
  const columns = widths.map((width) => element("w:gridCol", { "w:w": width }));
  const regridded = mapChildren(table, (each) =>
    each.name === "w:tblGrid"
      ? withChildren(each, [...columns, ...childrenNamed(each, "w:tblGridChange")])
      : each,
  );
  return mapWithin(regridded, (row) =>
    mapWithin(row, (cell) => {
      const width = element("w:tcW", {
        "w:w": widths[cellsOf(row).indexOf(cell)]!,
        "w:type": "dxa",
      });
      return updateProperties(cell, "w:tcPr", (properties) =>
        withProperty(properties, "w:tcW", width),
      );
    }),
  );
}
