/**
 * Figures that stand above or below the line, in the characters that Unicode has for them. Read without,
 * "900" with the number of note 1 is 9001, and ten to the sixth 106.
 */

export type FigureHeight = "superscript" | "subscript";

const ON_THE_LINE = "0123456789+-−";
const CHARACTERS: Record<FigureHeight, string> = {
  superscript: "⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻",
  subscript: "₀₁₂₃₄₅₆₇₈₉₊₋₋",
};
const HIGH_OR_LOW = new RegExp(`[${Object.values(CHARACTERS).join("")}]`, "g");

/**
 * Writes the figures of a text that stands at this height: "10" and "6" read "10⁶". All else stays, and
 * so does the place of every character.
 */
export function figuresAt(height: FigureHeight, text: string): string {
  return text.replace(/[\d+−-]/g, (sign) => CHARACTERS[height][ON_THE_LINE.indexOf(sign)]!);
}

/** The text with all figures on the line: "10⁶" is "106". Every character keeps its place. */
export function figuresOnTheLine(text: string): string {
  return text.replace(HIGH_OR_LOW, (character) => {
    const height = CHARACTERS.superscript.includes(character) ? "superscript" : "subscript";
    return ON_THE_LINE[CHARACTERS[height].indexOf(character)]!;
  });
}

const { superscript: RAISED, subscript: LOWERED } = CHARACTERS;
const PIECES = new RegExp(`[${RAISED}]+|[${LOWERED}]+|[^${RAISED}${LOWERED}]+`, "g");

const BEHIND_LETTER = new RegExp(`(?<=\\p{L})[${RAISED}${LOWERED}]+`, "gu");

/** The text as one types it: "m²" is "m2". Behind a digit, a raised figure on the line would make another number. */
export function asTypedFigures(text: string): string {
  return text.replace(BEHIND_LETTER, figuresOnTheLine);
}

/** Cuts a text into figures that stand above or below the line, as plain ones, and what stands on it. */
export function piecesByHeight(text: string): { text: string; height: FigureHeight | null }[] {
  return (text.match(PIECES) ?? []).map((piece) => {
    if (RAISED.includes(piece[0]!)) return { text: figuresOnTheLine(piece), height: "superscript" };
    if (LOWERED.includes(piece[0]!)) return { text: figuresOnTheLine(piece), height: "subscript" };
    return { text: piece, height: null };
  });
}

/** A power of two or ten. Behind other numbers, a raised figure is mostly that of a note. */
const POWER = new RegExp(`(?<![\\d.,])(10|2)([${RAISED}]+)`, "g");
const LOW = new RegExp(`[${LOWERED}]`, "g");
const BEHIND_FIGURE = new RegExp(`(?<=\\d)[${RAISED}${LOWERED}]+`, "g");
const BEHIND_WORD = new RegExp(`(?<![\\p{L}\\p{M}])([\\p{L}\\p{M}]+)(?=[${RAISED}])`, "gu");
/** Behind a word of more than two letters, or a figure, but not in "m²" and "¹/₂". */
const NOTE_NUMBER = new RegExp(
  `(?<=[\\p{L}\\p{M}]{3}|[^\\p{L}\\p{M}]|^)[${RAISED}]+(?![/⁄${RAISED}])`,
  "gu",
);

/** The number that a power such as "10⁶" is; nothing for one that can only be a number with a note. */
function valueOfPower(base: string, exponent: string): string | undefined {
  const power = Number(figuresOnTheLine(exponent));
  if (!(power > 1 || power < 0) || Math.abs(power) > 15) return undefined;
  return (Number(base) ** power).toFixed(Math.max(0, -power));
}

/**
 * Sets raised and lowered figures apart from the word before them, so that "900¹" holds the word 900.
 * "10⁶" and "m²" stand there in both ways.
 */
export function withRaisedFiguresApart(text: string): string {
  if (text.search(HIGH_OR_LOW) < 0) return text;
  return text
    .replace(POWER, (power, base, exponent) => `${valueOfPower(base, exponent) ?? ""} ${power}`)
    .replace(BEHIND_FIGURE, " $&")
    .replace(BEHIND_WORD, "$1 $1");
}

/** From this exponent on, a figure behind a 2 or 10 is hardly that of a note. */
const SURE_EXPONENT = 6;

/**
 * The text without the numbers of its notes, and with its powers and fractions on the line. What may be a
 * power or have a note keeps both numbers, and a unit such as "m²" stays.
 */
export function withoutNoteNumbers(text: string): string {
  if (text.search(HIGH_OR_LOW) < 0) return text;
  return text
    .replace(POWER, (power, base: string, exponent: string) => {
      const value = valueOfPower(base, exponent);
      const figure = figuresOnTheLine(exponent);
      const isSure = Number(figure) < 0 || Number(figure) >= SURE_EXPONENT;
      return value && !isSure ? `${base} ${figure}` : (value ?? power);
    })
    .replace(NOTE_NUMBER, "")
    .replace(BEHIND_FIGURE, (figure) => ` ${figuresOnTheLine(figure)}`)
    .replace(LOW, figuresOnTheLine);
}
