import type { RunFormatting, TextRange } from "@kyr/docx-model/draft.ts";
import { segmentText } from "@kyr/docx-model/inline.ts";
import type { Block, DocxReadModel, ParagraphBlock } from "@kyr/docx-model/model.ts";
import { BODY_ELEMENTS } from "@kyr/docx-model/pointers.ts";
import { figuresOnTheLine } from "@kyr/node-kit/raised-figures.ts";
import { asTyped } from "@kyr/node-kit/typed-characters.ts";
import type { BlockPath } from "./blocks.ts";
import { parseEditLine } from "./edit-lines.ts";

/** A piece of a paragraph's plain text, and the formatting that it is to get. */
export interface FormattedPiece {
  range: TextRange;
  text: string;
  formatting: RunFormatting;
}

/**
 * What a Markdown text makes bold, italic or underlined and the paragraph doesn't, and if `isExact` is set, also the
 * other way round. None if they differ in more than that and the kind of their quotation marks, spaces and dashes.
 */
export function differingEmphasis(
  paragraph: ParagraphBlock,
  markdown: string,
  isExact: boolean,
): FormattedPiece[] {
  if (markdown.trim() === "") return [];
  const segments = paragraph.segments.filter(
    ({ changes }) => !changes.some(({ kind }) => kind === "deletion"),
  );
  const texts = segments.map((segment) => segmentText(segment, "plain"));
  const present = texts.join("");
  const { runs } = parseEditLine(markdown, present);
  const written = runs.map(({ text }) => text).join("");
  const plain = (text: string) => figuresOnTheLine(asTyped(text)).trim();
  if (plain(written) !== plain(present)) return [];
  const indentOf = (text: string) => text.length - text.trimStart().length;
  let runEnd = indentOf(present) - indentOf(written);
  return runs.flatMap((run) => {
    const runStart = runEnd;
    runEnd += run.text.length;
    let end = 0;
    return segments.flatMap((segment, at): FormattedPiece[] => {
      const start = end;
      end += texts[at]!.length;
      const [from, to] = [Math.max(runStart, start) - start, Math.min(runEnd, end) - start];
      if (segment.kind !== "text" || from >= to) return [];
      const differing = EMPHASES.filter((key) =>
        run[key] ? !segment.emphasis[key] : isExact && segment.emphasis[key],
      );
      if (differing.length === 0) return [];
      const range = { begin: segment.at + from, end: segment.at + to };
      const formatting = Object.fromEntries(differing.map((key) => [key, run[key] || null]));
      return [{ range, text: segment.text.slice(from, to), formatting }];
    });
  });
}

const EMPHASES = ["bold", "italic", "underline"] as const;

/** The paragraph at a path, also the only one of a cell. */
export function paragraphAt(
  { body }: DocxReadModel,
  { index, row, cell }: BlockPath,
): ParagraphBlock | undefined {
  const block = body.find(({ pointer }) => pointer === `${BODY_ELEMENTS}/${index}`);
  const blocks: (Block | undefined)[] =
    block?.kind === "table" ? (block.rows[row!]?.cells[cell!]?.blocks ?? []) : [block];
  return blocks.length === 1 && blocks[0]?.kind === "paragraph" ? blocks[0] : undefined;
}
