/** What the private-use characters of common symbol fonts show. */
const SYMBOLS: Record<string, string> = {
  "\uf022": "✂",
  "\uf028": "☎",
  "\uf029": "✆",
  "\uf02a": "✉",
  "\uf04a": "☺",
  "\uf04c": "☹",
  "\uf0b7": "•",
  "\uf0a7": "▪",
  "\uf0d8": "➢",
  "\uf0fb": "✗",
  "\uf0fc": "✓",
  "\uf076": "❖",
  "\uf06e": "■",
  "\uf06c": "●",
  "\uf097": "●",
  "\uf071": "❑",
  "\uf0a8": "☐",
  "\uf06f": "☐",
  "\uf0fe": "☑",
  "\uf0fd": "☒",
  "\uf0e0": "→",
  "\uf0e8": "➔",
  "\uf02d": "−",
  "\uf0a3": "≤",
  "\uf0b3": "≥",
  "\uf0b1": "±",
  "\uf0b4": "×",
  "\uf0b0": "°",
};

const SYMBOL = /[\uf020-\uf0ff]/g;

/** Text with symbol-font characters replaced by what they show, one for one. */
export function withSymbols(text: string, unknown?: string): string {
  return text.replace(SYMBOL, (character) => SYMBOLS[character] ?? unknown ?? character);
}

/** A text that was read so, with the symbol-font characters by which it stands in a document, if it does. */
export function withSymbolsOf(document: string, text: string): string {
  if (document.includes(text)) return text;
  const at = withSymbols(document).indexOf(withSymbols(text));
  return at < 0 ? text : document.slice(at, at + text.length);
}
