/*
 * Builds the handles through which containers, paragraphs and tables are read and changed. A
 * handle holds a workspace and a reference, and looks its element up again when it is called, so
 * an edit made through one handle shows in the others. Containers lead to paragraphs and tables,
 * and the rows of a table lead back to containers for their cells. Edits go through the
 * workspace's update methods, after their positions have been checked. A paragraph from
 * `addParagraph` leaves its inherited look in `workspace.borrowedLooks`, where later list and
 * style changes find it and exchange it.
 */
import { deleteBlocks, deleteRows, insertBlocks, newParagraph } from "../edits/blocks.ts";
import { withKeptComments } from "../edits/comments.ts";
import { formatParagraph, type PropertiesChange, withValue } from "../edits/formatting.ts";
import { addList, joinListChange, listItemChange } from "../edits/lists.ts";
import {
  directionIn,
  fontOf,
  type Look,
  lookAt,
  NO_LOOK,
  paragraphsNear,
  withLook,
} from "../edits/look.ts";
import { withoutOrphanedNotes } from "../edits/notes.ts";
import { type Replacement, updateElement } from "../edits/rewrite.ts";
import { ensureStyle } from "../edits/styles.ts";
import { isHeadingRow } from "../edits/table-layout.ts";
import { insertTable } from "../edits/tables.ts";
import {
  blocksOf,
  cellsOf,
  columnsOf,
  continuesMerge,
  rowsOf,
  shownParagraphsIn,
} from "../model/blocks.ts";
import { hasContentsBetween } from "../model/contents-lines.ts";
import { listReaderOf } from "../model/numbering.ts";
import { headingLevelOf, styleSheetOf } from "../model/styles.ts";
import type { XmlElement } from "../xml/tree.ts";
import { listNumbersOf } from "./list-numbers.ts";
import { separateNew, spacesOf } from "./separation.ts";
import { textViewOf } from "./text-view.ts";
import type { BlockRange, Container, Paragraph, Table } from "./types.ts";
import type { Reference, Workspace } from "./workspace.ts";
import { insertWritten } from "./written-blocks.ts";
import { insertWrittenRow } from "./written-rows.ts";

// Handles carry their functions as own members, so that a structured clone of one fails.

