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

/** "17:30", "8h30", "5 pm", and both of "8.30 bis 17.00 Uhr". */
const TIME =
  /(?<![\d.,:])([01]?\d|2[0-3])(?:[:h]([0-5]\d)(?![\d:])|(?:\.([0-5]\d))?(?=(?:\s?(?:to|bis|[-–])\s?\d[\d.:]{0,4})?\s?(?:[ap]\.?m|Uhr)(?!\p{L})))/giu;

/**
 * The figures by which the dates and times of a text may be written elsewhere: "4 January 2026" as "04/01/26",
 * and "17:30" as "5.30 pm".
 */
export function datesInFigures(text: string): string[] {
  const times = [...text.matchAll(TIME)].flatMap(([, hour, whole, short]) => {
    const minutes = whole ?? short ?? "00";
    const hours = [Number(hour), (Number(hour) + 12) % 24];
    return [minutes, ...hours, ...hours.map((one) => `${one}.${minutes}`)];
  });
  const dates = datesIn(text).flatMap(({ readings }) =>
    readings
      .flatMap(({ day, month, year }) => [day, month, year, year && year % 100])
      .flatMap((figure) => (figure === undefined ? [] : String(figure))),
  );
  return [...dates, ...times.map((figure) => withoutIdleZeros(String(figure)))];
}
