import { datesIn, withDates } from "@kyr/node-kit/dates.ts";
import { type Language, REFERENCES } from "@kyr/node-kit/prose.ts";
import { wordsOf } from "../text/words.ts";

/**
 * The figures of a text, without the zeros that don't count. References such as "Section 4" give a
 * location, which another text need not repeat.
 */
export function figuresIn(text: string, language: Language): string[] {
  // "31.12." is no amount.
  const plain = withDates(text.replace(REFERENCES, ""), (date) => date.replace(/[./-]/g, " / "));
  return wordsOf(plain, language)
    .filter((word) => /^\d/.test(word))
    .map(withoutIdleZeros);
}

function withoutIdleZeros(figure: string): string {
  const short = figure.replace(/^0+(?=\d)/, "");
  return short.includes(".") ? short.replace(/(?<!0)0+$/, "").replace(/\.$/, "") : short;
}

/** The figures by which the dates of a text may be written elsewhere: "4 January 2026" as "04/01/26". */
export function datesInFigures(text: string): string[] {
  return datesIn(text).flatMap(({ readings }) =>
    readings
      .flatMap(({ day, month, year }) => [day, month, year, year && year % 100])
      .flatMap((figure) => (figure === undefined ? [] : String(figure))),
  );
}
