import { maskFences, openFence } from "./code-masks.ts";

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

/** In characters. Hardly any paragraph, list or table is longer. */
const LONGEST_BLOCK = 20_000;

/** The same for a whole answer with definitions. */
const LONGEST_WHOLE = 60_000;

/**
 * Cuts a text into sections, so that one that grows at its end need not be read anew as a whole: all
 * sections but the last stay as they are. What goes on for too long without a place to cut, as the
 * words of a model that repeats itself, is cut nevertheless.
 */
export function markdownSections(markdown: string): MarkdownSection[] {
  const prose = maskFences(markdown);
  const isOne = SPANS_BLANK_LINES.test(prose);
  const starts = isOne
    ? []
    : [...prose.matchAll(SECTION_START)].map(({ index, 0: gap }) => index + gap.length);
  return [0, ...starts].flatMap((offset, section) => [
    ...piecesOf(
      markdown.slice(offset, starts[section]),
      offset,
      isOne ? LONGEST_WHOLE : LONGEST_BLOCK,
    ),
  ]);
}

/** Each cut depends on the text around it alone, so it stays where it is while the text grows. */
function* piecesOf(text: string, offset: number, longest: number): Generator<MarkdownSection> {
  let start = 0;
  let opening = "";
  while (text.length - start > longest) {
    const end = cutIn(text, start + longest / 2, start + longest);
    const piece = opening + text.slice(start, end);
    yield { offset: offset + start - opening.length, text: piece };
    opening = openingAfter(piece);
    start = end;
  }
  yield { offset: offset + start - opening.length, text: opening + text.slice(start) };
}

/** The first good place in a stretch: before a line that isn't indented, else before a line or word. */
function cutIn(text: string, from: number, to: number): number {
  const stretch = text.slice(from, to);
  for (const place of [/\n(?=\S)/, /\n/, /\s/]) {
    const index = stretch.search(place);
    if (index >= 0) return from + index + 1;
  }
  return to;
}

/** The head of a table, with the line below it, whose rows go on to the end of the text. */
const OPEN_TABLE = /^(.*\|.*\n[ |:-]*-[ |:-]*\n)(?:.*\|.*\n)*(?![\s\S])/m;
const LINK = /\[([^\]\n]*)\]\([^)\n]*\)/g;

/** What has to stand before the rest of a block that was cut: the start of its code or the head of its table. */
function openingAfter(piece: string): string {
  const fence = openFence(piece);
  if (fence) return `${fence}\n`;
  return OPEN_TABLE.exec(piece)?.[1]?.replace(LINK, "$1") ?? "";
}
