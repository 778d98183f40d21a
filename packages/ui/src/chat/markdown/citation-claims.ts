import {
  mayBeginEarlier,
  opensWithFigure,
  type Span,
  sentenceSpans,
  withoutListMarker,
} from "@kyr/node-kit/prose.ts";
import { hasClaimLength, type Prose, withoutLinks } from "./claim-links.ts";

/** The longest claim in code units, before its Markdown is removed. */
const MAX_CLAIM_CHARS = 600;

/**
 * The sentence that the link at `offset` backs, as plain text. There is none when no inline link
 * covers the offset, or when the sentence is too short to state anything. With `marksCut`, it opens with
 * "…" where it may lack its start, and so perhaps a date.
 */
export function claimAt(
  markdown: string,
  offset: number | undefined,
  { marksCut = false } = {},
): string | undefined {
  if (offset === undefined || offset < 0 || offset >= markdown.length) return undefined;
  const { span, prose, sentences, isRow } = readBlock(markdown, offset);
  const link = spanAt(prose.links, offset - span.start);
  if (!link) return undefined;
  const anchor = link.isMark ? lastCharBefore(prose.text, link.position) : link.position;
  const sentence = spanAt(sentences, anchor);
  if (!sentence) return undefined;
  const wanted = anchor - Math.floor(MAX_CLAIM_CHARS * 0.75);
  const from = Math.max(sentence.start, Math.min(wanted, sentence.end - MAX_CLAIM_CHARS));
  const text = prose.text.slice(from, Math.min(sentence.end, from + MAX_CLAIM_CHARS));
  const claim = tidy(isRow ? text.replace(CELL_BORDER, spaceBetweenCells) : text);
  if (!hasClaimLength(claim)) return undefined;
  const isCut = from > sentence.start || mayBeginEarlier(prose.text, sentence.start);
  return marksCut && isCut ? `… ${claim}` : claim;
}

/** Finds the span that holds an offset among spans in ascending order, by bisection. */
function spanAt<Item extends Span>(spans: readonly Item[], offset: number): Item | undefined {
  let [low, high] = [0, spans.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    const span = spans[middle]!;
    if (offset < span.start) high = middle;
    else if (offset >= span.end) low = middle + 1;
    else return span;
  }
  return undefined;
}

interface ReadBlock {
  markdown: string;
  readonly span: Span;
  readonly prose: Prose;
  readonly sentences: readonly Span[];
  /** Whether it is the row of a table. Elsewhere a "|" is part of the text, such as a quoted row. */
  readonly isRow: boolean;
}

/** Claims are asked for in reading order, so a block with many citations is read only once. */
let lastBlock: ReadBlock | undefined;

function readBlock(markdown: string, offset: number): ReadBlock {
  if (lastBlock?.markdown === markdown) {
    // Keeps the caller's string instance, so that the next comparison is by identity. Comparing an
    // equal copy would scan the whole text again for every citation.
    lastBlock.markdown = markdown;
    const { start, end } = lastBlock.span;
    if (start <= offset && offset < end) return lastBlock;
  }
  const span = blockAround(markdown, offset);
  const prose = withoutLinks(markdown.slice(span.start, span.end).replaceAll("\n", " "));
  const sentences = prose.byCell
    ? [{ start: 0, end: prose.text.length }]
    : sentenceSpans(prose.text);
  const isRow = /^\s*\|/.test(markdown.slice(span.start, span.end));
  lastBlock = { markdown, span, prose, sentences, isRow };
  return lastBlock;
}

const BLOCK_START = /^\s*(?:(?:[-+*]|\d+[.)]|#{1,6})(?:\s|$)|[>|]|```|~~~)/;
const HEADING = /^\s*#{1,6}\s/;

const startsBlock = (line: string) => BLOCK_START.test(line) && !opensWithFigure(line);

/** Whether a line ends with a numbered link, such as "[2](lease.pdf)." */
function endsWithMark(line: string): boolean {
  const middle = line.lastIndexOf("](");
  return (
    /\[\s*\d+\s*$/.test(line.slice(Math.max(0, middle - 16), Math.max(0, middle))) &&
    /^(?:<[^>]*>|\S*)\)[.,;:!?]?\s*$/.test(line.slice(middle + 2))
  );
}

/** The paragraph, heading, list item, quote line or table row around an offset. */
function blockAround(markdown: string, offset: number): Span {
  let first = lineAt(markdown, offset);
  let last = first;
  if (HEADING.test(first.text) || first.text.trim() === "") return first;
  while (first.start > 0 && !startsBlock(first.text)) {
    const above = lineAt(markdown, first.start - 1);
    if (!above.text.trim() || HEADING.test(above.text) || endsWithMark(above.text)) break;
    first = above;
  }
  while (last.end < markdown.length && !endsWithMark(last.text)) {
    const below = lineAt(markdown, last.end + 1);
    if (!below.text.trim() || startsBlock(below.text)) break;
    last = below;
  }
  return { start: first.start, end: last.end };
}

function lineAt(markdown: string, offset: number): Span & { text: string } {
  const start = offset === 0 ? 0 : markdown.lastIndexOf("\n", offset - 1) + 1;
  const lineFeed = markdown.indexOf("\n", offset);
  const end = lineFeed < 0 ? markdown.length : lineFeed;
  return { start, end, text: markdown.slice(start, end) };
}

/** The offset of the last character of the sentence that a mark at `position` closes. */
function lastCharBefore(text: string, position: number): number {
  let end = position;
  while (end > 0 && /[\s*_”’)\]"]/.test(text[end - 1]!)) end--;
  return Math.max(0, end - 1);
}

const MARKS = /(?<!\d|\p{sc=Latin}(?=\*\p{L}))\*+|\*+(?![\d\p{sc=Latin}])|`+|_{2,}|~{2,}/gu;
const STRUCK_OUT = /~~(?=\S)[^~]+(?<=\S)~~/g;

/** With the digits around it. Without a border, the cells "2" and "450.00" would be 2 450.00. */
const CELL_BORDER = /(\d?)(?:\s*\|)+\s*(?=(\d?))/g;
const spaceBetweenCells = (_border: string, before: string, after: string) =>
  before + (before && after ? " | " : " ");

/**
 * Removes struck text, emphasis, a leading block marker and stray white space. Asterisks beside a digit stay, as
 * they may be signs of a calculation, and so does that of "Mieter*innen".
 */
function tidy(text: string): string {
  return withoutListMarker(text.replace(STRUCK_OUT, "").replace(MARKS, ""))
    .replace(/\s+/g, " ")
    .replace(/ (?=[.,;:!?。、！？](?![\p{L}\d]))/gu, "")
    .trim();
}
