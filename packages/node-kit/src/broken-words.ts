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

/** Tried only at the start of a word, because a document may hold one of a million letters. */
const BROKEN_WORD = /(?<!\p{L})(\p{L}+)[-\u2010]\s+(\p{Ll}+)/gu;
/** Words after a hyphen that stands for a shared end, as in "short- and long-term" and "7 Ja- gegen 2 Nein-Stimmen". */
const JOINS_COMPOUNDS = /^(?:and|or|to|und|oder|bis|bzw|sowie|gegen|en|of|tot|og|eller|til|samt)$/;

/**
 * Returns a function that writes broken words whole. A hyphen of the word itself stays: the text that
 * is given here tells by its other words which ones have one.
 */
export function brokenWordJoiner(context: string): (text: string) => string {
  if (context.search(BROKEN_WORD) < 0) return (text) => text;
  const whole = context.replace(BROKEN_WORD, " ").toLowerCase();
  const known = new Set(whole.match(/\p{L}+(?:-\p{L}+)*/gu));
  return (text) =>
    text.replace(BROKEN_WORD, (broken, start: string, end: string) => {
      if (JOINS_COMPOUNDS.test(end)) return broken;
      const [first, joined] = [start.toLowerCase(), (start + end).toLowerCase()];
      const hasHyphen =
        known.has(`${first}-${end}`) || (!known.has(joined) && known.has(first) && known.has(end));
      return hasHyphen ? `${start}-${end}` : start + end;
    });
}
