import { datesIn, type NamedDate, withDates } from "@kyr/node-kit/dates.ts";
import { type Language, languageOf, sentenceSpans } from "@kyr/node-kit/prose.ts";
import { figuresOnTheLine } from "@kyr/node-kit/raised-figures.ts";
import { haveSynonym } from "../text/synonyms.ts";
import {
  dateStemsOf,
  isAmount,
  subjectsOf,
  textBeforeChanges,
  withoutWordMarkup,
  wordsOf,
} from "../text/words.ts";
import { figuresIn } from "./figures.ts";
import { COLUMN_BORDER, currentText, withoutNumber } from "./statements.ts";
import { compareFigures, figuresOf, type TextFigures } from "./worked-out.ts";

/** A cited text, as far as it can speak against a claim. */
export interface ReadText {
  /** In small letters, without what was deleted. */
  text: string;
  words: ReadonlySet<string>;
  /** The stems of its words and dates. */
  stems: ReadonlySet<string>;
  /** The stems that it had before its changes. */
  formerStems: ReadonlySet<string>;
  figures: TextFigures;
  dates: readonly NamedDate[];
  isTable: boolean;
  /**
   * Whether a figure that it lacks speaks against a claim in other words. Headings have no figures, and from
   * several places one is mostly worked out.
   */
  isComparable: boolean;
  /** The figures as they stand there, however they are read. */
  givenFigures: ReadonlySet<string>;
}

/** Languages that between them read a figure in every way: "1.125", "1,125" and "1 125". */
const READINGS: readonly Language[] = ["en", "de", "fr"];

/** In words. A shorter claim may say all in words of its own. */
const SHORTEST_UNRELATED = 9;
/** The fewest letters by which "Vertrag" is found in "Mietvertrag". */
const SHORTEST_PART = 4;
const isDate = (stem: string) => stem.includes("/");

/** An exponent such as that of "A⁰.⁷⁴". Others, as in "m²", are no figures that a claim would name. */
const DECIMAL_EXPONENT = /(?<![⁰¹²³⁴⁵⁶⁷⁸⁹])[⁰¹²³⁴⁵⁶⁷⁸⁹]+[.,][⁰¹²³⁴⁵⁶⁷⁸⁹]+/g;

export function readText(passages: readonly string[]): ReadText {
  const original = passages
    .join("\n")
    .replace(DECIMAL_EXPONENT, (exponent) => ` ${figuresOnTheLine(exponent)} `);
  const text = currentText(original);
  const stems = stemsOf(text);
  const former = textBeforeChanges(original);
  // Only one digit of "1,{--2--}{++3++}50" may have changed.
  const versions = former ? [original, withoutWordMarkup(original), former].join("\n") : original;
  const figures = figuresOf(versions);
  return {
    text: text.toLowerCase(),
    words: new Set(wordsOf(text)),
    stems,
    formerStems: stemsOf(former ?? withoutWordMarkup(original)),
    figures,
    dates: datesIn(versions).flatMap(({ readings }) => readings),
    isTable: COLUMN_BORDER.test(original),
    isComparable: passages.length === 1 && figures.amounts.length > 0,
    givenFigures: new Set([
      ...READINGS.flatMap((language) => figuresIn(versions, language)),
      ...figures.named,
    ]),
  };
}

/** The stems of a text's words and dates. Figures are compared apart from them. */
function stemsOf(text: string): Set<string> {
  const words = subjectsOf(text).filter((stem) => !/^\d/.test(stem));
  return new Set([...words, ...dateStemsOf(text).filter(isDate)]);
}

/** Whether a text says something else than a claim does. */
export function speaksAgainst(read: ReadText, claim: string): boolean {
  return (
    isUnrelated(claim, read) ||
    isDeleted(claim, read) ||
    hasOtherFigure(claim, read) ||
    hasOtherAmount(claim, read)
  );
}

/**
 * Whether a text is about something else than a claim: they have no word, date or figure in common, and no figure
 * may be worked out of all that is cited. A table's row is mostly cited for a figure. Beside running text, the claim
 * has to be long enough, and in the same language.
 */
export function isUnrelated(claim: string, read: ReadText, all = read): boolean {
  if (!sharesNothing(claim, read) || !hasFigures(claim, all)) return false;
  if (read.isTable && compareFigures(claim, read.figures).length > 0) return true;
  return wordsOf(claim).length >= SHORTEST_UNRELATED && languageOf(claim) === languageOf(read.text);
}

function sharesNothing(claim: string, { text, stems, figures }: ReadText): boolean {
  const isShared = (stem: string) =>
    stems.has(stem) ||
    (stem.length >= SHORTEST_PART && text.includes(stem)) ||
    haveSynonym(stems, stem);
  return (
    ![...stemsOf(claim)].some(isShared) &&
    !compareFigures(claim, figures).some(({ isGiven }) => isGiven)
  );
}

/** Whether a text has all dates and digits of a claim. Number words such as "first" often aren't figures. */
function hasFigures(claim: string, { dates, givenFigures }: ReadText): boolean {
  const digits = withDates(claim, () => " ").replace(/\p{L}+/gu, " ");
  const isGiven = (figure: string) => givenFigures.has(figure);
  return (
    datesIn(claim).every((date) => isAmong(date, dates)) &&
    READINGS.some((language) => figuresIn(digits, language).every(isGiven))
  );
}

