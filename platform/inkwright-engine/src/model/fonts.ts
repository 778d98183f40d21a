const SERIF =
  /times|cambria|georgia|garamond|book|palatino|century(?! gothic)|constantia|minion|baskerville|(?<!sans.?)serif|mincho|simsun/i;
const MONOSPACE = /courier|consolas|mono|lucida console/i;

/** The height of a single-spaced line in ems, which a word processor takes from the font. */
const LINE_HEIGHTS: [RegExp, number][] = [
  [/calibri|carlito|aptos|tahoma|verdana/i, 1.22],
  [/segoe/i, 1.33],
  [/cambria/i, 1.17],
];

/** The Unicode equivalents of the private-use characters in common symbol fonts. */
const SYMBOLS: Record<string, string> = {
  "\uf0b7": "•",
  "\uf0a7": "▪",
  "\uf0d8": "➢",
  "\uf0fc": "✓",
  "\uf076": "❖",
  "\uf06e": "■",
  "\uf06c": "●",
  "\uf071": "❑",
  "\uf0a8": "☐",
  "\uf06f": "☐",
  "\uf0fe": "☑",
  "\uf0fd": "☒",
  "\uf0e0": "→",
  "\uf02d": "−",
};

/** A font name as a CSS font family, with fallbacks of its kind. */
export function fontFamily(name: string): string {
  const generic = MONOSPACE.test(name)
    ? "monospace"
    : SERIF.test(name)
      ? '"Times New Roman",serif'
      : "Calibri,Carlito,Arial,sans-serif";
  return `"${name.replace(/[^\p{L}\p{N} .+-]/gu, "")}",${generic}`;
}

/** The height of a single-spaced line of a font, in ems. */
export function lineHeightOf(name: string): number {
  return LINE_HEIGHTS.find(([pattern]) => pattern.test(name))?.[1] ?? 1.15;
}

/** Text with symbol-font characters replaced by what they show, one for one. */
export function withSymbols(text: string, unknown?: string): string {
  return text.replace(
    /[\uf020-\uf0ff]/g,
    (character) => SYMBOLS[character] ?? unknown ?? character,
  );
}