/** The handle of a body, cell, note or text box. */
export function containerHandle(workspace: Workspace, reference: Reference): Container {
  const { editing } = workspace;
  // A function and not a value, because an update puts a changed container in place of the old
  // one, and a kept array would still show the earlier blocks.
  const blocks = () => blocksOf(workspace.read(reference));
  const update = (change: (container: XmlElement) => XmlElement) =>
    workspace.update((state) => updateElement(state, reference.element.key, change));

  // Both ends of the range must be existing blocks: among five blocks, index 2 with count 3 ends
  // at 4 and passes, while count 4 ends at 5 and throws. One table in the range fails the whole
  // call before any paragraph is changed.
  function paragraphsIn({ index, count }: BlockRange): Reference[] {
    checkPosition(index, blocks().length - 1);
    checkPosition(index + count - 1, blocks().length - 1);
    const paragraphs = blocks().slice(index, index + count);
    if (paragraphs.some(({ name }) => name !== "w:p"))
      throw new Error("Only paragraphs can be list items.");
    return paragraphs.map((paragraph) => workspace.refer(paragraph));
  }

  /** A table of contents is made anew from the headings, so what is written into it would be lost. */
  function checkNewPlace(at: number): void {
    // The end counts as a place here, so `at` may equal the number of blocks.
    checkPosition(at, blocks().length);
    const [above, below] = [blocks().slice(0, at), blocks().slice(at)].map(shownParagraphsIn);
    if (!hasContentsBetween(above!, below!)) return;
    throw new Error(
      "This place is in a table of contents, which programs make anew from the headings, so nothing was changed. Insert beside the heading itself, or the text that belongs to it.",
    );
  }

  /** The item at `from`, or the nearest one of its list that stands at this level. */
  function nearestItem(from: number, level: number | undefined): XmlElement {
    const itemOf = listReaderOf(workspace.settled());
    const given = workspace.read(paragraphsIn({ index: from, count: 1 })[0]!);
    // Without a level nothing matches, since an item's level is a number, and the given paragraph
    // itself becomes the model.
    const peer = paragraphsNear(workspace.read(reference), from + 1).find((each) => {
      const item = itemOf(each);
      return item && item.numId === itemOf(given)?.numId && item.level === level;
    });
    return peer ?? given;
  }

  // Companions are looked up while the block is still in its container. They go in the same update
  // as the block, found by key, so shifting positions don't matter.
  function remove(at: number, companionsOf: (block: XmlElement) => readonly XmlElement[]): void {
    checkPosition(at, blocks().length - 1);
    const block = blocks()[at]!;
    const keys = new Set([block, ...companionsOf(block)].map(({ key }) => key));
    shorten(workspace, reference, (container) => deleteBlocks(container, keys, editing));
  }

  const handle: Container = {
    blocklevels: () =>
      blocks().map((block) =>
        (block.name === "w:p" ? paragraphHandle : tableHandle)(workspace, workspace.refer(block)),
      ),
    addParagraph(at = blocks().length) {
      checkNewPlace(at);
      // The look depends on the neighbours at `at`, so it is read before the insertion moves them.
      const look = lookAt(workspace.settled(), workspace.read(reference), at);
      const paragraph = withLook(newParagraph(editing), NO_LOOK, look, editing);
      // Kept under the paragraph's key, so that `exchangeLook` can later tell which formatting was
      // inherited.
      workspace.borrowedLooks.set(paragraph.key, look);
      update((container) => insertBlocks(container, at, [paragraph]));
      return paragraphHandle(workspace, workspace.refer(paragraph));
    },
    addWritten(at, written, known = []) {
      checkNewPlace(at);
      const numbers = new Map(known.map(({ index, number }) => [index, number]));
      const added = insertWritten(workspace, reference, at, written, numbers);
      // Works on the container as it is after the insertion, so the settled state and the
      // container are read again. The caller gets the range from this step, and not `added`.
      const separated = separateNew(workspace.settled(), workspace.read(reference), added, editing);
      update(() => separated.container);
      return separated.range;
    },
    addTable(at, size) {
      checkNewPlace(at);
      // Assigned inside the callback, so `update` has to run it before returning, or there would
      // be no table to refer to.
      let table!: XmlElement;
      update((container) => {
        const inserted = insertTable(container, at, size, editing);
        table = inserted.table;
        return inserted.container;
      });
      return tableHandle(workspace, workspace.refer(table));
    },
    removeElement: (at) => remove(at, () => []),
    removeWithSpace: (at) =>
      remove(at, (block) =>
        spacesOf(workspace.settled(), workspace.read(reference), block, editing),
      ),
    setParagraphList(range, { kind, level = 0 }) {
      // Resolved before the list is added, so that a bad range throws while the document is still
      // unchanged.
      const paragraphs = paragraphsIn(range);
      const { state, numId } = addList(workspace.settled(), kind);
      const change = listItemChange(numId, level);
      // The new list has to be in the state before paragraphs name its `numId`. They all share
      // that one number, which makes them a single list.
      workspace.update(() => state);
      for (const paragraph of paragraphs) format(workspace, paragraph, change);
    },
    applyParagraphListFrom(from, range, { level } = {}) {
      const model = nearestItem(from, level);
      const change = joinListChange(workspace.structure, model, level);
      for (const paragraph of paragraphsIn(range)) {
        // Affects only paragraphs with a borrowed look; others keep their font and just join the
        // list.
        exchangeLook(workspace, paragraph, () => fontOf(model));
        format(workspace, paragraph, change);
      }
    },
  };
  return handle;
}

/** Deletes something in an element, with the notes that belong to it. */
function shorten(
  workspace: Workspace,
  { element }: Reference,
  change: (current: XmlElement) => Replacement,
): void {
  workspace.update((state) => {
    const shorter = updateElement(state, element.key, change);
    // Both steps compare with `state`, the document before the deletion, to find what it affected.
    // Doing this inside one update keeps a state with leftover notes from being stored.
    return withKeptComments(state, withoutOrphanedNotes(state, shorter));
  });
}

