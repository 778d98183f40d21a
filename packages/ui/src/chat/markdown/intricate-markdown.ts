import { maskFences } from "./code-masks.ts";

/** A line that opens dozens of quotes or lists inside each other. */
const DEEP_NESTING = /^(?:[ \t]*(?:>|(?:[-+*]|\d{1,9}[.)])[ \t](?![-* \t]*$))){32}/m;

/** Where the parser starts afresh: at a blank line, a list item or a table row. */
const INLINE_BOUNDARY = /\n[ \t]*(?:\r?\n|[-+*] |\d+[.)] |\|)/;

/** Marks that make the parser search backwards for a partner. */
const DELIMITER = /[*_~]|\](?!\()/g;

/** Far more than any real paragraph has, and still parsed in a moment. */
const MAX_DELIMITERS = 2000;

/**
 * Turns a text into one code block when parsing it would take seconds or overflow the stack: the
 * parser is quadratic in a paragraph's delimiters, and recursive in the depth of nesting.
 */
export function fenceIfIntricate(markdown: string): string {
  const prose = maskFences(markdown);
  const isCrowded = (run: string) => (run.match(DELIMITER)?.length ?? 0) > MAX_DELIMITERS;
  if (!DEEP_NESTING.test(prose) && !prose.split(INLINE_BOUNDARY).some(isCrowded)) return markdown;
  const runs = markdown.match(/`+/g) ?? [];
  const fence = "`".repeat(runs.reduce((longest, run) => Math.max(longest, run.length), 2) + 1);
  return `${fence}\n${markdown}\n${fence}`;
}
