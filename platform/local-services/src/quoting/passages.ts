import { brokenWordJoiner } from "@kyr/node-kit/broken-words.ts";
import { isRunningText } from "@kyr/node-kit/prose.ts";
import {
  BLOCK_MARKER,
  textBeforeChanges,
  withoutEmphasis,
  withoutWordMarkup,
  wordsOf,
} from "../text/words.ts";

/** A place in a document that can be quoted. */
export interface Passage {
  /** The destination that a link to the place has. */
  target: string;
  text: string;
  isHeading: boolean;
  /**
   * The document's title and the heading above it, where the document was read in order. What a search found has
   * what stands above its table and the headings of its columns, if it is a row, or else the words that it completes.
   */
  heading?: string;
  /** The next passage, where it goes on with this one's last sentence, as on the next page of a PDF. */
  rest?: Passage;
  /** As it reads without tracked changes that nobody has accepted yet, if it has any. */
  unchanged?: string;
  /** Its automatic numbers in a Word document, and that of its heading. They are not in the text. */
  clauses?: readonly string[];
}

/** How the tools show a clause's automatic number: "{#4.2}". */
const CLAUSE_NUMBER = /\{#([^{}]+)\} ?/g;

/**
 * The passages in a tool's result. Most come one a line: the citation target, a tab and the text. The
 * lines of a text file come with their numbers instead, after a line that shows how to cite them.
 */
export function passagesIn(result: string): Passage[] {
  const lines = result.split("\n");
  const linesTarget = linesTargetIn(lines[0] ?? "");
  const pairs = linesTarget ? paragraphsIn(lines.slice(1), linesTarget) : withWholeRows(lines);
  const withWholeWords = brokenWordJoiner(result);
  return pairs.flatMap(([target, shown, heading]) => {
    const text = isWordTarget(target) ? shown.replace(CLAUSE_NUMBER, "") : shown;
    if (!target.includes("#") || !text) return [];
    const plain = withWholeWords(plainText(target, text));
    const unchanged = isWordTarget(target) ? textBeforeChanges(text) : undefined;
    const passage = {
      target,
      text: plain,
      isHeading: isHeading(text),
      ...(heading && { heading }),
      ...(unchanged !== undefined && { unchanged }),
    };
    if (text === shown) return passage;
    return { ...passage, clauses: Array.from(shown.matchAll(CLAUSE_NUMBER), (match) => match[1]!) };
  });
}

/** A line above the cells of a Word table that a search found, or that were read. */
const ROW_OF_CELLS = /^\((?:row: (.*)|(?:.*, )?table \w+, row \d.*)\)$/;

/**
 * A line above what a search found: the headings of a table's columns, or words such as "If the rent is late:". Rows may
 * have both, as the second are those above their table.
 */
const ABOVE = /^\((?:columns|below): (.*)\)$/;

/** In characters. The cells of longer rows hold texts that say enough by themselves. */
const LONGEST_ROW = 300;

/**
 * The target and text of each line, and what stands above it. Cells of a Word table are one passage, which has the
 * text of their row. The headings of columns are none beside their rows, as they answer nothing.
 */
function withWholeRows(lines: readonly string[]): [string, string, string?][] {
  const parts: { place: string; found: [string, string][] }[] = [{ place: "", found: [] }];
  for (const line of lines) {
    const pair = cutAtTab(line);
    if (pair[0]) parts.at(-1)!.found.push(pair);
    else parts.push({ place: line, found: [] });
  }
  let above: string | undefined;
  const rows = parts.flatMap(({ place, found }, at): [string, string, string?][] => {
    const [isRow, whole] = ROW_OF_CELLS.exec(place) ?? [];
    const cells = found.map(([, text]) => text);
    const row = isRow && (whole ?? cells.join(" | ").replace(/\s+/g, " "));
    if (!isRow) {
      const title = parts[at - 1]?.found.length === 0 && above;
      above = [title, ABOVE.exec(place)?.[1]].filter(Boolean).join(" / ");
    }
    if (!row || row.length > LONGEST_ROW) {
      return found.map(([target, text]) => [target, text, above]);
    }
    return [[found.find(([, text]) => text)?.[0] ?? "", row, above]];
  });
  const headings = new Set(parts.map(({ place }) => ABOVE.exec(place)?.[1]));
  return rows.filter(([, text]) => !text.includes(" | ") || !headings.has(text));
}

/** The destination by which a text file's lines are cited, up to their numbers. */
function linesTargetIn(line: string): string | undefined {
  const example = cutAtTab(`${line}\t`)[0]
    .split(/\s+/)
    .find((word) => word.includes("#") && /lines=\d+-\d+/.test(word));
  return example?.slice(0, example.lastIndexOf("lines=") + "lines=".length);
}

/** A text as the document's reader sees it. */
function plainText(target: string, text: string): string {
  const line = text.replace(BLOCK_MARKER, "");
  if (isWordTarget(target)) return withoutWordMarkup(line);
  if (!/\.(?:md|markdown)#/i.test(target)) return line;
  const plain = line
    .replace(/!?\[([^\][]*)\]\([^()]*\)/g, "$1")
    .replace(/`([^`]+)`/g, "$1")
    .replace(/(?<![\p{L}\d_])(__?)(?=[^\s_])([^_]+)(?<=\S)\1(?![\p{L}\d_])/gu, "$2");
  return withoutEmphasis(plain);
}

/** Whether a citation's destination lies in a Word document, which has blocks and no pages. */
export function isWordTarget(target: string): boolean {
  return /\.(?:docx|docm|dotx|odt|rtf)#/i.test(target);
}

/** The passages of a document that was read from one place on, each with its heading. */
export function passagesInOrder(result: string): Passage[] {
  const passages = withoutRowsAsHeadings(passagesIn(result));
  const title = passages.find(({ isHeading }) => isHeading)?.text;
  let above: Passage | undefined;
  return passages.map((given, index) => {
    const next = passages[index + 1];
    const passage = next && goesOnIn(given, next) ? { ...given, rest: next } : given;
    if (passage.isHeading) above = passage;
    if (!above) return passage;
    const clauses = above.clauses?.concat(passage.clauses ?? []);
    return { ...passage, heading: `${title}\n${above.text}`, ...(clauses && { clauses }) };
  });
}

/** Whether a passage of a PDF may go on on the next page, since it ends no sentence and is no row of a table. */
export function mayGoOn({ target, text, isHeading }: Passage): boolean {
  const isWhole = isHeading || text.includes(" | ");
  return /\.pdf#/i.test(target) && !isWhole && /[\p{L}\p{M}\d),]$/u.test(text);
}

/** How a sentence breaks off that a name may continue: "on the first day of". */
const BROKEN_OFF = /\s\p{Ll}+,?$/u;

function goesOnIn(passage: Passage, next: Passage): boolean {
  const isBrokenOff = BROKEN_OFF.test(passage.text) && isRunningText(passage.text);
  return (
    mayGoOn(passage) &&
    (/^\p{Ll}/u.test(next.text) || (isBrokenOff && !next.isHeading && isRunningText(next.text))) &&
    placeOf(next.target).page === placeOf(passage.target).page + 1
  );
}

/** The number of consecutive short lines from which they count as a table or list, not headings. */
const SURELY_ROWS = 4;

function withoutRowsAsHeadings(passages: readonly Passage[]): Passage[] {
  const runs: Passage[][] = [];
  for (const passage of passages) {
    const run = runs.at(-1);
    if (passage.isHeading && run?.[0]?.isHeading) run.push(passage);
    else runs.push([passage]);
  }
  return runs.flatMap((run) =>
    run.length < SURELY_ROWS ? run : run.map((row) => ({ ...row, isHeading: false })),
  );
}

function cutAtTab(line: string): [string, string] {
  const tab = line.indexOf("\t");
  return [line.slice(0, Math.max(0, tab)).trim(), line.slice(tab + 1).trim()];
}

/** Joins numbered lines up to each empty one. Headings and the rows of tables stand by themselves. */
function paragraphsIn(lines: readonly string[], linesTarget: string): [string, string][] {
  const paragraphs: { start: string; end: string; text: string }[] = [];
  let isOpen = false;
  for (const [number, text] of lines.map(cutAtTab)) {
    const open = isOpen ? paragraphs.at(-1) : undefined;
    isOpen = text !== "" && !isHeading(text) && !text.startsWith("|");
    if (open && isOpen) Object.assign(open, { end: number, text: `${open.text} ${text}` });
    else if (text) paragraphs.push({ start: number, end: number, text });
  }
  return paragraphs.map(({ start, end, text }) => [`${linesTarget}${start}-${end}`, text]);
}

/** A heading's own number: "2.", "§ 6", "Article 12". */
const NUMBERING = /^(?:§+|article|section|clause|artikel|abschnitt)?\s?[\d.()]+\s/i;

/** In characters. */
const LONGEST_HEADING = 300;

/**
 * A few words that end no sentence, with no figure but the heading's own number. The questions of a
 * list of questions and answers count too. What has brackets is an entry of a form.
 */
function isHeading(text: string): boolean {
  if (/^#{1,6}\s/.test(text)) return true;
  if (text.length > LONGEST_HEADING) return false;
  if (/\[.*\]|\([x ]\)/.test(text)) return false;
  const words = text.replace(NUMBERING, "");
  return (
    wordsOf(words).length <= 7 && !/[.!:;,)…。！：]$|\d/.test(words) && !BLOCK_MARKER.test(text)
  );
}

/** The document that a citation's destination leads to, and the page in it. */
export function placeOf(target: string): { path: string; page: number } {
  const [path = "", fragment = ""] = target.split("#");
  return {
    path: decoded(path.replace(/^document:\/\//, "")),
    page: Number(/\bpage=(\d+)/.exec(fragment)?.[1] ?? 1),
  };
}

function decoded(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}
