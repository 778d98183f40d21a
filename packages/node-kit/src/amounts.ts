import type { Language } from "./prose.ts";

/** What may part the thousands of an amount, beside a plain space. Such a space joins only groups of three digits. */
const SEPARATORS = String.raw`.,'’\u00a0\u2009\u202f`;

/** Matches digits and the separators between them: an amount, but also a date or the number of a clause. */
export const FIGURES = new RegExp(
  String.raw`(?<!\d)\d{1,3}(?:[ \u00a0\u2009\u202f]\d{3}(?!\d))+(?:[.,]\d+)?|\d+(?:[${SEPARATORS}]\d+)*`,
  "g",
);

/** "CHF 1,000" above the labels of a table says what its amounts are counted in. */
export const COUNTED_IN = /^\D+1[.,'’\s]?000$/;

/**
 * An amount as a plain number, so that it is found in every spelling: "1,663.40", "1.663,40" and "1 663,40"
 * are "1663.4". Three digits after a single separator are thousands. Nothing for a date or the like.
 */
export function amountOf(figure: string): string | undefined {
  const [value, thousands] = valuesOf(figure.replace(/[^\d.,]/g, "'"));
  const amount = thousands ?? value!;
  if (!/^\d+(?:\.\d{1,3})?$/.test(amount)) return undefined;
  // Spreadsheets print 1,663.40 as "1663.4". A clause 4.10 is not 4.1.
  return amount.replace(/\.00$/, "").replace(/(?<=\d{3}\.\d)0$/, "");
}

/**
 * The decimal numbers that a figure can stand for, the likeliest first: "1.125" is 1125 in German and
 * 1.125 in English, and without a language it first stands for itself. So does a clause's number, such
 * as "4.2.1".
 */
export function valuesOf(figure: string, language?: Language): string[] {
  const separators = figure.match(/\D/g) ?? [];
  const groups = figure.split(/\D/);
  const last = groups.at(-1) ?? "";
  const whole = groups.join("");
  const decimal = `${groups.slice(0, -1).join("")}.${last}`;
  const kinds = new Set(separators).size;
  const areThousands = (some: readonly string[]) => some.every(({ length }) => length === 3);
  if (separators.length === 0) return [figure];
  if (kinds === 2 && areThousands(groups.slice(1, -1)) && /[.,]/.test(separators.at(-1)!)) {
    return [separators.at(-1) === separators[0] ? figure : decimal];
  }
  if (kinds > 1) return [figure];
  if (!areThousands(groups.slice(1)) || /^0|^\d{4}/.test(figure)) {
    return [separators.length === 1 ? decimal : figure];
  }
  if (separators.length > 1 || !/[.,]/.test(separators[0]!)) return [whole];
  if (!language) return [figure, whole, decimal];
  return (separators[0] === ".") === (language === "en") ? [decimal, whole] : [whole, decimal];
}
