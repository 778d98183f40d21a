import { maskFences, openFence } from "@kyr/node-kit/markdown-fences.ts";
import { type ListItem, nestingReader } from "@kyr/node-kit/markdown-nesting.ts";
import { type MarkdownSection, unbrokenSections } from "@kyr/node-kit/markdown-sections.ts";

/** A section, or a piece of one that is too long. */
export interface MarkdownPiece extends MarkdownSection {
  /** The first numbers of the lists in which a piece begins, the outermost first. */
  listNumbers?: readonly number[];
}

/** In characters. Hardly any paragraph, list or table is longer. */
const LONGEST_BLOCK = 20_000;

/** The same for a whole text with definitions. */
const LONGEST_WHOLE = 60_000;

/**
 * Cuts a text into sections, so that one that grows at its end need not be read anew as a whole: all
 * sections but the last stay as they are. What goes on for too long without a place to cut, as the
 * words of a model that repeats itself, is cut nevertheless, so each section is drawn in a moment.
 */
export function markdownSections(
  markdown: string,
  longestWhole: number = LONGEST_WHOLE,
  shortest?: number,
): MarkdownPiece[] {
  const { sections, isWhole } = unbrokenSections(markdown, shortest);
  const longest = isWhole ? longestWhole : LONGEST_BLOCK;
  return sections.flatMap(({ text, offset }) => [...piecesOf(text, offset, longest)]);
}

/** Each cut depends on the text around it alone, so it stays where it is while the text grows. */
function* piecesOf(text: string, offset: number, longest: number): Generator<MarkdownPiece> {
  let limit = reach(text, 0, longest);
  if (limit === text.length) return yield { offset, text };
  const listsAt = listReader(text);
  let start = 0;
  let opening = "";
  let listNumbers: readonly number[] = [];
  while (limit < text.length) {
    const end = cutIn(text, Math.ceil((start + limit) / 2), limit);
    const piece = opening + text.slice(start, end);
    yield { offset: offset + start - opening.length, text: piece, listNumbers };
    const lists = listsAt(end);
    opening = openingAfter(piece) || lists.opening;
    listNumbers = lists.numbers;
    start = end;
    limit = reach(text, start, longest);
  }
  const rest = opening + text.slice(start);
  yield { offset: offset + start - opening.length, text: rest, listNumbers };
}

/** Begins a line that ends a list unless it is indented, also right below the list's words. */
const BLOCK_START = /^ {0,3}(?:#|`{3}|~{3}|-{3}|\*{3}|_{3})/;

/** Returns a function that tells how the lists of a text go on at a place. It takes the places in their order. */
function listReader(text: string) {
  const prose = maskFences(text);
  const nestingOf = nestingReader();
  let before: readonly ListItem[] = [];
  let items = before;
  let isAfterBlank = true;
  let lineStart = 0;
  let lineEnd = -1;
  return (place: number) => {
    while (lineEnd < place) {
      lineStart = lineEnd + 1;
      lineEnd = (prose.indexOf("\n", lineStart) + 1 || prose.length + 1) - 1;
      const isBlock = BLOCK_START.test(text.slice(lineStart, lineStart + 6));
      const line = (isBlock ? text : prose).slice(lineStart, lineEnd);
      const isBlank = !/\S/.test(line);
      before = items;
      if (!isBlank) {
        const nesting = nestingOf(line, isAfterBlank || isBlock);
        const isQuoted = nesting.depth > nesting.items.length;
        items = isQuoted ? [] : nesting.items;
      }
      isAfterBlank = isBlank;
    }
    const around = place > lineStart ? items : items.filter((item) => before.includes(item));
    return { opening: listOpening(around, text, place), numbers: items.map((it) => it.number) };
  };
}

/** The markers of the items that go on at a place, each in its column. */
function listOpening(items: readonly ListItem[], text: string, place: number): string {
  if (items.length === 0) return "";
  const markers = items.reduce(
    (line, { column, marker }) => line.padEnd(column - 1 - marker.length) + marker,
    "",
  );
  return markers + (/[ \t]/.test(text[place]!) ? "\n" : " ");
}

/**
 * Drawing takes time for each block and mark rather than for each letter. Ordinary texts have fewer than
 * one mark in four characters, if the end of a line counts as five.
 */
const CHARS_PER_MARK = 4;
const MARKS_PER_LINE = 5;
const MARKS = new Set(Array.from("*_~`[]|<>#&+-", (mark) => mark.charCodeAt(0)));
const LINE_FEED = 10;

function marksAt(text: string, index: number): number {
  const code = text.charCodeAt(index);
  return code === LINE_FEED ? MARKS_PER_LINE : Number(MARKS.has(code));
}

function marksIn(text: string): number {
  let marks = 0;
  for (let index = 0; index < text.length; index++) marks += marksAt(text, index);
  return marks;
}

/** How many characters of an ordinary text take as long to draw. */
export function drawingLength(text: string): number {
  return Math.max(text.length, marksIn(text) * CHARS_PER_MARK);
}

/** Where what begins at `start` gets longer than `longest`, or the end of the text. Marks count by the line. */
function reach(text: string, start: number, longest: number): number {
  const end = Math.min(text.length, start + longest);
  let marks = 0;
  for (let index = start; index < end; index++) {
    marks += marksAt(text, index);
    const isTooLong = marks * CHARS_PER_MARK > longest;
    if (isTooLong && text.charCodeAt(index) === LINE_FEED) return index + 1;
  }
  return end;
}

/** A drawing length. Each stretch of a longer text is drawn and laid out apart from the others. */
const STRETCH_LENGTH = 5_000;

/** Drawing a shorter section takes as long. */
const SHORTEST_SECTION = 50;

/** Groups sections into stretches. While the text grows, only the last one changes. */
export function stretchesOf(sections: readonly MarkdownPiece[]): MarkdownPiece[][] {
  const stretches: MarkdownPiece[][] = [];
  let room = 0;
  for (const section of sections) {
    if (room <= 0) {
      stretches.push([]);
      room = STRETCH_LENGTH;
    }
    stretches.at(-1)!.push(section);
    room -= Math.max(SHORTEST_SECTION, drawingLength(section.text));
  }
  return stretches;
}

/** The first good place in a stretch: before a line that is hardly indented, else before a line or word. */
function cutIn(text: string, from: number, to: number): number {
  const stretch = text.slice(from, to);
  for (const place of [/\n(?=\S)/, /\n(?=(?:\t| {1,4})\S)/, /\n(?=[ \t]*\S)/, /\s/]) {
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
