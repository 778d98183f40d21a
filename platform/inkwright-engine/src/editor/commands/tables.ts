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

/** Adds a row beside that of the caret, which goes into the new one. */
export function addRow(side: "above" | "below"): Command {
  const insert = changeTable(({ table, row }, editing) => insertRow(table, row.key, side, editing));
  return (snapshot, editing) => {
    const place = cellAt(snapshot);
    const changed = insert(snapshot, editing);
    if (!place || !changed) return undefined;
    const { state } = changed;
    const index = rowsOf(place.table).indexOf(place.row) + (side === "below" ? 1 : 0);
    const added = rowsOf(mustLocate(state, place.table.key).element)[index]!;
    const cell = cellsOf(added).find((each) => !continuesMerge(each)) ?? added;
    return { state, selection: caretAt(paragraphsOf(cell)[0]!.key, 0) };
  };
}

/** Adds a column beside that of the caret. */
export function addColumn(side: "left" | "right"): Command {
  return changeTable(({ table, row, cell }, editing) =>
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
