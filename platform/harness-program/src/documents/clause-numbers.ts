// A word processor numbers clauses by itself, so their numbers are in no block's text. The agent is
// shown each as a marker before the text: "{#4.2} The rent is due monthly."
import type { AuthoringDocument } from "@kyr/authoring/document.ts";
import type { DraftParagraph } from "@kyr/docx-model/draft.ts";
import type { Block, InlineSegment } from "@kyr/docx-model/model.ts";
import { BODY_ELEMENTS } from "@kyr/docx-model/pointers.ts";
import { Walker } from "@kyr/docx-model/walker.ts";

/** The numbers of the body's numbered paragraphs, by pointer. */
export type ClauseNumbers = ReadonlyMap<string, string>;

/** A marker with the space after it; the group is the number. */
export const CLAUSE_MARKER = /\{#([^{}]+)\} ?/g;

export async function clauseNumbersOf(document: AuthoringDocument): Promise<ClauseNumbers> {
  const numbers = await byPointer(document, (paragraph) => paragraph.listNumber());
  return new Map(Array.from(numbers, ([at, number]) => [at, number.replace(/[{}\s]+/g, " ")]));
}

/** The levels of the body's headings, by pointer. The agent is shown them as Markdown has them. */
export function headingLevelsOf(document: AuthoringDocument): Promise<ReadonlyMap<string, number>> {
  return byPointer(document, (paragraph) => paragraph.headingLevel());
}

/** The pointers of the body's paragraphs that have an automatic bullet. */
export async function bulletedIn(document: AuthoringDocument): Promise<ReadonlySet<string>> {
  const bulleted = await byPointer(document, (paragraph) => paragraph.list()?.kind === "bullet");
  return new Set(bulleted.keys());
}

/** What "## " stands for, as far as Markdown has it. */
export function headingMark(level: number | undefined): string {
  return level && level <= 6 ? `${"#".repeat(level)} ` : "";
}

/** What there is to say about each paragraph of the body that has something of the kind. */
function byPointer<Value>(
  document: AuthoringDocument,
  find: (paragraph: DraftParagraph) => Value | null,
): Promise<Map<string, Value>> {
  return document.read((draft) => {
    const walker = new Walker();
    walker.blocks(draft.body().content(), "body", (index) => `${BODY_ELEMENTS}/${index}`);
    const values = new Map<string, Value>();
    for (const [at, paragraph] of walker.paragraphs.entries()) {
      const value = find(paragraph);
      if (value) values.set(walker.pointers[at]!, value);
    }
    return values;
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