/** The handle of a paragraph. */
export function paragraphHandle(workspace: Workspace, reference: Reference): Paragraph {
  return {
    type: "paragraph",
    asTextView: () =>
      textViewOf(workspace, reference, (inner) => containerHandle(workspace, { element: inner })),
    list() {
      const item = listReaderOf(workspace.structure)(workspace.read(reference));
      return item && { level: item.level, kind: item.kind };
    },
    listNumber: () => listNumbersOf(workspace.settled()).get(reference.element.key) ?? null,
    headingLevel: () =>
      headingLevelOf(styleSheetOf(workspace.structure), workspace.read(reference)),
    setParagraphProperties({ styleId, ...others }) {
      // Checked first, so an unsupported property changes nothing. Given `styleId` and `color`,
      // the error names "color".
      const [unknown] = Object.keys(others);
      if (unknown) throw new Error(`Paragraph properties have only "styleId", not "${unknown}".`);
      // Undefined leaves the style alone, whereas null goes on and sets the style's value to null.
      if (styleId === undefined) return;
      const style = styleId ? ensureStyle(workspace.settled(), "paragraph", styleId) : undefined;
      if (style) workspace.update(() => style.state);
      // Keeps only what `directionIn` takes from the borrowed look, so that formatting copied from
      // neighbours doesn't compete with the style.
      exchangeLook(workspace, reference, directionIn);
      format(workspace, reference, (properties) =>
        withValue(properties, "w:pStyle", style?.id ?? null),
      );
    },
  };
}

function tableHandle(workspace: Workspace, reference: Reference): Table {
  // Refers to the row's element and not its position. `cells` and `merges` go through the same
  // cells in the same order, so equal indexes belong together.
  const rowHandle = (row: Reference) => ({
    cells: () =>
      cellsOf(workspace.read(row)).map((cell) => containerHandle(workspace, workspace.refer(cell))),
    merges: () =>
      cellsOf(workspace.read(row)).map((cell) => ({
        span: columnsOf(cell),
        isContinued: continuesMerge(cell),
      })),
    isHeading: () => isHeadingRow(workspace.read(row), []),
  });
  return {
    type: "table",
    rows: () => rowsOf(workspace.read(reference)).map((row) => rowHandle(workspace.refer(row))),
    removeRow(at) {
      const rows = rowsOf(workspace.read(reference));
      checkPosition(at, rows.length - 1);
      const { key } = rows[at]!;
      shorten(workspace, reference, (table) =>
        deleteRows(table, new Set([key]), workspace.editing),
      );
    },
    addRow(at, texts) {
      const table = workspace.read(reference);
      checkPosition(at, rowsOf(table).length);
      const written = { at, texts };
      const added = insertWrittenRow(workspace.settled(), table, written, workspace.editing);
      // Puts in the table computed above and ignores the current one, so no other edit of this
      // table may come between the read and this update.
      workspace.update((state) => updateElement(state, table.key, () => added.table));
      // Texts are set only now, because paragraph handles find their paragraphs through the
      // workspace, which must already hold the new row.
      for (const { paragraph, runs } of added.paragraphs) {
        paragraphHandle(workspace, workspace.refer(paragraph)).asTextView().setRuns(runs);
      }
    },
  };
}

function format(workspace: Workspace, paragraph: Reference, change: PropertiesChange): void {
  workspace.updateParagraph(paragraph, (old) => formatParagraph(old, change, workspace.editing));
}

/**
 * Replaces the formatting that a newly added paragraph inherited. Does nothing to a paragraph that
 * existed before this draft.
 */
function exchangeLook(
  workspace: Workspace,
  paragraph: Reference,
  lookFor: (old: Look) => Look,
): void {
  const { key } = paragraph.element;
  const old = workspace.borrowedLooks.get(key);
  if (!old) return;
  const look = lookFor(old);
  workspace.updateParagraph(paragraph, (current) =>
    withLook(current, old, look, workspace.editing),
  );
  // Records what the paragraph has now, so that the next exchange starts from it: after joining a
  // list, a style change replaces the list model's font, not the look first inherited.
  workspace.borrowedLooks.set(key, look);
}

/**
 * `last` is inclusive: callers pass the length minus 1 for something that exists, and the length
 * for an insertion. In an empty container the first allows nothing, and the second only 0.
 * Fractions and NaN fail as well.
 */
function checkPosition(position: number, last: number): void {
  if (!Number.isInteger(position) || position < 0 || position > last) {
    throw new RangeError(`Position ${position} is not within 0 to ${last}.`);
  }
}
