// Adds a row that somebody wrote to a table, so that it looks like the rows around it.
import { isOfForm, numberOf, typedNumberIn } from "@kyr/node-kit/typed-numbers.ts";
import { mapWithin } from "../edits/blocks.ts";
import type { Editing } from "../edits/editing.ts";
import { paragraphLike } from "../edits/look.ts";
import { insertRow, mergedWithAbove } from "../edits/tables.ts";
import { blocksOf, cellsOf, columnsOf, continuesMerge, rowsOf } from "../model/blocks.ts";
import type { PackageState } from "../package/package.ts";
import type { XmlElement } from "../xml/tree.ts";
import { listNumbersOf } from "./list-numbers.ts";
import type { WrittenRun } from "./types.ts";

/** Where a new row goes, and the text of each of its cells, or of those that one sees. */
export interface WrittenRow {
  at: number;
  texts: readonly (readonly WrittenRun[])[];
}

/** Inserts the row, and returns its paragraphs, whose text isn't emphasised yet. */
export function insertWrittenRow(
  state: PackageState,
  table: XmlElement,
  { at, texts }: WrittenRow,
  editing: Editing,
): { table: XmlElement; paragraphs: { paragraph: XmlElement; runs: readonly WrittenRun[] }[] } {
  const rows = rowsOf(table);
  // The first row often has the headings, so a row below it looks like the next one.
  const from = at === 1 && rows.length > 1 ? 1 : Math.max(0, at - 1);
  const peers = cellsOf(rows[from]!).map((cell) => blocksOf(cell)[0]!);
  const widened = insertRow(table, rows[from]!.key, from < at ? "below" : "above", editing);
  const added = rowsOf(widened)[at]!;
  const shown = cellsOf(added).filter((cell) => !continuesMerge(cell));
  const shownTexts = textsFor(cellsOf(added), texts);
  if (shown.length !== shownTexts.length) {
    throw new Error(
      `A row has ${shown.length} cells at that place, and not ${texts.length}, so nothing was changed.`,
    );
  }
  const paragraphs = shown.map((cell, index) => {
    const [empty] = blocksOf(cell);
    const peer = peers[cellsOf(added).indexOf(cell)];
    const model = peer?.name === "w:p" ? peer : empty!;
    const number = listNumbersOf(state).get(model.key);
    const runs = number ? withoutNumber(shownTexts[index]!, number) : shownTexts[index]!;
    const text = runs.map((run) => run.text).join("");
    return { paragraph: paragraphLike(model, text, editing), runs };
  });
  const merged = cellsMergedOn(rows[at - 1], added, texts);
  const filled = mapWithin(added, (cell) => {
    const written = paragraphs[shown.indexOf(cell)];
    const full = written ? mapWithin(cell, () => written.paragraph) : cell;
    return merged.includes(cell) ? mergedWithAbove(full) : full;
  });
  return { table: mapWithin(widened, (row) => (row === added ? filled : row)), paragraphs };
}

/**
 * The cells at the start of a new row that go on with the last of a vertical merge above them, as they are left
 * empty: the row belongs to the same room, say.
 */
function cellsMergedOn(
  above: XmlElement | undefined,
  added: XmlElement,
  texts: WrittenRow["texts"],
): readonly XmlElement[] {
  const [cells, cellsAbove] = [cellsOf(added), above ? cellsOf(above) : []];
  if (texts.length !== cells.length || cellsAbove.length !== cells.length) return [];
  const end = cells.findIndex(
    (_, index) =>
      !continuesMerge(cellsAbove[index]!) || texts[index]!.some(({ text }) => text.trim() !== ""),
  );
  return cells.slice(0, Math.max(end, 0));
}

/** The texts without the empty ones for columns that are merged with those beside or above them. */
function textsFor(cells: readonly XmlElement[], texts: WrittenRow["texts"]): WrittenRow["texts"] {
  const columns = cells.flatMap((cell) => [cell, ...Array<null>(columnsOf(cell) - 1).fill(null)]);
  const places = texts.length === cells.length ? cells : columns;
  if (texts.length !== places.length) return texts;
  return texts.filter((runs, index) => {
    const cell = places[index];
    if (cell && !continuesMerge(cell)) return true;
    if (runs.some(({ text }) => text.trim() !== "")) {
      throw new Error(
        `Cell ${index + 1} of that row is merged with the one ${cell ? "above" : "before it"}, so leave it empty. Nothing was changed.`,
      );
    }
    return false;
  });
}

/** The text of a cell that gets the number after `last` by itself. "Mr." isn't that number. */
function withoutNumber(
  [first, ...rest]: readonly WrittenRun[],
  last: string,
): readonly WrittenRun[] {
  const number = typedNumberIn(first?.text ?? "");
  if (!first || !number || !isOfForm(number, numberOf(last))) return first ? [first, ...rest] : [];
  const { length } = number.indent + number.written + number.gap;
  return [{ ...first, text: first.text.slice(length) }, ...rest];
}
