import { type Editing, withRecordedChange } from "../../edits/editing.ts";
import type { PropertiesChange } from "../../edits/formatting.ts";
import { addPicture } from "../../edits/pictures.ts";
import { updateElement } from "../../edits/rewrite.ts";
import { DEFAULT_CELL_MARGIN } from "../../edits/table-layout.ts";
import { gridOf } from "../../edits/tables.ts";
import { blocksOf, cellsOf, columnsOf, isBlock } from "../../model/blocks.ts";
import { bodyOf } from "../../model/parts.ts";
import {
  columnsIn,
  updateProperties,
  withProperty,
  withPropertyAttributes,
} from "../../model/properties.ts";
import { type PageSetup, pageSetupOf, sectionAt, textColumnsOf } from "../../model/sections.ts";
import { locate, mustLocate } from "../../model/stories.ts";
import type { PackageState } from "../../package/package.ts";
import { child, copyOf, element, withAppended, without, type XmlElement } from "../../xml/tree.ts";
import { deleteSelection } from "./deleting.ts";
import type { Command, Snapshot } from "./selection.ts";
import { cellAt } from "./tables.ts";
import { splitAtCaret, typeContent, withKeptMark } from "./typing.ts";

/** The page that the caret is on. */
export function pageAt(snapshot: Snapshot): PageSetup {
  return pageSetupOf(sectionAround(snapshot));
}

/**
 * How wide the text around the caret is, in points, in a section with columns its narrowest one. In a table that is its
 * cell, unless the table's columns are too narrow to be meant.
 */
export function textWidthAt(snapshot: Snapshot): number {
  const { width, left, right } = pageAt(snapshot);
  const page = { left: 0, width: (width - left - right) / 20 };
  const { part } = mustLocate(snapshot.state, snapshot.selection.head.key);
  const columns = part.kind === "body" ? textColumnsOf(sectionAround(snapshot), page) : [page];
  const text = 20 * Math.min(...columns.map((column) => column.width));
  const place = cellAt(snapshot);
  if (!place) return text / 20;
  const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);
  const before = cellsOf(place.row).slice(0, cellsOf(place.row).indexOf(place.cell));
  const start =
    columnsIn(child(place.row, "w:trPr"), "w:gridBefore", 0) + sum(before.map(columnsOf));
  const grid = gridOf(place.table);
  const share = sum(grid.slice(start, start + columnsOf(place.cell))) / sum(grid);
  const cell = share * Math.min(sum(grid), text) - 2 * DEFAULT_CELL_MARGIN;
  return (cell > 0 ? cell : text) / 20;
}

/**
 * Whether the caret is in a top-level paragraph of the body, the only place where a page or section
 * can end.
 */
export function isInBodyText({ state, selection }: Snapshot): boolean {
  return [selection.anchor, selection.head].every(({ key }) => {
    const location = locate(state, key);
    return location?.part.kind === "body" && !location.ancestors.some(isBlock);
  });
}

/** Inserts a hard page break. */
export const breakPage: Command = (snapshot, editing) =>
  typeContent([{ element: element("w:br", { "w:type": "page" }), type: "page-break", text: "\n" }])(
    snapshot,
    editing,
  );

/** Ends the section at the caret; what follows starts on a new page. */
export const breakSection: Command = (snapshot, editing) => {
  const emptied = deleteSelection(snapshot, editing);
  const split = splitAtCaret({ ...emptied, state: withKeptMark(emptied) }, editing);
  if (!split) return undefined;
  const blocks = blocksOf(bodyOf(split.state));
  const first = blocks[blocks.findIndex(({ key }) => key === split.selection.head.key) - 1]!;
  const section = copyOf(without(sectionAround(split) ?? element("w:sectPr"), "w:sectPrChange"));
  const ended = updateProperties(first, "w:pPr", (properties) =>
    withProperty(properties, "w:sectPr", section),
  );
  const state = changeSection(split, (properties) => without(properties, "w:type"), editing);
  return { ...split, state: updateElement(state, first.key, () => ended) };
};

/** Changes the size or margins of the pages of the caret's section. */
export function setUpPage(changes: Partial<PageSetup>): Command {
  return (snapshot, editing) => {
    const { width, height, ...margins } = { ...pageAt(snapshot), ...changes };
    const written = (values: Record<string, number>) =>
      Object.fromEntries(
        Object.entries(values).map(([name, twips]) => [`w:${name}`, String(Math.round(twips))]),
      );
    const size = {
      ...written({ w: width, h: height }),
      "w:orient": width > height ? "landscape" : undefined,
      "w:code": undefined,
    };
    const change: PropertiesChange = (properties) =>
      "width" in changes
        ? withPropertyAttributes(properties, "w:pgSz", size)
        : withPropertyAttributes(properties, "w:pgMar", {
            ...written(margins),
            "w:gutter": child(properties, "w:pgMar")?.attributes["w:gutter"] ?? "0",
          });
    return { ...snapshot, state: changeSection(snapshot, change, editing) };
  };
}

/**
 * Replaces the selection with a picture in its own size, but no wider than the text and no taller than that of a page.
 * Throws when the bytes are not a picture.
 */
export function insertPicture(bytes: Uint8Array): Command {
  return (snapshot, editing) => {
    const { part } = mustLocate(snapshot.state, snapshot.selection.anchor.key);
    const { height, top, bottom } = pageAt(snapshot);
    const text = height - top - bottom;
    const maxHeight = (text > 0 ? text : height) / 20;
    const width = textWidthAt(snapshot);
    const { state, content } = addPicture(snapshot.state, part.name, bytes, width, undefined, {
      maxHeight,
    });
    return typeContent([content])({ ...snapshot, state }, editing);
  };
}

function sectionAround({ state, selection }: Snapshot): XmlElement | undefined {
  const location = locate(state, selection.head.key);
  return sectionAt(state, location?.ancestors.find(isBlock) ?? location?.element);
}

function changeSection(
  snapshot: Snapshot,
  change: PropertiesChange,
  editing: Editing,
): PackageState {
  const { state } = snapshot;
  const existing = sectionAround(snapshot);
  const old = existing ?? element("w:sectPr");
  const changed = withRecordedChange(old, change(old), editing);
  if (changed === old) return state;
  return existing
    ? updateElement(state, old.key, () => changed)
    : updateElement(state, bodyOf(state).key, (body) => withAppended(body, changed));
}
