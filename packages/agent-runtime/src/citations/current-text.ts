import { normaliseForQuote } from "@kyr/agent-protocol/quote-match.ts";
import { figuresOnTheLine } from "@kyr/node-kit/raised-figures.ts";
import { withSymbols } from "@kyr/node-kit/symbol-characters.ts";
import { withReadableBoxes } from "@kyr/node-kit/tick-boxes.ts";

/**
 * The shortest normalised text that is searched for. A shorter one could match anywhere by chance.
 */
const MIN_RECOVERY_CHARS = 24;

/**
 * Finds the one page on which a text stands, in a document that has changed since the text was read.
 * `pages` are the document's present texts, each as `normaliseForQuote` gives it. Undefined when the
 * text is gone or stands in more than one place.
 */
export function resolveCurrentText(text: string, pages: readonly string[]): number | undefined {
  const needle = normaliseForQuote(text);
  return needle.length < MIN_RECOVERY_CHARS ? undefined : onlyPageWith(needle, pages);
}

/**
 * Finds the one page on which a table's row stands, together with the headings that it had. `table` has
 * those and then the row, each as a line with a "|" between the cells; `pages` are as `cellLines` gives them,
 * with a line for each cell, or else for each row.
 */
export function resolveCurrentRow(
  table: string,
  pages: readonly string[],
  lineFor: "cell" | "row",
): number | undefined {
  const rows = table.split(/\n| \/ /);
  // A single cell says no more than a short paragraph, which could match anywhere by chance.
  const filled = rows
    .at(-1)!
    .split("|")
    .filter((cell) => cell.trim());
  if (filled.length < 2) return undefined;
  const border = lineFor === "cell" ? "\n" : " ";
  const lines = rows.map((row) => cellLines(row.replaceAll("|", border)));
  const found = onlyPageWith(lines.at(-1)!, pages);
  const isThere = (heading: string) =>
    [heading, withoutRepeats(heading)].some((each) => pages[found!]!.includes(each));
  return found !== undefined && lines.slice(0, -1).every(isThere) ? found : undefined;
}

/** A merged heading stands above each of its columns in `columns`, but once in the document. */
function withoutRepeats(lines: string): string {
  const each = lines.split("\n");
  return each.filter((line, index) => line !== each[index - 1]).join("\n");
}

/** The lines that aren't empty, in the form in which quotes are compared, each between line ends. */
export function cellLines(text: string): string {
  const lines = asLetters(text).split("\n").map(normaliseForQuote).filter(Boolean);
  return `\n${lines.join("\n")}\n`;
}

/** A row is kept as a person sees it, with raised figures, ticked boxes and what is struck out. */
function asLetters(text: string): string {
  return withReadableBoxes(withSymbols(figuresOnTheLine(text.replaceAll("~~", ""))));
}

function onlyPageWith(needle: string, pages: readonly string[]): number | undefined {
  let found: number | undefined;
  for (const [pageIndex, page] of pages.entries()) {
    const count = countWhole(page, needle);
    if (count === 0) continue;
    if (count > 1 || found !== undefined) return undefined;
    found = pageIndex;
  }
  return found;
}

/** How often a text stands in another without being a part of a longer word or number. */
function countWhole(hay: string, needle: string): number {
  let count = 0;
  for (let at = hay.indexOf(needle); at >= 0; at = hay.indexOf(needle, at + 1)) {
    if (!runsOn(hay, needle, at)) count++;
  }
  return count;
}

const STARTS_WITHIN_WORD = /^[\p{L}\p{N}]/u;
// In Node 26 a bracketed class before "$" fails to match a surrogate pair, hence the alternation.
const ENDS_WITHIN_WORD = /(?:\p{L}|\p{N})$/u;

/**
 * How many code units are examined at each edge of a match: a surrogate pair and a decimal point.
 */
const EDGE = 3;

/** Whether a word or number at an edge of the text found at `at` goes on beyond it. */
function runsOn(hay: string, needle: string, at: number): boolean {
  const end = at + needle.length;
  const before = hay.slice(Math.max(0, at - EDGE), at);
  const after = hay.slice(end, end + EDGE);
  return (
    (STARTS_WITHIN_WORD.test(needle) && ENDS_WITHIN_WORD.test(before)) ||
    (/^\p{N}/u.test(needle) && /\p{N}[.,]$/u.test(before)) ||
    (ENDS_WITHIN_WORD.test(needle) && STARTS_WITHIN_WORD.test(after)) ||
    (/\p{N}$/u.test(needle) && /^[.,]\p{N}/u.test(after))
  );
}
