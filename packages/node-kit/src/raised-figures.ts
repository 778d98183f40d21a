/**
 * Figures that stand above or below the line, in the characters that Unicode has for them. Read without,
 * "900" with the number of note 1 is 9001, and ten to the sixth 106.
 */

export type FigureHeight = "superscript" | "subscript";

const ON_THE_LINE = "0123456789+-=()";
const CHARACTERS: Record<FigureHeight, string> = {
  superscript: "⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁼⁽⁾",
  subscript: "₀₁₂₃₄₅₆₇₈₉₊₋₌₍₎",
};

/** Signs are only part of a figure beside its digits. */
const DIGITS_OR_SIGNS = /[\d+\-−–=()]+/g;
const HIGH_OR_LOW = new RegExp(`[${Object.values(CHARACTERS).join("")}]`, "g");

/**
 * Writes the figures of a text that stands at this height: "10" and "6" read "10⁶". Letters stay, and so
 * does the place of every character.
 */
export function figuresAt(height: FigureHeight, text: string): string {
  const written = (character: string) =>
    CHARACTERS[height][ON_THE_LINE.indexOf(character.replace(/[−–]/, "-"))]!;
  return text.replace(DIGITS_OR_SIGNS, (figure) =>
    /\d/.test(figure) ? figure.replace(/./g, written) : figure,
  );
}

/** The text with all its figures on the line: "10⁶" reads "106". Every character keeps its place. */
export function figuresOnTheLine(text: string): string {
  return text.replace(HIGH_OR_LOW, (character) => {
    const height = CHARACTERS.superscript.includes(character) ? "superscript" : "subscript";
    return ON_THE_LINE[CHARACTERS[height].indexOf(character)]!;
  });
}

/** Whatever stands at its end is raised or lowered: a note's number, or a power. */
const BEHIND_FIGURE = new RegExp(
  `(?<=\\d)[${CHARACTERS.superscript}${CHARACTERS.subscript}]+`,
  "g",
);
const BEHIND_WORD = new RegExp(
  `(?<![\\p{L}\\p{M}])([\\p{L}\\p{M}]+)(?=[${CHARACTERS.superscript}])`,
  "gu",
);

/**
 * Sets raised and lowered figures apart from the word before them, so that "900¹" holds the word 900. A
 * word such as "m²" stands there with and without its figure.
 */
export function withRaisedFiguresApart(text: string): string {
  if (text.search(HIGH_OR_LOW) < 0) return text;
  return text.replace(BEHIND_FIGURE, " $&").replace(BEHIND_WORD, "$1 $1");
}
