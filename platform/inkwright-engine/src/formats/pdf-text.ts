import { normalized } from "@kyr/node-kit/normalized.ts";
import type { TextLook } from "./looks.ts";
import type { OutlineNote, OutlineParagraph, OutlinePicture, TabTarget } from "./outline.ts";
import type { FontSet, PageFont } from "./pdf-fonts.ts";

/** Returns the loaded fonts for text. */
export type FontsOf = (look: TextLook) => FontSet;

/** Text as it is drawn, in one look and font. */
export interface PrintedSpan {
  text: string;
  look: TextLook;
  font: PageFont;
  /** What is drawn instead of the text, which is one character then. */
  picture?: OutlinePicture | undefined;
  note?: OutlineNote | undefined;
  tabTo?: TabTarget | undefined;
  link?: string | undefined;
}

/** Small capitals are this much smaller than capitals. */
const SMALL_CAPITALS = 0.8;

/** Characters that only say in which direction the text around them runs. */
export const DIRECTION_MARKS = /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;

/** Other characters that nobody sees, but for one that keeps letters apart. */
const INVISIBLE =
  /[[\p{Default_Ignorable_Code_Point}\p{Cc}\ufff9-\ufffc]--[\u061c\u200c\u200e\u200f\u202a-\u202e\u2066-\u2069\t\n\f\v]]/gv;
const LIGATURES = /[\ufb00-\ufb06]/g;
const FIXED_SPACES = /[\u2007\u202f]/g;
const SPACES = /[\u1680\u2000-\u200a\u205f\u3000\u2028\u2029]/g;

/** What stands for characters that no font has. */
const SUBSTITUTES: Record<string, string> = {
  "☐": "[ ]",
  "☑": "[x]",
  "☒": "[x]",
  "✓": "[x]",
  "✔": "[x]",
  "‑": "-",
  "−": "-",
  "→": "->",
  "←": "<-",
  "≤": "<=",
  "≥": ">=",
  "☺": ":)",
  "☹": ":(",
  // The face between them.
  "\uf04b": ":|",
};
const UNKNOWN = "[?]";

/** What needs no glyph of its own: white space, marks and pictures. */
const BLANK = /[\s\u061c\u200c\u200e\u200f\u202a-\u202e\u2066-\u2069\ufffc]/;
const BLANKS = new RegExp(`(${BLANK.source}+)`);

/** The text of a paragraph and its list label, without characters that nobody sees. */
export function printableSpans({
  spans,
  item,
  look,
}: OutlineParagraph): Omit<PrintedSpan, "font">[] {
  const { mark, labelGap } = look!;
  const label = item?.label
    ? [{ text: item.label + labelGap, look: { ...mark, underline: false } }]
    : [];
  return [
    ...label.flatMap(({ text, look }) => withCapitals(printable(text), look)),
    ...spans.flatMap(({ text, look, picture, note, tabTo, link }) => {
      if (picture) return { text, look: look!, picture, link };
      const parts = withCapitals(printable(text), look!);
      return note || tabTo || link ? parts.map((part) => ({ ...part, note, tabTo, link })) : parts;
    }),
  ];
}

/** The same, cut wherever the font changes. */
export function printedSpans(paragraph: OutlineParagraph, fontsOf: FontsOf): PrintedSpan[] {
  return printableSpans(paragraph).flatMap(({ text, look, ...role }) => {
    const fonts = fontsOf(look);
    const parts: PrintedSpan[] = [];
    // The letters on both sides of this character aren't joined, so they are drawn apart.
    for (const part of text.split("\u200c")) {
      let isNew = true;
      for (const word of part.split(BLANKS)) {
        for (const each of inFonts(word, fonts)) {
          const last = parts.at(-1);
          if (last && !isNew && last.font === each.font) last.text += each.text;
          else parts.push({ ...each, look, ...role });
          isNew = false;
        }
      }
    }
    return parts;
  });
}

/** The characters of a text that need glyphs. */
export function glyphCharacters(text: string): string[] {
  return [...text].filter((character) => !BLANK.test(character));
}

function printable(text: string): string {
  return normalized(text, "NFC")
    .replace(INVISIBLE, "")
    .replace(LIGATURES, (ligature) => ligature.normalize("NFKC"))
    .replace(FIXED_SPACES, "\u00a0")
    .replace(SPACES, " ");
}

function withCapitals(text: string, look: TextLook): { text: string; look: TextLook }[] {
  if (!look.capitals) return [{ text, look }];
  if (look.capitals === "all") return [{ text: text.toUpperCase(), look }];
  const small = { ...look, size: look.size * SMALL_CAPITALS };
  return text
    .split(/(\p{Ll}+)/u)
    .map((part, index) => ({ text: part.toUpperCase(), look: index % 2 === 1 ? small : look }))
    .filter((part) => part.text !== "");
}

/** A word in the first font that has all of it, or else each character in the first font that has it. */
function inFonts(word: string, fonts: FontSet): { text: string; font: PageFont }[] {
  if (word === "") return [];
  if (BLANK.test(word)) return [{ text: word, font: fonts[0]! }];
  const symbols = [...word];
  const whole = fonts.find((font) => symbols.every((symbol) => font.has(symbol)));
  if (whole) return [{ text: word, font: whole }];
  const parts: { text: string; font: PageFont }[] = [];
  let isUnknown = false;
  for (const symbol of symbols) {
    const last = parts.at(-1);
    const own = last?.font.has(symbol) ? last.font : fonts.find((font) => font.has(symbol));
    const substitute = SUBSTITUTES[symbol] ?? (isUnknown ? "" : UNKNOWN);
    isUnknown = !own && !SUBSTITUTES[symbol];
    const [text, font] = own ? [symbol, own] : [substitute, fonts[0]!];
    if (last?.font === font) last.text += text;
    else parts.push({ text, font });
  }
  return parts;
}
