import bidiFactory from "bidi-js";
import { type Extent, turnedSize } from "../model/drawings.ts";
import type { TextLook } from "./looks.ts";
import {
  type OutlineNote,
  type OutlineParagraph,
  type OutlinePicture,
  RIGHT_TO_LEFT,
  type TabTarget,
} from "./outline.ts";
import type { PageFont } from "./pdf-fonts.ts";
import { DIRECTION_MARKS, type FontsOf, type PrintedSpan, printedSpans } from "./pdf-text.ts";

// All lengths are in points.

/** One word or space, or a part of one, in one font; or a picture. */
export interface Unit {
  kind: "word" | "space" | "tab";
  text: string;
  look: TextLook;
  font: PageFont;
  size: number;
  width: number;
  /** Odd for text that runs from right to left. */
  level: number;
  /** Where it leads, if it is a link. */
  link: string | undefined;
  /** A picture that stands on the line, as large as it is drawn, and the room that it takes there. */
  picture: (OutlinePicture & Extent & { room: Extent }) | undefined;
  tabTo: TabTarget | undefined;
  note: OutlineNote | undefined;
}

const bidi = bidiFactory();
const SCRIPT_SCALE = 0.65;

/** Scripts without spaces between words, whose words a dictionary tells apart. */
const UNSPACED = /[\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u;

/** What stays together on a line: a space, tab, break or picture, an ideograph with its punctuation, or a word. */
const TOKENS =
  /[\n\f\v\t\ufffc]| +|[（「『【《〈]{0,9}[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}][、。，．：；？！）」』】》〉ー]*|(?:(?![\n\f\v\t\ufffc （「『【《〈\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}])[^-])+-*|[^\n\f\v\t ]/gu;

/** Hardly any line has room for a longer text, and fonts take very long to lay one out. */
export const LONGEST_TEXT = 200;
const LONG_PARTS = new RegExp(`.{1,${LONGEST_TEXT}}`, "gsu");

const words = new Intl.Segmenter("th", { granularity: "word" });
const characters = new Intl.Segmenter(undefined, { granularity: "grapheme" });

/** What stays together on a line, cut wherever its look, font or direction changes. */
export interface Token {
  text: string;
  units: Unit[];
}

/** The text of a paragraph for lines with this much room. */
export function tokensOfParagraph(
  paragraph: OutlineParagraph,
  room: number,
  fontsOf: FontsOf,
): Token[] {
  const spans = printedSpans(paragraph, fontsOf);
  const text = spans.map((span) => span.text).join("");
  const levels = levelsOf(text, paragraph.look!.isRightToLeft);
  const tokens = tokensOf(text);
  const units = unitsOf(tokens, spans, levels, room);
  return tokens.map((token, index) => ({ text: token, units: units[index]! }));
}

/** The characters of a unit, each as one of its own. */
export function charactersOf(unit: Unit): Unit[] {
  if (unit.text.length <= 1) return [unit];
  return Array.from(characters.segment(unit.text), ({ segment }) => ({
    ...unit,
    text: segment,
    width: unit.font.widthOf(segment) * unit.size,
  }));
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
      const width = picture?.room.width ?? font.widthOf(shown) * size;
      const unit = { text: shown, look, font, size, level, width, picture, note, tabTo, link };
      units.push({ ...unit, kind: "word" });
      at = next;
    }
    return units;
  });
}

function fitting(picture: OutlinePicture, lineWidth: number) {
  const { width = 0, height = 0, turn = 0 } = picture;
  const room = turnedSize({ width, height }, turn);
  const scale = Math.min(1, lineWidth / room.width);
  const scaled = (size: Extent) => ({ width: size.width * scale, height: size.height * scale });
  return { ...picture, ...scaled({ width, height }), room: scaled(room) };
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

/** How wide units are side by side. */
export function widthOf(units: readonly { width: number }[]): number {
  return units.reduce((sum, { width }) => sum + width, 0);
}
