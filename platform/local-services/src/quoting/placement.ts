import { haveSynonym } from "../text/synonyms.ts";
import { dateStemsOf, subjectsOf } from "../text/words.ts";
import type { Passage } from "./passages.ts";

/** A column of a table, in stems. */
interface Column {
  /** What stands above it. */
  name: readonly string[];
  /** What the row has there. */
  cell: readonly string[];
}

/** A question's words, as far as they tell where others of them have to stand. */
export interface Spoken {
  /** Its stems in order, and as often as they come. */
  stems: readonly string[];
  /** Its numbered things, such as "test 1", each as the stem of the word and the number. */
  numbered: readonly (readonly string[])[];
  /** Its numbers of something, such as "20 points", likewise. */
  counted: readonly (readonly string[])[];
  /** Whether it says what stands in a column, as "Who has 15 in total?" and "Did Emma get a B?" do. */
  givesCells: boolean;
}

/** Where a row or text has one of the question's stems, or lacks it. */
type Place = "right" | "column name" | "other column" | "other words";

const isFigure = (stem: string) => /^\d+(?:\.\d+)?$/.test(stem);
const stemsOf = (text: string) => [...subjectsOf(text), ...dateStemsOf(text)];

/** The columns of a table's row; none if the passage isn't one, or nothing stands above it. */
export function columnsOf({ text, heading = "" }: Passage): Column[] {
  const cells = cellsIn(text);
  const above = rowsAbove(cells, heading);
  if (cells.length < 2 || above.length === 0) return [];
  // The row of a cell that began further up ends with it.
  const begun = above.slice(1).filter(({ length }) => length < cells.length);
  const headings = above.filter((row) => !begun.includes(row));
  return cells.map((own, at) => {
    const cell = own || begun.find(({ length }) => length === at + 1)?.at(-1) || "";
    return { name: headings.flatMap((row) => stemsOf(row[at] ?? "")), cell: stemsOf(cell) };
  });
}

const cellsIn = (row: string) => row.split("|").map((cell) => cell.trim());

/** What stands above the columns, row by row, without a title above the whole table. */
function rowsAbove(cells: readonly string[], heading: string): string[][] {
  const [first = "", ...others] = cellsIn(heading);
  // "Price / unit" is one heading. Above an empty cell, what follows on the headings may be one that began earlier.
  const isOneRow = others.length + 1 === cells.length && cells[0];
  if (isOneRow) return [[first.split(" / ").at(-1)!, ...others]];
  const rows = heading.split(" / ").map(cellsIn);
  return rows.slice(rows.findIndex(({ length }) => length > 1));
}

/**
 * Where a passage has the question's stems, if that matters: the 2 of "Who got a 2 in test 1?" belongs in the column
 * "Test 1", the 3 of "question 3" behind that word, and the 20 of "20 points" in the column "Points".
 */
export function placement(
  spoken: Spoken,
  columns: readonly Column[],
  texts: readonly (readonly string[])[],
): Map<string, Place> {
  const isBelow = (word: string, number: string) =>
    columns.some(({ name, cell }) => name.includes(word) && cell.includes(number));
  const { stems } = spoken;
  const numbered = spoken.numbered.map(([thing = "", number = ""]): [string, Place] => {
    // The 1 of "Who missed test 1?" only says which column is meant, and is no figure that stands in the row.
    const isSaidOnce = stems.indexOf(number) === stems.lastIndexOf(number);
    if (isSaidOnce && columns.some(({ name }) => areAdjacent(thing, number, name)))
      return [number, "column name"];
    const isThere =
      isBelow(thing, number) ||
      texts.some((text) => areAdjacent(thing, number, text)) ||
      (columns.length === 0 && texts[0]?.[0] === number);
    return [number, isThere ? "right" : "other words"];
  });
  const counted = spoken.counted
    .filter(([, unit = ""]) => columns.some(({ name }) => name.includes(unit)))
    .map(([number = "", unit = ""]): [string, Place] => [
      number,
      isBelow(unit, number) ? "right" : "other column",
    ]);
  const given = spoken.givesCells ? inNamedColumns(spoken, columns) : [];
  return new Map([...numbered, ...counted, ...given]);
}

function areAdjacent(first: string, second: string, stems: readonly string[]): boolean {
  return stems.some((stem, at) => stem === first && stems[at + 1] === second);
}

/** What the question says beside the names of columns belongs there, or in the row's own name. */
function inNamedColumns(spoken: Spoken, columns: readonly Column[]) {
  const { meant, names } = namedColumns(spoken, columns);
  if (meant.length === 0) return [];
  // Behind its running number, if the row has one.
  const label = columns.find(({ cell }) => cell.length > 1 || (cell[0] && !isFigure(cell[0])));
  const cells = [label, ...meant].flatMap((column) => column?.cell ?? []);
  return spoken.stems
    .filter((stem, at, said) => !names.has(stem) || said.lastIndexOf(stem) !== at)
    .map((stem): [string, Place] => [stem, cells.includes(stem) ? "right" : "other column"]);
}

/** The columns that have most words of the question in their names, and all such words. */
function namedColumns({ stems, numbered, counted }: Spoken, columns: readonly Column[]) {
  const said = new Set(stems);
  // "Test 1" isn't named by "a 1 in test 2", nor "Language (10)" by "10 for content".
  const named = columns.map(({ name }) =>
    name.filter((stem, at) =>
      isFigure(stem)
        ? numbered.some(([thing, number]) => thing === name[at - 1] && number === stem)
        : said.has(stem) || haveSynonym(said, stem),
    ),
  );
  // The unit of a figure, as in "20 points for content", names a column only if nothing else does.
  const isUnit = (stem: string) => counted.some(([, unit]) => unit === stem);
  const weights = named.map((words) =>
    words.reduce((sum, stem) => sum + (isUnit(stem) ? 0.1 : 1), 0),
  );
  const most = Math.max(0, ...weights);
  const meant = columns.filter((_, at) => most > 0 && weights[at] === most);
  return { meant, names: new Set(named.flat()) };
}
