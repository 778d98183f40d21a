import { openFence } from "@kyr/node-kit/markdown-fences.ts";
import { type MarkdownSection, unbrokenSections } from "@kyr/node-kit/markdown-sections.ts";

/** In characters. Hardly any paragraph, list or table is longer. */
const LONGEST_BLOCK = 20_000;

/** The same for a whole text with definitions. */
const LONGEST_WHOLE = 60_000;

/**
 * Cuts a text into sections, so that one that grows at its end need not be read anew as a whole: all
 * sections but the last stay as they are. What goes on for too long without a place to cut, as the
 * words of a model that repeats itself, is cut nevertheless.
 */
export function markdownSections(markdown: string): MarkdownSection[] {
  const { sections, isWhole } = unbrokenSections(markdown);
  const longest = isWhole ? LONGEST_WHOLE : LONGEST_BLOCK;
  return sections.flatMap(({ text, offset }) => [...piecesOf(text, offset, longest)]);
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

/** What has to stand before the rest of a block that was cut: the start of its code or the head of its table. */
function openingAfter(piece: string): string {
  const fence = openFence(piece);
  return fence ? `${fence}\n` : openTableHead(piece).replace(LINK, "$1");
}

const LINK = /\[([^\]\n]*)\]\([^)\n]*\)/g;

/** In characters. A wider table is not continued, because each of its pieces repeats the head. */
const LONGEST_HEAD = 2000;

/** The first two lines of a table whose rows go on to the end of the text, or nothing. */
function openTableHead(piece: string): string {
  const lines = piece.split("\n");
  const end = lines.length - 1;
  if (lines[end] !== "") return "";
  let first = end;
  while (first > 0 && lines[first - 1]!.includes("|")) first--;
  const ruler = lines.findIndex((line, index) => index > first && isTableRuler(line));
  const head = ruler < 0 ? "" : `${lines[ruler - 1]}\n${lines[ruler]}\n`;
  return head.length <= LONGEST_HEAD ? head : "";
}

/** Whether a line separates the head of a table from its rows. */
function isTableRuler(line: string): boolean {
  return line.includes("-") && /^[ |:-]+$/.test(line);
}
