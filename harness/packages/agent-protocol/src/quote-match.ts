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
 * Lower-cases each character separately, so that the result does not depend on where a passage was
 * cut. A sigma, for example, has a different lower-case form at the end of a word.
 */
function lowerCased(text: string): string {
  return text.replace(/[A-Z]+|[^\0-\x7f]/g, (characters) => characters.toLowerCase());
}
