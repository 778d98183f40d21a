import bidiFactory from "bidi-js";
import { type Frame, isFramed, NO_FRAME, type ParagraphLook, type TextLook } from "./looks.ts";
import {
  COLUMN_BREAK,
  type OutlineNote,
  type OutlineParagraph,
  type OutlinePicture,
  PAGE_BREAK,
  RIGHT_TO_LEFT,
  type TabTarget,
} from "./outline.ts";
import type { FontSet, PageFont } from "./pdf-fonts.ts";
import { DIRECTION_MARKS, type PrintedSpan, printedSpans } from "./pdf-text.ts";

// All lengths are in points.

/** A piece of a line: text that is drawn alike, or a picture. */
export interface Piece {
  text: string;
  look: TextLook;
  font: PageFont;
  size: number;
  /** From the left edge of the paragraph's column. */
  x: number;
  width: number;
  /** Odd for text that runs from right to left. */
  level: number;
  /** Where it leads, if it is a link. */
  link: string | undefined;
  /** A picture that stands on the line, as large as it is drawn. */
  picture?: (OutlinePicture & { width: number; height: number }) | undefined;
}

type FrameArea = Readonly<Frame & { x: number; width: number }>;

/** A line of a paragraph, or the break to a new page or column. */
export interface Line {
  pieces: Piece[];
  /** The space above and below it. */
  before: number;
  after: number;
  height: number;
  /** How much of the height is empty below the text. A page may end there. */
  below: number;
  /** From the top of the line to its baseline. */
  ascent: number;
  /** The area behind the line, from the left edge of the paragraph's column. */
  frame: FrameArea;
  /** The footnotes that it refers to. */
  notes: readonly OutlineNote[];
  /** The paragraph that begins with it. */
  begins?: OutlineParagraph;
  /** The bookmarks whose text begins with it. */
  bookmarks?: readonly string[] | undefined;
  /** What a break ends behind it. */
  ends?: "page" | "column" | undefined;
}

/** Returns the loaded fonts for text. */
export type FontsOf = (look: TextLook) => FontSet;

/** One word or space, or a part of one, in one font. */
interface Unit extends Omit<Piece, "x"> {
  kind: "word" | "space" | "tab";
  tabTo: TabTarget | undefined;
  note: OutlineNote | undefined;
}

const bidi = bidiFactory();
const SCRIPT_SCALE = 0.65;
const SMALLEST_WIDTH = 24;

/** What sums of widths may be wrong by. */
const ROUNDING = 0.01;
const NO_AREA: FrameArea = { ...NO_FRAME, x: 0, width: 0 };
const NO_NOTES: readonly OutlineNote[] = [];

/** What fills the way to a tab stop. */
const LEADERS = new Map<string | undefined, string>([
  ["dot", "."],
  ["middleDot", "."],
  ["hyphen", "-"],
  ["underscore", "_"],
  ["heavy", "_"],
]);

/** Scripts without spaces between words, whose words a dictionary tells apart. */
const UNSPACED = /[\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u;

/** What stays together on a line: a space, tab, break or picture, an ideograph with its punctuation, or a word. */
const TOKENS =
  /[\n\f\v\t\ufffc]| +|[（「『【《〈]{0,9}[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}][、。，．：；？！）」』】》〉ー]*|(?:(?![\n\f\v\t\ufffc （「『【《〈\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}])[^-])+-*|[^\n\f\v\t ]/gu;

/** Hardly any line has room for a longer text, and fonts take very long to lay one out. */
const LONGEST_TEXT = 200;
const LONG_PARTS = new RegExp(`.{1,${LONGEST_TEXT}}`, "gsu");

const words = new Intl.Segmenter("th", { granularity: "word" });
const characters = new Intl.Segmenter(undefined, { granularity: "grapheme" });

