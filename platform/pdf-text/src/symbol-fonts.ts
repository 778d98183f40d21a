import type { TextItem } from "pdfjs-dist/types/src/display/api.js";

/** What `patches/pdfjs-dist.patch` adds to texts in fonts whose letters are pictures. */
interface SymbolItem {
  symbolFont?: string;
  letterCodes?: readonly number[];
}

/** The boxes and ticks among the pictures of a font, by their letters. */
const SYMBOLS: readonly [font: RegExp, symbols: Readonly<Record<string, string>>][] = [
  [/wingdings ?-?2/i, { "£": "☐", O: "✗", P: "✓", Q: "☒", R: "☑", S: "☒", T: "☒" }],
  [
    /wingdings(?! ?-?3)/i,
    { o: "☐", "¨": "☐", q: "❑", r: "❒", n: "■", x: "☒", ý: "☒", þ: "☑", û: "✗", ü: "✓" },
  ],
  // LibreOffice draws the letters of Wingdings so.
  [/opensymbol/i, { "¨": "☐", o: "☐", ý: "☒", þ: "☑" }],
  [/webdings/i, { c: "☐", g: "■", a: "✔", r: "✗" }],
  [
    /dingbats/i,
    {
      "3": "✓",
      "4": "✔",
      "5": "✕",
      "6": "✖",
      "7": "✗",
      "8": "✘",
      n: "■",
      o: "❏",
      p: "❐",
      q: "❑",
      r: "❒",
    },
  ],
];

/** What a person sees where a text uses a symbol font for boxes and ticks; undefined for other texts. */
export function seenSymbols(item: TextItem): string | undefined {
  const { symbolFont, letterCodes } = item as TextItem & SymbolItem;
  if (!symbolFont || letterCodes?.length !== item.str.length) return undefined;
  const symbols = SYMBOLS.find(([font]) => font.test(symbolFont))?.[1] ?? {};
  const letters = Array.from(item.str.split(""), (letter, index) => {
    // Some files name the letters by codes that are set aside for symbols.
    const isSetAside = letter >= "\uf000" && letter <= "\uf0ff";
    const code = isSetAside ? letter.charCodeAt(0) - 0xf000 : letterCodes[index]!;
    return symbols[String.fromCharCode(code)] ?? letter;
  });
  const seen = letters.join("").trim();
  return seen === item.str.trim() ? undefined : seen;
}
