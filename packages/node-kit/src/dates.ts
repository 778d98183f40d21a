import { LANGUAGES } from "./prose.ts";

/** A day that a text names, or only its month. Some texts leave out the year. */
export interface NamedDate {
  day?: number;
  /** From 1. */
  month: number;
  year?: number;
}

/** The months' names, whole and short, alone and beside a day, in the languages of the documents. */
const MONTHS = new Map<string, number>();
for (const language of LANGUAGES) {
  for (const month of ["long", "short"] as const) {
    for (const day of ["numeric", undefined] as const) {
      const format = new Intl.DateTimeFormat(language, { day, month, timeZone: "UTC" });
      for (let index = 0; index < 12; index++) {
        const parts = format.formatToParts(Date.UTC(2026, index, 5));
        const name = parts.find(({ type }) => type === "month")!.value.toLowerCase();
        if (/\p{L}/u.test(name)) MONTHS.set(name.replace(".", ""), index + 1);
      }
    }
  }
}

const NAMES = [...MONTHS.keys()].sort((one, other) => other.length - one.length).join("|");
const NAME = String.raw`(?<!\p{L})(?<name>${NAMES})(?!\p{L})\.?`;
const DAY_ENDING = "(?:st|nd|rd|th|er|[.º])?";
const DAY = String.raw`(?<!\d[.,]?)(?<day>\d\d?)(?!\d)${DAY_ENDING}`;
/** A day isn't the beginning of an amount, as in "In March 1,250.00 was paid" and "In March 3 420 kWh were used". */
const NO_AMOUNT = String.raw`(?!\d+(?:[.,]\d{1,3}|[\s'’]\d{3})(?!\d))`;
/** In Polish, "sie" is August in short. Before a figure, it is the German "Sie". */
const NOT_YOU = String.raw`(?!sie\s)`;
/** In "Hall 3 may be booked", "may" is no month. In "on 5 may in the hall", it is. */
const NOT_ALLOWED = String.raw`(?!(?-i:may\s(?!(?:and|at|for|from|in|of|or|the|to|until|with)\b)[a-z]))`;
const YEAR = String.raw`(?<year>(?:19|20)\d\d)(?!\d)`;
const ANY_YEAR = String.raw`(?<year>(?:19|20)\d\d|\d\d)(?![\d%]|[.,:]\d)`;
/** Not within a longer row of figures, such as the number of a telephone or clause. */
const ALONE = String.raw`(?<![\d.,/-])`;
const DATE = new RegExp(
  [
    String.raw`${ALONE}${YEAR}(?<sign>[-/.])(?<month>\d\d?)\k<sign>(?<day>\d\d?)(?!\d|[-/.]\d)`,
    String.raw`${ALONE}(?<first>\d\d?)(?<sign>[-/.])\s?(?<second>\d\d?)\k<sign>\s?${ANY_YEAR}(?![-/]\d)`,
    String.raw`${ALONE}(?<month>\d\d?)/${YEAR}`,
    String.raw`${ALONE}(?<first>\d\d?)(?:/(?<second>\d\d?)(?![\d/])|(?<sign>\.)(?<second>\d\d?)\.(?!\d))`,
    String.raw`${DAY}[\s-](?:(?:of|de|di)\s)?${NOT_ALLOWED}${NAME}(?:(?:,?\s(?:del?\s)?|-)${ANY_YEAR})?`,
    String.raw`${NOT_YOU}${NAME}\s(?:${NO_AMOUNT}${DAY}(?:,?\s${YEAR})?|(?:del?\s)?${YEAR})`,
  ].join("|"),
  "giu",
);

/** The hyphen of "01.01.2026-31.03.2026" and "12.-14.06.2026", which is no part of a number. */
const HYPHEN_BEFORE_DATE =
  /(?<=(?<![\d-])\d{1,4}\.?)-(?=\d\d?(?:([./])\d\d?\1|\/(?:19|20)\d\d(?!\d)))/g;

/** What joins two days of one month, as in "vom 3. bis zum 17. August" and "14./15. Mai". */
const JOINT = String.raw`(?:\s?[-–—/]\s?|\s(?:to|until|till|through|and|or|bis|und|oder|au|et|ou|do|i|lub|al|y|e|tot|en)\s(?:(?:the|zum|den)\s)?)`;
const EARLIER_DAYS = new RegExp(
  String.raw`(?<![\d.,:/\-–])(?:\d\d?${DAY_ENDING},\s){0,5}\d\d?${DAY_ENDING}${JOINT}$`,
  "iu",
);
/** The "–15, 2026" behind "July 1". */
const LAST_DAY = new RegExp(
  String.raw`^(?:\s?[-–—]\s?|\s(?:to|until|till|through)\s(?:the\s)?)(?<day>\d\d?)(?:st|nd|rd|th)?(?![\d%]|[.,:/-]\d|\s(?:of\s)?${NAME.replace("?<name>", "?:")})(?:,?\s(?<year>(?:19|20)\d\d)(?!\d))?`,
  "iu",
);
/** In characters. */
const LONGEST_DAYS = 50;

