import { maskFences } from "./code-masks.ts";

/** A stretch of a Markdown text that means the same alone as in its place. */
export interface MarkdownSection {
  /** Where it starts in the text. */
  offset: number;
  text: string;
}

/** A definition counts for the whole text, and these kinds of HTML go on after a blank line. */
const SPANS_BLANK_LINES = /\]:|^ {0,3}<(?:[!?]|(?:pre|script|style|textarea)\b)/im;

/** A heading or a paragraph after a blank line, which ends every list and quotation before it. */
const SECTION_START = /\n[ \t\r]*\n(?=\p{L}|\*\*|#{1,6} )/gu;

/**
 * Cuts a text into sections, so that one that grows at its end need not be read anew as a whole: all
 * sections but the last stay as they are.
 */
export function markdownSections(markdown: string): MarkdownSection[] {
  const prose = maskFences(markdown);
  const starts = SPANS_BLANK_LINES.test(prose)
    ? []
    : [...prose.matchAll(SECTION_START)].map(({ index, 0: gap }) => index + gap.length);
  return [0, ...starts].map((offset, section) => ({
    offset,
    text: markdown.slice(offset, starts[section]),
  }));
}
