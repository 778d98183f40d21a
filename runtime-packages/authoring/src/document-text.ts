// The plain text and the outline of a draft, and searching that text.
import type { DraftBlock } from "@kyr/docx-model/draft.ts";

/** A block of the outline. A table has no text; its cells' blocks follow it. */
export interface OutlineEntry {
  kind: DraftBlock["type"];
  text?: string;
}

/** A match in a document's text, with the text around it. */
export interface TextMatch {
  index: number;
  text: string;
  context: string;
}

const CONTEXT_RADIUS = 40;

/** The text of every paragraph that has any, those in tables included, one a line. */
export function collectText(blocks: readonly DraftBlock[]): string {
  return blocks
    .map((block) => blockText(block) ?? collectText(cellBlocks(block)))
    .filter((text) => text !== "")
    .join("\n");
}

/** Every block with its pointer below `parent`. Blocks in a cell carry the outermost cell's pointer. */
export function collectOutline(
  blocks: readonly DraftBlock[],
  parent: string,
  outerCell?: string,
): (OutlineEntry & { pointer: string })[] {
  return blocks.flatMap((block, index) => {
    const pointer = outerCell ?? `${parent}/${index}`;
    if (block.type === "paragraph") return { kind: block.type, text: blockText(block), pointer };
    const held = block.rows().flatMap((row, rowIndex) =>
      row.cells().flatMap((cell, cellIndex) => {
        const at = outerCell ?? `${pointer}/rows/${rowIndex}/cells/${cellIndex}`;
        return collectOutline(cell.blocklevels(), at, at);
      }),
    );
    return [{ kind: block.type, pointer }, ...held];
  });
}

/** The matches of a string or a pattern. They don't overlap, and none is empty. */
export function findInText(text: string, query: string | RegExp): TextMatch[] {
  const pattern =
    typeof query === "string"
      ? new RegExp(RegExp.escape(query), "g")
      : new RegExp(query, `${query.flags.replace("g", "")}g`);
  return [...text.matchAll(pattern)]
    .filter(([matched]) => matched !== "")
    .map(({ 0: matched, index }) => ({
      index,
      text: matched,
      context: contextAround(text, index, index + matched.length),
    }));
}

function contextAround(text: string, begin: number, end: number): string {
  return text.slice(Math.max(0, begin - CONTEXT_RADIUS), end + CONTEXT_RADIUS);
}

function blockText(block: DraftBlock): string | undefined {
  return block.type === "paragraph" ? block.asTextView().getPlainText() : undefined;
}

function cellBlocks(block: DraftBlock): DraftBlock[] {
  if (block.type === "paragraph") return [];
  return block.rows().flatMap((row) => row.cells().flatMap((cell) => cell.blocklevels()));
}