/** A date of a text, and where it stands. */
interface FoundDate {
  index: number;
  text: string;
  /** "04/01/2026" may be 4 January or 1 April. */
  readings: NamedDate[];
}

/**
 * The dates of a text, however they are written: "2026-01-04", "04.01.26", "January 4", "4 stycznia 2026".
 * `order` tells how to read "04/01".
 */
export function datesIn(text: string, order?: DateOrder): FoundDate[] {
  if (!/\d/.test(text)) return [];
  let end = 0;
  return matchesIn(text).flatMap(({ index, 0: found, groups = {} }) => {
    const possible = readingsOf(groups).filter(isPossible);
    const isUnsure = possible.length > 1 && order !== undefined;
    const readings = isUnsure ? [possible[order === "day" ? 0 : 1]!] : possible;
    if (readings.length === 0) return [];
    const date = { index, text: found, readings };
    const earlier = earlierDays(text.slice(Math.max(end, index - LONGEST_DAYS), index), date);
    const later = lastDay(
      text.slice(index + found.length, index + found.length + LONGEST_DAYS),
      date,
    );
    const last = later[0] ?? date;
    end = last.index + last.text.length;
    return [...earlier, date, ...later];
  });
}

function matchesIn(text: string): RegExpExecArray[] {
  return Array.from(text.replace(HYPHEN_BEFORE_DATE, "–").matchAll(DATE));
}

/** The days whose month is only named with the last of them, such as the first of "1 to 15 July". */
function earlierDays(before: string, { index, readings: [date, other] }: FoundDate): FoundDate[] {
  const [days = ""] = date?.day && !other ? (EARLIER_DAYS.exec(before) ?? []) : [];
  const start = index - days.length;
  return Array.from(days.matchAll(/\d+/g)).flatMap(({ index: at, 0: text }) => {
    const day = Number(text);
    // "Session 5 – 3 May" has one day.
    const isEarlier = day > 0 && day < date!.day!;
    return isEarlier ? { index: start + at, text, readings: [{ ...date!, day }] } : [];
  });
}

/** The last of the days in "July 1 to 15, 2026". */
function lastDay(behind: string, { index, text, readings: [date] }: FoundDate): FoundDate[] {
  const endsWithDay = /\p{L}\.?\s\d+\p{L}*$/u.test(text);
  const { 0: found = "", groups } = (endsWithDay && LAST_DAY.exec(behind)) || {};
  if (!date?.day || !groups) return [];
  const last = { ...date, ...readingsOf({ ...groups, month: String(date.month) })[0] };
  if (!isPossible(last) || last.day! <= date.day) return [];
  const at = found.search(/\d/);
  return [{ index: index + text.length + at, text: found.slice(at), readings: [last] }];
}

/** Whether a text writes the day or the month first, in figures. */
export type DateOrder = "day" | "month";

/** Which comes first in the dates of a text, if one such as "16/04/2026" tells and none says otherwise. */
export function dateOrderOf(text: string): DateOrder | undefined {
  const orders = matchesIn(text).flatMap(({ groups = {} }): DateOrder[] => {
    const [date, other] = readingsOf(groups).filter(isPossible);
    if (!date || other || !groups.first || groups.first === groups.second) return [];
    return [date.day === Number(groups.first) ? "day" : "month"];
  });
  return new Set(orders).size === 1 ? orders[0] : undefined;
}

/** The text with something else in place of each date. */
export function withDates(text: string, replacement: (date: string) => string): string {
  let end = 0;
  const pieces = datesIn(text).map((date) => {
    const before = text.slice(end, date.index);
    end = date.index + date.text.length;
    return before + replacement(date.text);
  });
  return pieces.join("") + text.slice(end);
}

function readingsOf(groups: Record<string, string | undefined>): NamedDate[] {
  const number = (name: string) => (groups[name] ? Number(groups[name]) : undefined);
  const [first, second, day] = [number("first"), number("second"), number("day")];
  const year = groups.year && { year: fullYear(groups.year) };
  if (first !== undefined && second !== undefined) {
    const orders = [
      { day: first, month: second, ...year },
      { day: second, month: first, ...year },
    ];
    // With full stops, the day comes first everywhere.
    return first === second || groups.sign === "." ? orders.slice(0, 1) : orders;
  }
  const month = groups.name ? MONTHS.get(groups.name.toLowerCase()) : number("month");
  return [{ ...(day !== undefined && { day }), month: month ?? 0, ...year }];
}

function fullYear(year: string): number {
  return Number(year) + (year.length > 2 ? 0 : year < "50" ? 2000 : 1900);
}

function isPossible({ day = 1, month }: NamedDate): boolean {
  return day >= 1 && day <= 31 && month >= 1 && month <= 12;
}
