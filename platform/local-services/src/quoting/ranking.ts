import { dateOrderOf, withDates } from "@kyr/node-kit/dates.ts";
import { hasNot, languageOf } from "@kyr/node-kit/prose.ts";
import { typedNumberIn } from "@kyr/node-kit/typed-numbers.ts";
import { haveSynonym } from "../text/synonyms.ts";
import { dateStemsOf, isAmount, sentencesOf, subjectsOf, WORD_SEGMENTER } from "../text/words.ts";
import { type Passage, placeOf } from "./passages.ts";
import { columnsOf, placement, type Spoken } from "./placement.ts";

/** What is looked for, and the kind of fact that would answer. */
export interface Topic {
  words: readonly TopicWord[];
  fact?: RegExp;
  spoken?: Spoken;
  /** Whether it is asked what is not, as in "What isn't included?" */
  hasNot?: boolean;
  /** Whether only a text that says what isn't so would answer, as for "Who can't swim?" */
  seeksNot?: boolean;
}

export interface TopicWord {
  stem: string;
  /** How much the word counts in the question. Most count 1. */
  weight: number;
}

/** One or a few sentences, with the place that they stand in. */
export interface Quote extends Passage {
  /** How well it answers, from 0 to about 1. */
  score: number;
  /** The share of the question's words that it contains, from 0 to 1. */
  certainty: number;
  /** For each of the topic's words, how well the quote has it, from 0 to 1. */
  found: readonly number[];
  /** Whether the question names the passage by its number. */
  isNamed: boolean;
}

interface QuoteOptions {
  limit: number;
  /** How much the person wants to read a quote, from 0 to about 1, whatever it answers. */
  interest: (quote: Passage) => number;
}

/** How much a word counts that is not in the quote itself. */
const IN_HEADING = 0.8;
const AS_SYNONYM = 0.75;
const NEARBY = 0.5;
const IN_DOCUMENT = 0.3;
/** The match strength from which a quote counts as containing the word or a synonym. */
export const IS_THERE = AS_SYNONYM * IN_HEADING;

/** The score bonus for the kind of fact asked for, such as a date for "when". */
const FACT_BONUS = 0.25;
/** The further bonus when one of the question's words stands beside that fact, as in "30 days' notice". */
const FACT_BESIDE_BONUS = 0.15;
/** How far beside, in characters. */
const BESIDE = 20;
/** The score bonus for a text that says what isn't so, where that is asked for; lost below a title that does unasked. */
const NOT_BONUS = 0.25;
/** The score bonus for two words that are adjacent, as they are in the question. */
const PHRASE_BONUS = 0.25;
/** The score bonus for the very clause or item whose number the question gives. */
const NUMBER_BONUS = 0.25;

/** The fraction of the best score from which a further quote is also given. */
const AS_GOOD = 0.75;

const LONGEST_QUOTE = 360;
const MOST_SENTENCES = 3;
/** The score that a further sentence must add to be included in a quote. */
const WORTH_ADDING = 0.08;

/**
 * The quotes that answer best, best first: one from each place, unless several of its sentences answer. Words
 * that occur in fewer sentences weigh more, however many documents say the same.
 */
export function bestQuotes(
  passages: readonly Passage[],
  topic: Topic,
  { limit, interest }: QuoteOptions,
): Quote[] {
  const sentences = matchSentences(passages, topic);
  const different = [...new Map(sentences.map((sentence) => [sentence.text, sentence])).values()];
  const weights = topic.words.map(({ weight }, word) => {
    const count = different.filter(({ found }) => (found[word] ?? 0) > NEARBY).length;
    return weight * rarity(count, different.length);
  });
  const scored = excerptsOf(sentences).map((excerpt) => {
    const share = shareOf(excerpt.found, weights);
    const hasFact = share > 0 && (topic.fact?.test(excerpt.text) ?? false);
    const isNotSo = topic.seeksNot && saysNot(`${excerpt.heading ?? ""}\n${excerpt.text}`);
    const bonus =
      (hasFact ? FACT_BONUS : 0) +
      (hasFact && isBesideFact(excerpt.text, topic) ? FACT_BESIDE_BONUS : 0) +
      (isNotSo ? NOT_BONUS : 0) -
      (isDenied(excerpt, topic) ? NOT_BONUS : 0) +
      (excerpt.isNamed ? NUMBER_BONUS : 0) +
      PHRASE_BONUS * phraseWeight(excerpt, topic);
    const cost = WORTH_ADDING * (excerpt.length - 1);
    return {
      ...excerpt,
      text: shorten(excerpt.text),
      hasFact,
      certainty: certaintyOf(excerpt.found, topic, weights),
      score: (share + bonus - cost) * plausibility(excerpt) * interest(excerpt),
    };
  });
  return chooseBest(scored, limit);
}