/** Breaks a paragraph into lines for a column of this width. */
export function linesOfParagraph(
  paragraph: OutlineParagraph,
  columnWidth: number,
  fontsOf: FontsOf,
): Line[] {
  const look = paragraph.look!;
  const spans = printedSpans(paragraph, fontsOf);
  const text = spans.map((span) => span.text).join("");
  const levels = levelsOf(text, look.isRightToLeft);
  // Indents that would leave no room for text are narrowed.
  const room = Math.max(0, columnWidth - SMALLEST_WIDTH);
  const left = Math.min(look.left, room);
  const right = Math.max(0, Math.min(look.right, room - left));
  const limit = columnWidth - right;
  const fits = (width: number) => x + width <= limit + ROUNDING;
  const lines: Line[] = [];
  let units: Unit[] = [];
  /** How far the line reaches, from the side at which lines begin. */
  let x = Math.min(left + look.firstLine, Math.max(left, limit - SMALLEST_WIDTH));
  let start = x;

  function endLine(isWrapped: boolean, ends?: Line["ends"]): void {
    lines.push({ ...placed(units, look, { start, limit, columnWidth, isWrapped }), ends });
    units = [];
    start = x = left;
  }

  function add(token: Unit[]): void {
    for (const unit of token) x += unit.width;
    units.push(...token);
  }

  /** Adds a word, which goes to the next line if it doesn't fit, and is cut if it fits on none. */
  function addWord(token: Unit[]): void {
    const width = widthOf(token);
    if (!fits(width) && units.some(({ kind }) => kind === "word")) endLine(true);
    if (fits(width)) {
      add(token);
      return;
    }
    for (const unit of token) {
      const parts = unit.text.length > 1 ? characters.segment(unit.text) : [{ segment: unit.text }];
      for (const { segment } of parts) {
        const width = unit.picture?.width ?? unit.font.widthOf(segment) * unit.size;
        const piece = { ...unit, text: segment, width };
        if (!fits(width) && units.length > 0) endLine(true);
        add([piece]);
      }
    }
  }

  const tokens = tokensOf(text);
  const unitsOfTokens = unitsOf(tokens, spans, levels, limit - left);
  for (const [index, token] of tokens.entries()) {
    const own = unitsOfTokens[index]!;
    if (token === "\n") endLine(false);
    else if (token === PAGE_BREAK) endLine(false, "page");
    else if (token === COLUMN_BREAK) endLine(false, "column");
    else if (token === "\t") {
      let following = 0;
      for (let next = index + 1; next < tokens.length && !/^[\t\n\f\v]/.test(tokens[next]!); next++)
        following += widthOf(unitsOfTokens[next]!);
      if (x >= limit) endLine(true);
      add(tabUnit(own[0]!, x, following, look, limit, columnWidth));
    } else if (token.startsWith(" ")) add(own.map((unit) => ({ ...unit, kind: "space" })));
    else addWord(own);
  }
  if (units.length > 0 || !lines.at(-1)?.ends) endLine(false);
  return withEnds(lines, paragraph);
}

/** Adds what stands above and below the lines of a paragraph. Its frame begins behind a break at its start. */
function withEnds(lines: Line[], { look, bookmarks }: OutlineParagraph): Line[] {
  const {
    frame: { top, bottom },
    before,
    after,
  } = look!;
  const isBreak = ({ ends, pieces }: Line) => ends && pieces.length === 0;
  const last = lines.at(-1)!;
  const first = lines.find((line) => !isBreak(line)) ?? last;
  for (const line of lines.slice(0, lines.indexOf(first))) line.frame = NO_AREA;
  first.bookmarks = bookmarks;
  const above = top ? top.width + top.space : 0;
  first.height += above;
  first.ascent += above;
  last.height += bottom ? bottom.width + bottom.space : 0;
  if (top) first.frame = { ...first.frame, top };
  if (bottom) last.frame = { ...last.frame, bottom };
  lines[0]!.before = before;
  last.after = after;
  return lines;
}

function tokensOf(text: string): string[] {
  return (text.match(TOKENS) ?? []).flatMap((token) => {
    if (UNSPACED.test(token)) return [...words.segment(token)].map(({ segment }) => segment);
    return token.length > LONGEST_TEXT ? token.match(LONG_PARTS)! : token;
  });
}

function levelsOf(text: string, isRightToLeft: boolean): Uint8Array | undefined {
  const hasDirections = RIGHT_TO_LEFT.test(text) || text.search(DIRECTION_MARKS) >= 0;
  if (!isRightToLeft && !hasDirections) return undefined;
  // A line break would end the paragraph, whose direction the next line keeps.
  const flat = text.replace(/[\n\f\v]/g, " ");
  return bidi.getEmbeddingLevels(flat, isRightToLeft ? "rtl" : "ltr").levels;
}

