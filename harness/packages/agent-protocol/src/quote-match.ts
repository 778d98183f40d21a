import { CHANGE_MARKERS } from "./change-markers.ts";

const MARKERS = new RegExp(CHANGE_MARKERS.map(RegExp.escape).join("|"), "g");

/**
 * The form in which a quoted passage is looked for: lower case, without change markers, and with
 * single spaces for all white space.
 */
export function normaliseForQuote(value: string): string {
  return lowerCased(value.replace(MARKERS, "")).replace(/\s+/g, " ").trim();
}

/**
 * Lower-cases each character by itself, so that a passage looks the same wherever it was cut out;
 * a sigma, for one, has another small form at the end of a word.
 */
function lowerCased(text: string): string {
  return text.replace(/[A-Z]+|[^\0-\x7f]/g, (characters) => characters.toLowerCase());
}
