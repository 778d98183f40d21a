import { isIntricateMarkdown } from "./intricate-markdown.ts";
import { maskFences } from "./markdown-fences.ts";

/** A stretch of a Markdown text that means the same alone as in its place. */
export interface MarkdownSection {
  /** Where it starts in the text. */
  offset: number;
  text: string;
}

/** The definition of a link or a footnote, which may stand in a list or a quotation. */
const DEFINITION = /^(?:[ \t>]|[-+*][ \t]|\d{1,9}[.)][ \t])*\[(?:[^[\]\\]|\\.){1,999}\]:/ms;

/** These kinds of HTML go on after a blank line. */
const HTML_BLOCK = /^ {0,3}<(?:[!?]|(?:pre|script|style|textarea)\b)/im;

/** A heading, paragraph or quotation after a blank line, which ends every list and quotation before it. */
const SECTION_START = /\n[ \t\r]*\n(?=\p{L}|[*_]\S|#{1,6} |>)/gu;

/**
 * Cuts a text only where all sections mean the same as in the whole, however long they are. `isWhole` tells
 * that something in the text counts for all of it, so that it can't be cut. A text that is too intricate as
 * a whole is cut nevertheless: its definitions then reach only as far as their section. All sections but the
 * last have at least `shortest` characters.
 */
export function unbrokenSections(
  markdown: string,
  shortest = 0,
): {
  sections: MarkdownSection[];
  isWhole: boolean;
} {
  const prose = maskFences(markdown);
  const countsForAll = DEFINITION.test(prose) || HTML_BLOCK.test(prose);
  if (countsForAll && !isIntricateMarkdown(markdown)) {
    return { sections: [{ offset: 0, text: markdown }], isWhole: true };
  }
  const starts = [0];
  while (SECTION_START.test(prose)) {
    const start = SECTION_START.lastIndex;
    if (start - starts.at(-1)! >= shortest) starts.push(start);
  }
  const sections = starts.map((offset, section) => ({
    offset,
    text: markdown.slice(offset, starts[section + 1]),
  }));
  return { sections, isWhole: false };
}
