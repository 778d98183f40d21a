import { valuesOf } from "./prose.ts";

/** What may part the thousands of an amount, beside a plain space. Such a space joins only groups of three digits. */
const SEPARATORS = String.raw`.,'’\u00a0\u2009\u202f`;

/** Matches digits and the separators between them: an amount, but also a date or the number of a clause. */
export const FIGURES = new RegExp(
  String.raw`(?<!\d)\d{1,3}(?:[ \u00a0\u2009\u202f]\d{3}(?!\d))+(?:[.,]\d+)?|\d+(?:[${SEPARATORS}]\d+)*`,
  "g",
);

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
