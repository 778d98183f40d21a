/** Match a quotation mark at the start of a word, and one behind a word. */
const OPENING = /(?<![^\s([–—])[“„]/g;
const CLOSING = /(?<=[^\s([–—])[“”]/g;

/**
 * A text between curly double quotes. One that is a single quotation already gets no second pair, and one that begins or
 * ends in the middle of a quotation only gets the mark that is missing.
 */
export function inQuotes(text: string): string {
  if (/^“[^“”]*”$/.test(text)) return text;
  const [opened, closed] = [OPENING, CLOSING].map((mark) => text.match(mark)?.length ?? 0);
  return `${opened! > closed! ? "" : "“"}${text}${closed! > opened! ? "" : "”"}`;
}