/** Each token, cut wherever its look, font or direction changes. */
function unitsOf(
  tokens: readonly string[],
  spans: readonly PrintedSpan[],
  levels: Uint8Array | undefined,
  room: number,
): Unit[][] {
  let span = 0;
  /** Where the current span begins, and where the next unit does. */
  let [begin, at] = [0, 0];
  return tokens.map((token) => {
    const units: Unit[] = [];
    for (const end = at + token.length; at < end; ) {
      while (at >= begin + spans[span]!.text.length) begin += spans[span++]!.text.length;
      const { text, look, font, picture: stored, note, tabTo, link } = spans[span]!;
      const level = levels?.[at] ?? 0;
      let next = at + 1;
      while (next < Math.min(end, begin + text.length) && (levels?.[next] ?? 0) === level) next++;
      const size = look.size * (look.script ? SCRIPT_SCALE : 1);
      const picture = stored && fitting(stored, room);
      const isText = token !== "\t" && !picture;
      const shown = isText ? visualText(text.slice(at - begin, next - begin), level) : "";
      const width = picture?.width ?? font.widthOf(shown) * size;
      const unit = { text: shown, look, font, size, level, width, picture, note, tabTo, link };
      units.push({ ...unit, kind: "word" });
      at = next;
    }
    return units;
  });
}

function fitting(picture: OutlinePicture, room: number) {
  const { width = 0, height = 0 } = picture;
  const scale = Math.min(1, room / width);
  return { ...picture, width: width * scale, height: height * scale };
}

/**
 * The font's layout turns text of right-to-left scripts around, and no other. Signs in such text, and
 * digits that count as part of the script, need the opposite.
 */
function visualText(text: string, level: number): string {
  const isReversed = level % 2 === 1;
  const printed = text.replaceAll("\u00a0", " ").replace(DIRECTION_MARKS, "");
  const mirrored = isReversed
    ? printed.replace(/\p{Bidi_Mirrored}/gu, (sign) => bidi.getMirroredCharacter(sign) ?? sign)
    : printed;
  return isReversed === RIGHT_TO_LEFT.test(text) ? mirrored : [...mirrored].reverse().join("");
}

function widthOf(units: readonly { width: number }[]): number {
  return units.reduce((sum, { width }) => sum + width, 0);
}

/** A tab that reaches the next stop. `following` is the width of the text up to the next tab or line. */
function tabUnit(
  unit: Unit,
  x: number,
  following: number,
  { tabs, defaultTab }: ParagraphLook,
  limit: number,
  columnWidth: number,
): Unit[] {
  const { tabTo } = unit;
  const stop = tabTo
    ? { at: { left: x, center: columnWidth / 2, right: limit }[tabTo], align: tabTo }
    : tabs.find(({ at }) => at > x + 0.5);
  const at = Math.min(stop?.at ?? (Math.floor(x / defaultTab + 0.01) + 1) * defaultTab, limit);
  const share =
    stop?.align === "center" ? 0.5 : /^(right|end|decimal)$/.test(stop?.align ?? "") ? 1 : 0;
  const width = Math.max(share > 0 ? 0 : 1, at - x - share * following);
  const leader = LEADERS.get(stop?.leader) ?? "";
  const count = leader ? Math.floor(width / (unit.font.widthOf(leader) * unit.size)) : 0;
  const filling = { ...unit, text: leader.repeat(count), kind: "tab" as const };
  const filled = count * unit.font.widthOf(leader) * unit.size;
  return [
    { ...filling, text: "", width: width - filled },
    ...(count > 0 ? [{ ...filling, width: filled }] : []),
  ];
}

interface Place {
  start: number;
  limit: number;
  columnWidth: number;
  isWrapped: boolean;
}

