import { linesTarget } from "./citation-target.ts";
import { ONE_PAGE, type Passage, type ReadDocument, readDocument } from "./read-document.ts";
import { rowText } from "./table-rows.ts";
import { bytesOf, decodedText } from "./text-file.ts";

/** Larger text files are data, not something to read or edit. */
export const MAX_TEXT_BYTES = 5_000_000;

export async function readTextDocument(path: string, size: number): Promise<ReadDocument> {
  if (size > MAX_TEXT_BYTES) throw new Error("it is too large to be read as text");
  const pieces = await Array.fromAsync(decodedText(bytesOf(path)));
  return readDocument(ONE_PAGE, paragraphsOf(pieces.join("")));
}

const HEADING = /^#{1,6}\s/;
/** The line below the headings of a Markdown table. */
const TABLE_RULE = /^\|?(?:\s*:?-+:?\s*\|)+(?:\s*:?-+:?)?$/;

/**
 * Lines that follow each other without an empty one between them, a dozen at most. A Markdown heading
 * stands by itself, and so does each row of a Markdown table.
 */
export function paragraphsOf(text: string): Passage[] {
  const passages: Passage[] = [];
  let lines: string[] = [];
  /** What stands above the columns of the table that the line belongs to, if any. */
  let columns: string | undefined;
  const endAt = (end: number) => {
    if (lines.length === 0) return;
    const start = end - lines.length + 1;
    const text = lines.join(" ");
    const target = (name: string) => linesTarget(name, start, end);
    passages.push({ text, columns, isHeading: HEADING.test(text), pageIndex: 0, target });
    lines = [];
  };
  const all = [...text.split("\n"), ""].map((line) => line.trim());
  for (const [index, words] of all.entries()) {
    const isHeading = HEADING.test(words);
    const beginsTable = words.includes("|") && TABLE_RULE.test(all[index + 1] ?? "");
    if (!words || isHeading || beginsTable) {
      endAt(index);
      columns = beginsTable ? "" : undefined;
    }
    const isRow = columns !== undefined;
    if (isRow && !TABLE_RULE.test(words)) lines.push(rowOf(words));
    else if (words && !isRow) lines.push(words);
    if (isHeading || isRow || lines.length === 12) endAt(index + 1);
    if (beginsTable) columns = rowOf(words);
  }
  return passages;
}

/** A row of a Markdown table as those of other documents are shown. */
function rowOf(line: string): string {
  const cells = line.replace(/^\|/, "").replace(/\|$/, "").split("|");
  return rowText(cells.map((cell) => cell.trim()));
}
