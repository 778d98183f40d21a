import { maskCertainFences } from "./markdown-fences.ts";
import { MAX_DEPTH, nestingReader } from "./markdown-nesting.ts";

/**
 * The Markdown parser is recursive in the depth of lists and quotations, and quadratic in the marks
 * of one paragraph and in the underlined headings of a text. Whenever a list or quotation ends, it copies
 * all lines before that. These limits are far beyond any real text, and a text at a limit is still parsed
 * in a moment.
 */
const MAX_PARAGRAPH_MARKS = 2000;
const MAX_UNDERLINES = 1000;
const MAX_MOVED_LINES = 2_000_000;

/**
 * A line is parsed once more for each list and quotation around it, and they are drawn one in the other. The
 * cubes of all depths add up to this only in texts that nest far deeper than any outline.
 */
const MAX_NESTING = 500_000;

/**
 * A web address ends before its last punctuation. At each mark of a run, the parser reads the rest of the run
 * to see whether the address ends there.
 */
const ADDRESS = /www\.|https?:/i;
const ADDRESS_END = /(?:[!"')*,.:;?_~\]]|&[a-z]+;)+/gi;
const MAX_READ_AGAIN = 20_000_000;

/**
 * Marks that make the parser search backwards for a partner. Those before a space open nothing, so they
 * do that only once, as in a form with a line to fill in.
 */
const MARK = /(?<![*_~])[*_~]+(?!\S)|[*_~]|\](?!\()/g;

/** Ends a paragraph, as a blank line does. */
const NEW_BLOCK = /^[ \t]*(?:[-+*] |\d{1,9}[.)] |\|)/;
const UNDERLINE = /^[ \t>]*(?:=+|-+)[ \t]*$/;
const RULE = /^[- \t]*$|^[* \t]*$/;

/**
 * Whether parsing a Markdown text would take seconds or overflow the stack. Wherever Markdown is
 * read, such a text is shown as its source instead. Takes time in proportion to the text's length.
 * Where paragraphs end is only estimated; `LINEAR_MARKDOWN` stops the parser if that was wrong.
 */
export function isIntricateMarkdown(markdown: string): boolean {
  const nestingOf = nestingReader();
  let marks = 0;
  let underlines = 0;
  let isAfterBlank = true;
  let movedLines = 0;
  let nesting = 0;
  let readAgain = 0;
  const text = markdown.replace(/^\uFEFF/, "").replace(/\r\n?/g, "\n");
  for (const [index, line] of maskCertainFences(text).split("\n").entries()) {
    const isBlank = /^[ \t]*$/.test(line);
    if (isBlank || NEW_BLOCK.test(line)) marks = 0;
    marks += line.match(MARK)?.length ?? 0;
    if (!isAfterBlank && UNDERLINE.test(line)) underlines++;
    if (marks > MAX_PARAGRAPH_MARKS || underlines > MAX_UNDERLINES) return true;
    if (ADDRESS.test(line)) {
      for (const [run] of line.matchAll(ADDRESS_END)) readAgain += run.length ** 2;
      if (readAgain > MAX_READ_AGAIN) return true;
    }
    if (!isBlank && !RULE.test(line)) {
      const { depth, hasEnded } = nestingOf(line, isAfterBlank);
      if (hasEnded) movedLines += index;
      nesting += depth ** 3;
      if (depth > MAX_DEPTH || nesting > MAX_NESTING || movedLines > MAX_MOVED_LINES) return true;
    }
    isAfterBlank = isBlank;
  }
  return false;
}