/** Gives the pieces of a line their places from left to right. */
function placed(
  units: readonly Unit[],
  look: ParagraphLook,
  { start, limit, columnWidth, isWrapped }: Place,
): Line {
  const { alignment, isRightToLeft, mark, spacing, leastHeight, exactHeight, frame } = look;
  const end = units.findLastIndex(({ kind }) => kind !== "space") + 1;
  const shown = isWrapped ? units.slice(0, end) : [...units];
  const free = Math.max(0, limit - start - widthOf(units.slice(0, end)));
  const afterTab = shown.findLastIndex(({ kind }) => kind === "tab") + 1;
  const gaps = new Set(shown.slice(afterTab).filter(({ kind }) => kind === "space"));
  const isStretched = alignment === "justify" && isWrapped && gaps.size > 0;
  const shift = alignment === "center" ? free / 2 : alignment === "end" ? free : 0;
  const side = isRightToLeft ? columnWidth - start - shift - widthOf(shown) : start + shift;
  const stretch = isStretched ? free / gaps.size : 0;
  const x = isStretched && isRightToLeft ? side - free : side;
  const pieces = joined(inVisualOrder(shown), x, (unit) => (gaps.has(unit) ? stretch : 0));
  const looks = shown.length > 0 ? shown.map(({ look }) => look) : [mark];
  const single = greatest(looks.map(({ size, lineHeight }) => size * lineHeight));
  const height = exactHeight ?? Math.max(leastHeight, single * spacing);
  const size = greatest(looks.map((each) => each.size));
  // What a multiple of single spacing adds is below the text, and all else above.
  const below = exactHeight === undefined ? Math.max(0, single * (spacing - 1)) : 0;
  const ascent = height - below - single + 0.95 * size;
  const above = Math.max(0, greatest(shown.map(({ picture }) => picture?.height ?? 0)) - ascent);
  const notes = shown.flatMap(({ note }) => note ?? NO_NOTES);
  return {
    pieces,
    before: 0,
    after: 0,
    notes: notes.length > 0 ? [...new Set(notes)] : NO_NOTES,
    height: height + above,
    below,
    ascent: ascent + above,
    frame: isFramed(frame) ? frameAround(look, limit, columnWidth) : NO_AREA,
  };
}

/** The area of a line's frame, which reaches beyond the text on both sides. */
function frameAround(look: ParagraphLook, limit: number, columnWidth: number): FrameArea {
  const { left, firstLine, frame, isRightToLeft } = look;
  const edge = Math.min(left, left + firstLine);
  const [leftSpace, rightSpace] = [frame.left?.space ?? 0, frame.right?.space ?? 0];
  return {
    ...frame,
    x: (isRightToLeft ? columnWidth - limit : edge) - leftSpace,
    width: limit - edge + leftSpace + rightSpace,
    top: undefined,
    bottom: undefined,
  };
}

/**
 * The pieces that units make side by side, from `x` on. Neighbours that are drawn alike are joined, so that a
 * reader finds whole phrases.
 */
function joined(units: readonly Unit[], x: number, stretchOf: (unit: Unit) => number): Piece[] {
  const pieces: Piece[] = [];
  /** Where the next unit is, and where the text of the last one ends if it isn't stretched. */
  let [start, end] = [x, x];
  for (const unit of units) {
    const { text, look, font, size, level, picture, link } = unit;
    const last = pieces.at(-1);
    const width = unit.width + stretchOf(unit);
    const isNext =
      last &&
      last.font === font &&
      last.look === look &&
      last.link === link &&
      last.level + level === 0 &&
      !last.picture &&
      !picture &&
      last.text.length + text.length <= LONGEST_TEXT &&
      Math.abs(end - start) < ROUNDING;
    if (isNext) {
      last.text += text;
      last.width += width;
    } else pieces.push({ text, look, font, size, x: start, width, level, picture, link });
    end = start + font.widthOf(text) * size;
    start += width;
  }
  return pieces;
}

/** The greatest of any number of values, of which `Math.max` takes only so many. */
export function greatest(values: readonly number[]): number {
  return values.reduce((most, value) => Math.max(most, value), 0);
}

/** Reverses each stretch of text of a level, from the highest level down, as the Unicode standard says. */
function inVisualOrder(units: readonly Unit[]): Unit[] {
  const ordered = [...units];
  const highest = greatest(units.map(({ level }) => level));
  for (let level = highest; level > 0; level--) {
    for (let begin = 0; begin < ordered.length; begin++) {
      let end = begin;
      while (end < ordered.length && ordered[end]!.level >= level) end++;
      for (const [index, unit] of ordered.slice(begin, end).entries())
        ordered[end - 1 - index] = unit;
      begin = end;
    }
  }
  return ordered;
}
