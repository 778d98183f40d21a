const SERIF =
  /times|cambria|georgia|garamond|book|palatino|century(?! gothic)|constantia|minion|baskerville|(?<!sans.?)serif|mincho|simsun/i;
const MONOSPACE = /courier|consolas|mono|lucida console/i;

/** What a font looks like when it must be replaced by another. */
export type FontKind = "sans" | "serif" | "monospace";

/** The height of a single-spaced line in ems, which a word processor takes from the font. */
const LINE_HEIGHTS: [RegExp, number][] = [
  [/calibri|carlito|aptos|tahoma|verdana/i, 1.22],
  [/segoe/i, 1.33],
  [/cambria/i, 1.17],
];

/** What the font "Symbol" shows for the codes from 0x20, and for those from 0xa0. */
const SYMBOL_FONT = [
  " !∀#∃%&∋()∗+,−./0123456789:;<=>?≅ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ[∴]⊥_‾αβχδεφγηιϕκλµνοπθρστυϖωξψζ{|}∼",
  "€ϒ′≤⁄∞ƒ♣♦♥♠↔←↑→↓°±″≥×∝∂•÷≠≡≈…│─↵ℵℑℜ℘⊗⊕∅∩∪⊃⊇⊄⊂⊆∈∉∠∇®©™∏√⋅¬∧∨⇔⇐⇑⇒⇓◊⟨®©™∑",
] as const;

/** What people tick with in the font "Wingdings 2", which has other characters there than "Wingdings". */
const TICKS: Record<number, string> = {
  79: "✗",
  80: "✓",
  81: "☒",
  82: "☑",
  83: "☒",
  84: "☒",
  163: "☐",
};

const FALLBACKS: Record<FontKind, string> = {
  sans: "Calibri,Carlito,Arial,sans-serif",
  serif: '"Times New Roman",serif',
  monospace: "monospace",
};

/** The kind of the font with this name. */
export function fontKindOf(name: string): FontKind {
  if (MONOSPACE.test(name)) return "monospace";
  return SERIF.test(name) ? "serif" : "sans";
}

/** A font name as a CSS font family, with fallbacks of its kind. */
export function fontFamily(name: string): string {
  return `"${name.replace(/[^\p{L}\p{N} .+-]/gu, "")}",${FALLBACKS[fontKindOf(name)]}`;
}

/** The height of a single-spaced line of a font, in ems. */
export function lineHeightOf(name: string): number {
  return LINE_HEIGHTS.find(([pattern]) => pattern.test(name))?.[1] ?? 1.15;
}

/** The character that stands for a symbol of a font, which numbers them as it likes, also from 0xf000. */
export function symbolOf(font: string | undefined, code: number): string {
  const [first, second] = SYMBOL_FONT;
  const own = code < 0xf000 ? code : code - 0xf000;
  const known = font === "Symbol" ? (first[own - 0x20] ?? second[own - 0xa0]) : undefined;
  const tick = font === "Wingdings 2" ? TICKS[own] : undefined;
  return known || tick || String.fromCharCode(code >= 0x20 ? code : 0xfffd);
}