/** Whether a question has nothing but a small number, as "Who got a 5?" does: that may be a mark, a row or a day. */
function isMereNumber({ words }: Topic): boolean {
  return words.length > 0 && words.every(({ stem }) => /^\d{1,2}$/.test(stem));
}

function isBesideFact(text: string, { words, fact }: Topic): boolean {
  // In a table's row, the first cell with words says what the others are about.
  const label = text.split(" | ").find((cell) => /\p{L}{2}/u.test(cell)) ?? "";
  if (label.length < text.length) {
    const about = subjectsOf(label);
    return words.some(({ stem }) => about.includes(stem));
  }
  const facts = fact ? text.matchAll(new RegExp(fact, `${fact.flags}g`)) : [];
  return Array.from(facts).some(({ index, 0: { length } }) => {
    const beside = subjectsOf(text.slice(Math.max(0, index - BESIDE), index + length + BESIDE));
    return words.some(({ stem }) => beside.includes(stem));
  });
}

function shareOf(found: readonly number[], weights: readonly number[]): number {
  const total = sum(weights) || 1;
  return sum(found.map((match, word) => match * (weights[word] ?? 0))) / total;
}

const LACKING =
  /(?<!\p{L})(?:no(?! of\b)|none|nobody|never|without|missing|kein\p{L}*|ohne)(?!\p{L})/iu;

/** Whether a text says that something isn't so, or isn't there. */
export function saysNot(text: string): boolean {
  return hasNot(text) || LACKING.test(text);
}

/** Whether a text stands below a "not" that isn't asked for, as below "Proposals that were not accepted". */
function isDenied({ heading = "" }: Passage, topic: Topic): boolean {
  const titles = heading.split("\n").filter((line) => !line.includes("|"));
  return !topic.hasNot && titles.some(hasNot);
}

/** Whether a quote has all that another one has of the question: its words, and the number of its place. */
export function fitsAsWell({ found, isNamed }: Quote, other: Quote): boolean {
  return (
    (isNamed || !other.isNamed) &&
    other.found.every((match, word) => match < IS_THERE || (found[word] ?? 0) >= IS_THERE)
  );
}

/** How certain a match is. A single rare word scores low, and so do several common ones. */
function certaintyOf(found: readonly number[], { words }: Topic, weights: readonly number[]) {
  const there = found.map((match) => (match >= IS_THERE ? match : 0));
  const asAsked = words.map(({ weight }) => weight);
  return Math.min(shareOf(there, weights), shareOf(there, asAsked));
}

/** The weight of the question's words that are adjacent both in the question and in the quote. */
function phraseWeight({ stems }: Matched, { words }: Topic): number {
  const spoken = ` ${stems.join(" ")} `;
  const pairs = words.slice(1).map((second, index) => [words[index]!, second] as const);
  const found = pairs.filter(([first, second]) =>
    spoken.includes(` ${first.stem} ${second.stem} `),
  );
  return Math.max(0, ...found.map(([first, second]) => Math.min(first.weight, second.weight)));
}

function rarity(count: number, total: number): number {
  return Math.log(1 + (total + 1) / (count + 0.5));
}

interface Matched extends Passage {
  /** The stems of its significant words, in order. */
  stems: readonly string[];
  found: number[];
  /** Whether the question names the passage by its number. */
  isNamed: boolean;
}

