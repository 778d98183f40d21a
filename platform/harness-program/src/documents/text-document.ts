import { linesTarget } from "./citation-target.ts";
import { ONE_PAGE, type Passage, type ReadDocument, readDocument } from "./read-document.ts";
import { bytesOf, decodedText } from "./text-file.ts";

/** Larger text files are data, not something to read or edit. */
export const MAX_TEXT_BYTES = 5_000_000;

export async function readTextDocument(path: string, size: number): Promise<ReadDocument> {
  if (size > MAX_TEXT_BYTES) throw new Error("it is too large to be read as text");
  const pieces = await Array.fromAsync(decodedText(bytesOf(path)));
  return readDocument(ONE_PAGE, paragraphsOf(pieces.join("")));
}

/**
 * Lines that follow each other without an empty one between them, a dozen at most. A Markdown heading
 * stands by itself.
 */
export function paragraphsOf(text: string): Passage[] {
  const passages: Passage[] = [];
  let lines: string[] = [];
  const endAt = (end: number) => {
    if (lines.length === 0) return;
    const start = end - lines.length + 1;
    const target = (name: string) => linesTarget(name, start, end);
    passages.push({ text: lines.join(" "), pageIndex: 0, target });
    lines = [];
  };
  for (const [index, line] of [...text.split("\n"), ""].entries()) {
    const words = line.trim();
    const isHeading = /^#{1,6}\s/.test(words);
    if (!words || isHeading) endAt(index);
    if (words) lines.push(words);
    if (isHeading || lines.length === 12) endAt(index + 1);
  }
  return passages;
}
