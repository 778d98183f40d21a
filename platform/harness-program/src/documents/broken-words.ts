/** Matches a hyphen and a space between letters, left by a line break inside a word. */
const BREAK = /(?<=\p{L})[-\u2010]\s+(?=\p{L})/gu;

/**
 * The ways to read a text whose words may be broken at the ends of lines: as it stands, then with
 * the hyphens dropped ("inter- national") and kept ("well- known"). Only the text when it has none.
 */
export function readingsOf(text: string): string[] {
  const joined = text.replace(BREAK, "");
  return joined === text ? [text] : [text, joined, text.replace(BREAK, "-")];
}
