/** What a cell of a table needs from those around it to be understood. */
export interface RowContext {
  /** All cells of its row, as a person sees them, with a "|" between them. */
  row?: string;
  /** What stands above the columns, in the form of a row; empty if nothing does. */
  columns?: string;
}

/** In characters. Longer rows hold texts that say enough by themselves. */
const LONGEST_ROW = 1000;

/** A figure that neither names its column, as "Q1" and "Price from 10" do, nor is a year or in a date. */
const AMOUNT = /^(?!.*(?:\p{L}{4}|(?<!\d)(?:19|20)\d\d(?!\d))).*(?<![\p{L}\d])\d/su;

/** The cells of a row on one line, with a "|" between them, also around an empty one. */
export function rowText(cells: readonly string[]): string {
  return cells.join(" | ").replace(/\s+/g, " ").trim();
}

/** For each row of a table, what its cells need to be understood. The first row may be the headings. */
export function rowContexts(rows: readonly (readonly string[])[]): RowContext[] {
  const texts = rows.map(rowText);
  const [first = [], ...others] = rows;
  const hasHeadings = others.length > 0 && !first.some((cell) => AMOUNT.test(cell));
  const headings = hasHeadings && texts[0]!.length <= LONGEST_ROW ? texts[0]! : "";
  return rows.map((cells, index) =>
    cells.length > 1 && texts[index]!.length <= LONGEST_ROW
      ? { row: texts[index]!, columns: index > 0 ? headings : "" }
      : {},
  );
}