/** A passage's sentences. The row of a table is one, or its figures would be cut off behind "cancelled 3 Dec.". */
function quotableIn({ text }: Passage): string[] {
  const isRow = text.includes(" | ") && text.length <= LONGEST_QUOTE;
  return isRow ? [text] : sentencesOf(text);
}

/** The 12 of "12 November" is no mark or number of something. A day that is asked for is found as a date. */
function withoutDays(text: string): string {
  return withDates(text, (date) => date.replace(/(?<!\d)\d\d?(?!\d)/g, " "));
}

/** The passages' sentences, each with its match strength for every word. */
function matchSentences(passages: readonly Passage[], topic: Topic): Matched[] {
  const { words, spoken } = topic;
  const documents = new Map<string, Set<string>>();
  const wholeText = passages.map(({ text }) => text).join("\n");
  const [language, dateOrder] = [languageOf(wholeText), dateOrderOf(wholeText)];
  const plain = isMereNumber(topic) ? withoutDays : (text: string) => text;
  const read = passages.map((passage) => {
    const { path } = placeOf(passage.target);
    const name = clauseNameIn(words, passage);
    const sentences = quotableIn(passage).map((text) => ({
      text,
      stems: [...name, ...subjectsOf(plain(text), language), ...dateStemsOf(text, dateOrder)],
    }));
    const nearby = new Set(sentences.flatMap(({ stems }) => stems));
    const inPath = subjectsOf(path);
    const above = [...inPath, ...subjectsOf(passage.heading ?? "")];
    const inDocument = documents.get(path) ?? new Set();
    documents.set(path, inDocument);
    for (const stem of nearby) inDocument.add(stem);
    const columns = columnsOf(passage);
    const texts = [...sentences.map(({ stems }) => stems), above];
    const places = new Map(spoken && placement(spoken, columns, texts));
    // "Who in 8B got an A?" is answered by the rows of "Marks 8B.docx".
    for (const stem of inPath) places.delete(stem);
    // What stands above a table is said of none of its rows in particular.
    const isMeant =
      columns.length === 0 ||
      words.some(
        ({ stem }) =>
          places.get(stem) !== "column name" && (nearby.has(stem) || haveSynonym(nearby, stem)),
      );
    return {
      passage: { ...passage, isNamed: name.length > 0 },
      sentences,
      heading: new Set(above),
      nearby,
      inDocument,
      places,
      isMeant,
    };
  });
  const placed = new Set(
    read.flatMap(({ places }) => Array.from(places, ([stem, place]) => place === "right" && stem)),
  );
  return read.flatMap(({ passage, sentences, heading, nearby, inDocument, places, isMeant }) =>
    sentences.map(({ text, stems }) => {
      const own = new Set(stems);
      const found = words.map(({ stem }) => {
        // An amount tells by itself which row is meant.
        const place = isAmount(stem) ? "right" : (places.get(stem) ?? "right");
        if (place === "column name") return IN_HEADING;
        // Where some passages have a word in its place, it means nothing elsewhere.
        if (!isMeant || (place !== "right" && placed.has(stem))) return 0;
        if (place === "other column" && own.has(stem)) return NEARBY;
        if (own.has(stem)) return 1;
        if (heading.has(stem)) return IN_HEADING;
        if (haveSynonym(own, stem)) return AS_SYNONYM;
        if (haveSynonym(heading, stem)) return AS_SYNONYM * IN_HEADING;
        if (nearby.has(stem)) return NEARBY;
        return inDocument.has(stem) ? IN_DOCUMENT : 0;
      });
      return { ...passage, text, stems, found };
    }),
  );
}

const CLAUSE_WORDS = subjectsOf("clause section article paragraph item position");

