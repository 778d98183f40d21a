import type { Language } from "@kyr/node-kit/prose.ts";
import { isFigure, type Saying, sayingOf, type Term } from "./figures.ts";
import { COLUMN_BORDER, currentText } from "./statements.ts";

/** What a table says by one of its cells. */
export interface Cell {
  /** The row's names, the heading above the cell, and what else is in it, such as a unit. */
  words: readonly Saying[];
  figure: Term;
}

/** Words that make a sentence of what a table says, as in "The price of the chair is 249". */
const JOINING = new Set<unknown>(
  `a an the of for in at on is are was were has have had der die das ein eine für im am ist sind war waren
  hat hatte le la les l un une du des de d pour en dans est sont était`.split(/\s+/),
);

const withoutJoining = (saying: Saying) => saying.filter((one) => !JOINING.has(one));
const inOrder = (saying: Saying) =>
  saying
    .map((one) => JSON.stringify(one))
    .sort()
    .join();

/** Whether a claim has all words of a cell, in whatever order, and no others. */
export function haveSameWords(claim: Saying, cell: readonly Saying[]): boolean {
  const words = withoutJoining(claim);
  const length = cell.reduce((sum, part) => sum + part.length, 0);
  return words.length === length && inOrder(words) === inOrder(cell.flat());
}

/** The cells with one figure in the last row of a text, below the headings of the row above. */
export function cellsIn(text: string, language: Language | undefined): Cell[] {
  const lines = currentText(text)
    .split("\n")
    .filter((line) => COLUMN_BORDER.test(line));
  const read = (line: string) =>
    line.split(COLUMN_BORDER).map((cell) => withoutJoining(sayingOf(cell, language)));
  const row = read(lines.at(-1) ?? "");
  const above = lines.at(-2);
  // A Word table's rows of headings stand in one line.
  const headings = above
    ? [above, ...above.split(" / ").reverse()].map(read).find(({ length }) => length === row.length)
    : [];
  const first = row.findIndex((cell, at) => at > 0 && isAmount(cell));
  if (!headings || first < 0) return [];
  const names = row.slice(0, first).flat();
  return row.slice(first).flatMap((cell, at) => {
    const [figure, another] = cell.filter(isFigure);
    if (!figure || another) return [];
    const words = [names, headings[first + at] ?? [], cell.filter((one) => one !== figure)];
    return [{ words, figure }];
  });
}

/** Whether a cell begins with a number, perhaps after its sign. */
function isAmount([first, second]: Saying): boolean {
  return [first, first === "−" && second].some((one) => typeof one === "string" && isFigure(one));
}
