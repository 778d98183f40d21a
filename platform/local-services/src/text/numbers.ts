import { FIGURES, valuesOf } from "@kyr/node-kit/amounts.ts";
import type { NamedDate } from "@kyr/node-kit/dates.ts";
import { LANGUAGES, type Language } from "@kyr/node-kit/prose.ts";
import { withoutNoteNumbers } from "@kyr/node-kit/raised-figures.ts";

const MONTHS =
  "january february march april may june july august september october november december".split(
    " ",
  );

const ISO_DATE = /(?<!\d)(\d{4})-(\d\d)-(\d\d)(?!\d)/g;
/** A date such as "31.12.26" or "12/31/26". */
const SHORT_YEAR = /(?<![\d./])(\d\d?([./])\d\d?\2)(\d\d)(?![\d/]|\.\d)/g;
const DOTTED_DATE = /(?<![\d.])(\d\d?)\.(\d\d?)\.(\d{4})(?!\d)/g;
/** The languages that mostly write thousands with a space. */
const SPACED = new Set<Language>(["fr", "es", "pl", "cs"]);
/** The point of ".5", which is half. */
const LEADING_POINT = /(?<![\p{L}\d.])\.(?=\d)/gu;
/** The figure of "m2" and "km3", as it is mostly typed. */
const UNIT_FIGURE = /(?<=\d\s?[cdkm]?m)[23](?![\p{L}\d])/gu;
const ORDINAL_ENDING = /(?<!\d)(\d+)(?:st|nd|rd|th)(?!\p{L})/giu;

/**
 * Writes a text's dates and digits in one way: "2027-03-01" as "1 march 2027", "1,000.50" as
 * "1000.50", "1st" as "1", and "900" with the number of a note as "900". A number that may mean two things
 * is read as in the given language.
 */
export function plainNumbers(text: string, language?: Language): string {
  return withoutNoteNumbers(text)
    .replace(ISO_DATE, (_, year, month, day) => writeDate(day, month, year))
    .replace(SHORT_YEAR, (_, day, __, year) => `${day}${year < "50" ? 20 : 19}${year}`)
    .replace(DOTTED_DATE, (_, day, month, year) => writeDate(day, month, year))
    .replace(UNIT_FIGURE, (figure) => (figure === "2" ? "²" : "³"))
    .replace(LEADING_POINT, "0.")
    .replace(FIGURES, (figure) =>
      figuresOf(figure, language)
        .map((one) => valuesOf(one, language)[0]!.replace(/\.00$/, ""))
        .join(" "),
    )
    .replace(ORDINAL_ENDING, "$1");
}

/** "3 500" may be one number, or three of a thing for 500. */
function figuresOf(digits: string, language: Language | undefined): string[] {
  const isOne = !/^\d+ \d+(?:[.,]\d+)?$/.test(digits) || (language && SPACED.has(language));
  return isOne ? [digits] : digits.split(" ");
}

function writeDate(day: string, month: string, year: string): string {
  return `${Number(day)} ${MONTHS[Number(month) - 1] ?? month} ${year}`;
}

/** A date in words: "4 january" and its year, or "january 2026". */
export function plainDate({ day, month, year }: NamedDate): string[] {
  const name = MONTHS[month - 1]!;
  if (!day) return [[name, year].join(" ")];
  return [`${day} ${name}`, ...(year ? [String(year)] : [])];
}

const VALUES = new Map(
  [
    "zero one two three four five six seven eight nine ten eleven twelve thirteen fourteen fifteen sixteen seventeen eighteen nineteen",
    "- - zwei drei vier fünf sechs sieben acht neun zehn elf zwölf dreizehn vierzehn fünfzehn",
    "- first second third fourth fifth sixth seventh eighth ninth tenth eleventh twelfth",
  ].flatMap((words) => words.split(" ").map((word, value) => [word, value] as const)),
);
for (const tens of [
  "twenty thirty forty fifty sixty seventy eighty ninety",
  "zwanzig dreißig vierzig fünfzig sechzig siebzig achtzig neunzig",
]) {
  for (const [index, word] of tens.split(" ").entries()) VALUES.set(word, 20 + 10 * index);
}
const MULTIPLES = new Map([
  ["hundred", 100],
  ["tsd", 1000],
  ["milliers", 1000],
]);
for (const length of ["short", "long"] as const) {
  for (const language of LANGUAGES) {
    const format = new Intl.NumberFormat(language, {
      notation: "compact",
      compactDisplay: length,
    });
    for (const multiple of [1000, 1_000_000, 1_000_000_000]) {
      // Such as "milion", "miliony", "milionów" and "miliona".
      for (const count of [1, 2, 5, 1.5]) {
        const parts = format.formatToParts(count * multiple);
        const word = parts.find(({ type }) => type === "compact")?.value.toLowerCase() ?? "";
        if (/^\p{L}{3,}\.?$/u.test(word)) MULTIPLES.set(word.replace(".", ""), multiple);
      }
    }
  }
}

/** "One" is a number in front of these, and mostly a pronoun elsewhere. */
const MEASURES =
  /^(?:hundred|thousand|million|billion|day|week|month|year|hour|minute|percent|time|cop)/;

/** Replaces the number words of a list by digits: "twenty", "five", "thousand" become "25000". */
export function foldNumberWords(words: readonly string[]): string[] {
  const folded: string[] = [];
  for (let index = 0; index < words.length; ) {
    const run = numberAt(words, index);
    folded.push(run ? String(run.value) : (words[index] ?? ""));
    index += run?.length ?? 1;
  }
  return folded;
}

/** The number that starts at an index, and how many words it takes. */
function numberAt(words: readonly string[], start: number) {
  let total = 0;
  let current = 0;
  let length = 0;
  for (let index = start; index < words.length; index += 1) {
    const word = words[index] ?? "";
    const next = words[index + 1] ?? "";
    if (word === "and" && length > 0 && current % 100 === 0 && endsHundreds(words, index)) {
      length += 1;
      continue;
    }
    const multiple = length > 0 ? MULTIPLES.get(word) : undefined;
    if (multiple !== undefined) {
      if (multiple === 100) current *= multiple;
      else {
        total += current * multiple;
        current = 0;
      }
    } else {
      const value = startsNumber(word, next, length)
        ? (VALUES.get(word) ?? Number(word))
        : undefined;
      // "Thirty, sixty" are two numbers: only a smaller number can continue a larger one.
      if (value === undefined || (current % 100 > 0 && (current % 100 < 20 || value >= 10))) break;
      current += value;
    }
    length += 1;
  }
  // Products such as 1.1 times a million come out with a tiny error.
  const value = Math.round((total + current) * 1000) / 1000;
  return length > 0 ? { value, length } : undefined;
}

/** Whether an "and" goes on with a number, as in "two hundred and fifty", and doesn't begin the next. */
function endsHundreds(words: readonly string[], and: number): boolean {
  const before = words[and - 1] ?? "";
  const ending = words.slice(and + 1, and + 4).map((word) => VALUES.get(word));
  const hasValue = ending[0] !== undefined && !words.slice(and + 1, and + 4).includes("hundred");
  return MULTIPLES.has(before) && hasValue;
}

function startsNumber(word: string, next: string, length: number): boolean {
  if (/^\d/.test(word)) return length === 0 && MULTIPLES.has(next);
  if (word === "one" && length === 0) return MEASURES.test(next);
  return VALUES.has(word);
}