/** The words by which a question names this very passage, as in "clause 4" and "4.2". */
function clauseNameIn(words: readonly TopicWord[], { clauses = [], text }: Passage): string[] {
  const asked = words.map(({ stem }) => stem);
  const kinds = asked.filter((stem) => CLAUSE_WORDS.includes(stem));
  const number = [...clauses, typedNumberIn(text)?.written ?? ""]
    .map((name) => subjectsOf(name).filter((stem) => !CLAUSE_WORDS.includes(stem)))
    .findLast((stems) => stems.length > 0 && stems.every((stem) => asked.includes(stem)));
  // A single figure may be anything.
  const isName = kinds.length > 0 || number?.some((stem) => stem.includes("."));
  return number && isName ? [...kinds, ...number] : [];
}

/** Each run of a few sentences of one passage that is short enough to be quoted. */
function excerptsOf(sentences: readonly Matched[]): (Matched & { length: number })[] {
  return sentences.flatMap((first, start) => {
    const excerpts = [{ ...first, length: 1 }];
    for (const next of sentences.slice(start + 1, start + MOST_SENTENCES)) {
      const last = excerpts.at(-1)!;
      const text = `${last.text} ${next.text}`;
      if (next.target !== first.target || text.length > LONGEST_QUOTE) break;
      const found = last.found.map((match, word) => Math.max(match, next.found[word] ?? 0));
      const stems = [...last.stems, ...next.stems];
      excerpts.push({ ...last, text, stems, found, length: last.length + 1 });
    }
    return excerpts;
  });
}

function sum(values: readonly number[]): number {
  return values.reduce((total, value) => total + value, 0);
}

function chooseBest(
  quotes: (Quote & { hasFact: boolean; length: number })[],
  limit: number,
): Quote[] {
  const ranked = quotes.toSorted((one, other) => other.score - one.score);
  const best = ranked[0];
  if (!best || best.score <= 0) return [];
  const chosen: Quote[] = [];
  for (const quote of ranked) {
    if (chosen.length === limit) break;
    const isAsGood =
      quote.score >= best.score * AS_GOOD &&
      (quote.hasFact || !best.hasFact) &&
      fitsAsWell(quote, best);
    const isKnown = chosen.some(
      (other) =>
        other.text.includes(quote.text) ||
        quote.text.includes(other.text) ||
        // Each sentence of a place may name another one of those who were late.
        (other.target === quote.target && quote.length > 1),
    );
    if (isAsGood && !isKnown) chosen.push(quote);
  }
  return chosen;
}

/** How likely a sentence is to be informative. A heading suggests that the text after it is. */
function plausibility({ text, isHeading }: Passage): number {
  if (isHeading) return 1.01;
  if (text.endsWith("?")) return 0.6;
  // A table's row ends no sentence, but says as much.
  return / \| |[.!;:)。！]["”’]?$/.test(text) ? 1 : 0.85;
}

function shorten(text: string): string {
  if (text.length <= LONGEST_QUOTE) return text;
  const opening = text.slice(0, 2 * LONGEST_QUOTE);
  const { index = LONGEST_QUOTE } = WORD_SEGMENTER.segment(opening).containing(LONGEST_QUOTE) ?? {};
  return `${text.slice(0, index).trimEnd()} …`;
}

/** The sentences that say most about what a whole text is about, in the text's own order. */
export function keySentences(passages: readonly Passage[], limit: number): Passage[] {
  const counts = new Map<string, number>();
  for (const { text } of passages) {
    for (const stem of new Set(subjectsOf(text))) counts.set(stem, (counts.get(stem) ?? 0) + 1);
  }
  const sentences = passages.flatMap((passage, order) => {
    const [text = ""] = quotableIn(passage);
    const stems = [...new Set(subjectsOf(text))];
    if (stems.length < 4 || passage.isHeading || plausibility({ ...passage, text }) < 1) return [];
    const weight = sum(stems.map((stem) => Math.log(counts.get(stem) ?? 1)));
    // Documents say early what they are about.
    const score = (weight / Math.sqrt(stems.length)) * (1 + 1 / (1 + order / 4));
    return { ...passage, text: shorten(text), score, order };
  });
  return sentences
    .toSorted((one, other) => other.score - one.score)
    .slice(0, limit)
    .toSorted((one, other) => one.order - other.order);
}