/** Whether a claim without a word of a text, perhaps in another language, has an amount that isn't there either. */
function hasOtherAmount(claim: string, read: ReadText): boolean {
  return (
    read.isComparable &&
    sharesNothing(claim, read) &&
    compareFigures(claim, read.figures).some(({ figure, isOther }) => isOther || isAmount(figure))
  );
}

/** Whether what a claim says beyond a text was deleted from it. */
function isDeleted(claim: string, { stems, formerStems }: ReadText): boolean {
  const missing = [...stemsOf(claim)].filter((stem) => !stems.has(stem));
  return missing.length > 0 && missing.every((stem) => formerStems.has(stem));
}

/** Whether a text says a sentence of a claim with another figure. Of a table, the headings may lack. */
function hasOtherFigure(claim: string, read: ReadText): boolean {
  return sentenceSpans(claim, { endIfUnsure: true }).some(({ start, end }) => {
    const stated = withoutClauseNumbers(claim.slice(start, end));
    const compared = compareFigures(stated, read.figures);
    if (read.isTable) {
      // With one of its figures, a claim may add others from elsewhere, such as the number of an invoice.
      const isFromRow = compared.some(({ figure }) => read.figures.named.has(figure));
      return read.isComparable && !isFromRow && compared.some(({ isOther }) => isOther);
    }
    const plain = withoutBounds(stated, read);
    const undated = withDates(plain, () => " ");
    if (!hasWords(undated, read)) return false;
    if (hasOtherDate(plain, read)) return true;
    const possible = compared.flatMap(({ figure, isOther }) => (isOther ? [] : figure));
    const isPossible = (figure: string) =>
      read.givenFigures.has(figure) || possible.includes(figure);
    return (
      read.givenFigures.size > 0 &&
      !READINGS.some((language) => figuresIn(undated, language).every(isPossible))
    );
  });
}

const CLAUSE = String.raw`\d{1,2}(?:\.\d{1,2}){1,4}(?:\([a-z]\))?`;
/** "(7.1)" and "[3.2, 4.1(a)]". */
const CLAUSES_IN_BRACKETS = new RegExp(String.raw`[(\[]${CLAUSE}(?:, ${CLAUSE})*[)\]]`, "g");

/**
 * Leaves out the numbers of the clauses that a sentence names. A word processor numbers clauses by itself, so
 * their own text lacks them.
 */
function withoutClauseNumbers(sentence: string): string {
  const text = sentence
    .replace(CLAUSES_IN_BRACKETS, (named) => (datesIn(named).length > 0 ? named : ""))
    .replace(/^["“„«]+(?=\d)/, "")
    .replace(/^([\d.]+):(?=\s)/, "$1");
  return withoutNumber(text)[0] ?? text;
}

/** What makes a date only a bound of another time, as in "before 15 March", with the article behind it. */
const BOUND =
  /(?<!\p{L})(before|after|until|till|since|vor|nach|bis|seit|avant|après|depuis|przed|po)\s(?:(?:the|dem|zum|le|la)\s)?$/iu;
const YEAR = /(?<!\d)(?:19|20)\d\d(?!\d)/g;

/** Leaves out the dates of a claim that are bounds, unless its text names bounds as well. */
function withoutBounds(claim: string, { words }: ReadText): string {
  const years = Array.from(claim.matchAll(YEAR), ({ index, 0: year }) => ({ index, text: year }));
  const bounds = [...datesIn(claim), ...years].filter(({ index }) => {
    const [, bound] = BOUND.exec(claim.slice(0, index)) ?? [];
    return bound && !words.has(bound.toLowerCase());
  });
  return bounds.reduce((rest, bound) => rest.replace(bound.text, " "), claim);
}

/**
 * Whether a claim has a date that is none of a text's. From a figure, such as those of a term, another month may
 * have been worked out, or a day that fits the term.
 */
function hasOtherDate(claim: string, { dates, figures }: ReadText): boolean {
  const months = figures.amounts.length > 0 ? dates.map(({ day: _, ...month }) => month) : [];
  // In 14 days, two weeks or ten working days, of which the first day may be one.
  const terms = figures.counts.flatMap((count) => [count, 7 * count, (7 * count) / 5]);
  const starts = new Set(dates.map(({ day = 0 }) => day));
  const ends = [...starts].flatMap((day) => terms.flatMap((term) => [day + term - 1, day + term]));
  // "It begins on 5 March and ends on the 20th."
  const days = new Set([...figures.amounts, ...ends]);
  const isDayGiven = ({ readings }: { readings: readonly NamedDate[] }) =>
    readings.some(({ day = 0 }) => days.has(day));
  return (
    dates.length > 0 &&
    datesIn(claim).some(
      (date) =>
        !isAmong(date, dates) &&
        (months.length === 0 || (isAmong(date, months) && !isDayGiven(date))),
    )
  );
}

/** Whether a date, in one of the ways in which it may be read, is one of these. */
function isAmong(
  { readings }: { readings: readonly NamedDate[] },
  dates: readonly NamedDate[],
): boolean {
  return readings.some((date) => dates.some((other) => mayBeOne(date, other)));
}

/** Whether two dates agree in what both of them say. */
function mayBeOne(one: NamedDate, other: NamedDate): boolean {
  return (["day", "month", "year"] as const).every(
    (part) => one[part] === undefined || other[part] === undefined || one[part] === other[part],
  );
}

/** Whether a text has all words of a claim. */
function hasWords(claim: string, { stems }: ReadText): boolean {
  const wanted = [...stemsOf(claim)].filter((stem) => !isDate(stem) && stem !== "pm");
  return wanted.every((stem) => stems.has(stem) || haveSynonym(stems, stem));
}
