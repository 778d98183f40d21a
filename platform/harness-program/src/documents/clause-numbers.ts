// A word processor numbers clauses by itself, so their numbers are in no block's text. The agent is
// shown each as a marker before the text: "{#4.2} The rent is due monthly."
import type { AuthoringDocument } from "@kyr/authoring/document.ts";
import type { Block, InlineSegment } from "@kyr/docx-model/model.ts";
import { BODY_ELEMENTS } from "@kyr/docx-model/pointers.ts";
import { Walker } from "@kyr/docx-model/walker.ts";

/** The numbers of the body's numbered paragraphs, by pointer. */
export type ClauseNumbers = ReadonlyMap<string, string>;

/** A marker with the space after it; the group is the number. */
export const CLAUSE_MARKER = /\{#([^{}]+)\} ?/g;

export function clauseNumbersOf(document: AuthoringDocument): Promise<ClauseNumbers> {
  return document.read((draft) => {
    const walker = new Walker();
    walker.blocks(draft.body().content(), "body", (index) => `${BODY_ELEMENTS}/${index}`);
    const numbers = new Map<string, string>();
    for (const [at, paragraph] of walker.paragraphs.entries()) {
      const number = paragraph.listNumber();
      if (number) numbers.set(walker.pointers[at]!, number.replace(/[{}\s]+/g, " "));
    }
    return numbers;
  });
}

/** The blocks with a marker at the start of each numbered paragraph. */
export function withClauseMarkers(blocks: readonly Block[], numbers: ClauseNumbers): Block[] {
  return blocks.map((block) => {
    if (block.kind === "paragraph") {
      const number = numbers.get(block.pointer);
      return number ? { ...block, segments: [markerOf(number), ...block.segments] } : block;
    }
    const rows = block.rows.map((row) => ({
      ...row,
      cells: row.cells.map((cell) => ({
        ...cell,
        blocks: withClauseMarkers(cell.blocks, numbers),
      })),
    }));
    return { ...block, rows };
  });
}

function markerOf(number: string): InlineSegment {
  const emphasis = { bold: false, italic: false, underline: false, strikeout: false };
  return { kind: "text", text: `{#${number}} `, emphasis, at: 0, changes: [], commentIds: [] };
}
