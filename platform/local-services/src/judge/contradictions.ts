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
  /** The stems of its words and dates. */
  stems: ReadonlySet<string>;
  /** The stems that it had before its changes. */
  formerStems: ReadonlySet<string>;
  figures: TextFigures;
  isTable: boolean;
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
const DECIMAL_EXPONENT = /[⁰¹²³⁴⁵⁶⁷⁸⁹]+[.,][⁰¹²³⁴⁵⁶⁷⁸⁹]+/g;

export function readText(passages: readonly string[]): ReadText {
  const original = passages
    .join("\n")
    .replace(DECIMAL_EXPONENT, (exponent) => ` ${figuresOnTheLine(exponent)} `);
  const text = currentText(original);
  const stems = stemsOf(text);
  const figures = figuresOf(original);
  return {
    text: text.toLowerCase(),
    stems,
    formerStems: stemsOf(textBeforeChanges(original) ?? withoutWordMarkup(original)),
    figures,
    isTable: COLUMN_BORDER.test(original),
    givenFigures: new Set([
      ...READINGS.flatMap((language) => figuresIn(original, language)),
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
  return isUnrelated(claim, read) || isDeleted(claim, read) || hasOtherFigure(claim, read);
}

/**
 * Whether a text is about something else than a claim: they have no word, date or figure in common. A claim
 * without amounts has to be long enough, and in the text's language.
 */
export function isUnrelated(claim: string, { text, stems, figures }: ReadText): boolean {
  const isShared = (stem: string) =>
    stems.has(stem) ||
    (stem.length >= SHORTEST_PART && text.includes(stem)) ||
    haveSynonym(stems, stem);
  if ([...stemsOf(claim)].some(isShared)) return false;
  const compared = compareFigures(claim, figures);
  if (compared.some(({ isGiven }) => isGiven)) return false;
  if (compared.some(({ figure }) => isAmount(figure))) return true;
  return wordsOf(claim).length >= SHORTEST_UNRELATED && languageOf(claim) === languageOf(text);
}

/** Whether what a claim says beyond a text was deleted from it. */
function isDeleted(claim: string, { stems, formerStems }: ReadText): boolean {
  const missing = [...stemsOf(claim)].filter((stem) => !stems.has(stem));
  return missing.length > 0 && missing.every((stem) => formerStems.has(stem));
}

/** Whether a text says a sentence of a claim with another figure. Of a table, the headings may lack. */
function hasOtherFigure(claim: string, read: ReadText): boolean {
  return sentenceSpans(claim, { endIfUnsure: true }).some(({ start, end }) => {
    const sentence = claim.slice(start, end);
    const stated = withoutNumber(sentence)[0] ?? sentence;
    const compared = compareFigures(stated, read.figures);
    if (read.isTable) return compared.some(({ isOther }) => isOther);
    if (!hasWords(stated, read)) return false;
    const possible = compared.flatMap(({ figure, isOther }) => (isOther ? [] : figure));
    const isPossible = (figure: string) =>
      read.givenFigures.has(figure) || possible.includes(figure);
    return (
      read.givenFigures.size > 0 &&
      !READINGS.some((language) => figuresIn(stated, language).every(isPossible))
    );
  });
}

/** Whether a text has all words of a claim. */
function hasWords(claim: string, { stems }: ReadText): boolean {
  const wanted = [...stemsOf(claim)].filter((stem) => !isDate(stem) && stem !== "pm");
  return wanted.every((stem) => stems.has(stem) || haveSynonym(stems, stem));
}
