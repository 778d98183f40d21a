import { containerOf, deleteRows } from "../../edits/blocks.ts";
import { withKeptComments } from "../../edits/comments.ts";
import type { Editing } from "../../edits/editing.ts";
import { isStoryContainer, stillClosed } from "../../edits/joins.ts";
import { withoutOrphanedNotes } from "../../edits/notes.ts";
import { type Replacement, updateElement } from "../../edits/rewrite.ts";
import {
  deleteColumns,
  insertColumn,
  insertRow,
  insertTable,
  type TableSize,
} from "../../edits/tables.ts";
import { blocksOf, cellsOf, continuesMerge, paragraphsOf, rowsOf } from "../../model/blocks.ts";
import { plainTextOf } from "../../model/pieces.ts";
import { locate, mustLocate } from "../../model/stories.ts";
import type { XmlElement } from "../../xml/tree.ts";
import { mapSelection } from "./places.ts";
import {
  type Command,
  caretAt,
  type Snapshot,
  selectedStretches,
  touchedStretches,
} from "./selection.ts";
import { splitAtCaret } from "./typing.ts";

/** The innermost cell that the caret is in. */
export interface CellPlace {
  readonly table: XmlElement;
  readonly row: XmlElement;
  readonly cell: XmlElement;
  /** The body, cell or note that holds the table. */
  readonly container: XmlElement;
}

/** The cell that the caret is in, if any. */
export function cellAt({ state, selection }: Snapshot): CellPlace | undefined {
  const ancestors = locate(state, selection.head.key)?.ancestors ?? [];
  const [table, row, cell] = ["w:tbl", "w:tr", "w:tc"].map((name) =>
    ancestors.findLast((each) => each.name === name),
  );
  if (!table || !row || !cell) return undefined;
  return {
    table,
    row,
    cell,
    container: ancestors.slice(0, ancestors.indexOf(table)).findLast(isStoryContainer)!,
  };
}

/** Inserts a table at the caret, between the halves of its paragraph if it is within the text. */
export function addTable(size: TableSize): Command {
  return (snapshot, editing) => {
    const [caret] = selectedStretches(snapshot);
    if (!caret) return undefined;
    const here = { ...snapshot, selection: caretAt(caret.paragraph.key, caret.begin) };
    const { state, selection } = caret.begin === 0 ? here : splitAtCaret(here, editing)!;
    const container = containerOf(state, selection.head.key);
    const index = blocksOf(container).findIndex(({ key }) => key === selection.head.key);
    const inserted = insertTable(container, index, size, editing);
    return {
      state: updateElement(state, container.key, () => inserted.container),
      selection: caretAt(paragraphsOf(inserted.table)[0]!.key, 0),
    };
  };
}

/** Adds a row beside that of the caret, which moves to the start of the new one. */
export function addRow(side: "above" | "below"): Command {
  return addCells(({ table, row }, editing) => insertRow(table, row.key, side, editing));
}

/** Adds a column beside that of the caret, which moves to the top of the new one. */
export function addColumn(side: "left" | "right"): Command {
  return addCells(({ table, row, cell }, editing) =>
    insertColumn(table, cellsOf(row).indexOf(cell), side, editing),
  );
}

/** Deletes the rows that the selection touches. */
export const removeRow = changeTable(({ table, row }, editing, { state, selection }) => {
  const touched = new Set(touchedStretches({ state, selection }).map(({ paragraph }) => paragraph));
  const rows = rowsOf(table).filter((each) => paragraphsOf(each).some((own) => touched.has(own)));
  const keys = (rows.length > 0 ? rows : [row]).map(({ key }) => key);
  return deleteRows(table, new Set(keys), editing);
});

/** Deletes the columns between the ends of the selection, which runs through the rows like text. */
export const removeColumn = changeTable(({ table }, _, { state, selection }) => {
  const columns = [selection.anchor, selection.head].flatMap(({ key }) => {
    const around = locate(state, key)?.ancestors ?? [];
    const row = rowsOf(table).find((each) => around.includes(each));
    return row ? cellsOf(row).findIndex((cell) => around.includes(cell)) : [];
  });
  const [first, last] = [Math.min(...columns), Math.max(...columns)];
  const indexes = Array.from({ length: last - first + 1 }, (__, index) => first + index);
  return deleteColumns(table, new Set(indexes));
});

/** Deletes the table that the caret is in. */
export const removeTable = changeTable(({ table }, editing) =>
  deleteRows(table, new Set(rowsOf(table).map(({ key }) => key)), editing),
);

/** Selects the text of the next or previous cell. After the last cell a row is added. */
export function goToCell(steps: 1 | -1): Command {
  return (snapshot, editing) => {
    const place = cellAt(snapshot);
    if (!place) return undefined;
    const cells = rowsOf(place.table).flatMap((row) =>
      cellsOf(row).filter((cell) => cell === place.cell || !continuesMerge(cell)),
    );
    const target = cells[cells.indexOf(place.cell) + steps];
    if (!target && steps < 0) return snapshot;
    if (!target) return addRow("below")(snapshot, editing);
    const [first, last] = [paragraphsOf(target)[0], paragraphsOf(target).at(-1)];
    if (!first || !last) return snapshot;
    return {
      ...snapshot,
      selection: {
        anchor: { key: first.key, offset: 0 },
        head: { key: last.key, offset: plainTextOf(last).length },
      },
    };
  };
}

/** A change that adds cells to the table, with the caret in the first one that takes a text. */
function addCells(change: (place: CellPlace, editing: Editing) => XmlElement): Command {
  return (snapshot, editing) => {
    const place = cellAt(snapshot);
    const changed = changeTable(change)(snapshot, editing);
    if (!place || !changed) return changed;
    const old = new Set(
      rowsOf(place.table)
        .flatMap(cellsOf)
        .map(({ key }) => key),
    );
    const { element } = mustLocate(changed.state, place.table.key);
    const added = rowsOf(element)
      .flatMap(cellsOf)
      .filter(({ key }) => !old.has(key));
    const target = added.find((cell) => !continuesMerge(cell)) ?? added[0]!;
    return { ...changed, selection: caretAt(paragraphsOf(target)[0]!.key, 0) };
  };
}

function changeTable(
  change: (place: CellPlace, editing: Editing, snapshot: Snapshot) => Replacement,
): Command {
  return (snapshot, editing) => {
    const place = cellAt(snapshot);
    if (!place) return undefined;
    const changed = updateElement(snapshot.state, place.table.key, () =>
      change(place, editing, snapshot),
    );
    const closed = updateElement(changed, place.container.key, (container) =>
      stillClosed(place.container, container),
    );
    const state = withKeptComments(snapshot.state, withoutOrphanedNotes(snapshot.state, closed));
    return { state, selection: mapSelection(snapshot.state, state, snapshot.selection) };
  };
}
