import { synonymsOf } from "../text/synonyms.ts";
import { sentencesOf, stemOf, subjectsOf } from "../text/words.ts";
import { type Passage, placeOf } from "./passages.ts";

/** What is looked for: stems with how much each counts, and the kind of fact that would answer. */
export interface Topic {
  weights: ReadonlyMap<string, number>;
  fact?: RegExp;
}

/** A sentence, with the place that it stands in. */
export interface Quote extends Passage {
  /** How well it answers, from 0 to about 1. */
  score: number;
}

interface QuoteOptions {
  limit: number;
  /** How much the person wants to read a quote, from 0 to about 1, whatever it answers. */
  interest: (quote: Passage) => number;
}

/** How much a word counts that is not in the sentence itself. */
const AS_SYNONYM = 0.7;
const IN_HEADING = 0.8;
const NEARBY = 0.4;

/** What a date adds to a sentence when the question was "when", and so on. */
const FACT_BONUS = 0.25;

/** From this share of the best score on, a further sentence is worth quoting too. */
const AS_GOOD = 0.75;

const LONGEST_QUOTE = 360;

/**
 * The sentences that answer best, one from each place, the best first. A word counts the more the
 * fewer of the sentences have it.
 */
export function bestQuotes(
  passages: readonly Passage[],
  topic: Topic,
  { limit, interest }: QuoteOptions,
): Quote[] {
  const words = [...topic.weights.keys()];
  const sentences = passages.flatMap((passage) => findWords(words, passage));
  const weights = [...topic.weights.values()].map((weight, word) => {
    const count = sentences.filter(({ found }) => (found[word] ?? 0) >= AS_SYNONYM).length;
    return weight * Math.log(1 + (sentences.length + 1) / (count + 0.5));
  });
  const total = sum(weights) || 1;
  const quotes = sentences.map(({ found, ...sentence }) => {
    const quote = { ...sentence, text: shorten(sentence.text) };
    const share = sum(found.map((match, word) => match * (weights[word] ?? 0))) / total;
    const hasFact = share > 0 && (topic.fact?.test(sentence.text) ?? false);
    const fit = (share + (hasFact ? FACT_BONUS : 0)) * plausibility(sentence);
    return { ...quote, hasFact, score: fit * interest(quote) };
  });
  return chooseBest(quotes, limit);
}

/** The passage's sentences, each with how well it has every one of the words. */
function findWords(stems: readonly string[], passage: Passage) {
  const heading = new Set(subjectsOf(passage.heading ?? ""));
  const nearby = new Set(subjectsOf(`${passage.text} ${placeOf(passage.target).path}`));
  return sentencesOf(passage.text).map((text) => {
    const own = new Set(subjectsOf(text));
    const found = stems.map((stem) => {
      if (own.has(stem)) return 1;
      if (heading.has(stem)) return IN_HEADING;
      if (synonymsOf(stem).some((other) => own.has(stemOf(other)))) return AS_SYNONYM;
      return nearby.has(stem) ? NEARBY : 0;
    });
    return { ...passage, text, found };
  });
}

function sum(values: readonly number[]): number {
  return values.reduce((total, value) => total + value, 0);
}

function chooseBest(quotes: (Quote & { hasFact: boolean })[], limit: number): Quote[] {
  const ranked = quotes.toSorted((one, other) => other.score - one.score);
  const best = ranked[0];
  if (!best || best.score === 0) return [];
  const chosen = new Map<string, Quote>();
  for (const quote of ranked) {
    const isAsGood = quote.score >= best.score * AS_GOOD && (quote.hasFact || !best.hasFact);
    const isKnown = [...chosen.values()].some(({ text }) => text === quote.text);
    if (isAsGood && !isKnown && !chosen.has(quote.target)) chosen.set(quote.target, quote);
  }
  return [...chosen.values()].slice(0, limit);
}

/** How likely a sentence is to say something. A heading promises that what follows does. */
function plausibility({ text, isHeading }: Passage): number {
  if (isHeading) return 1.01;
  if (text.endsWith("?")) return 0.6;
  return /[.!;:)]["”’]?$/.test(text) ? 1 : 0.85;
}

function shorten(text: string): string {
  if (text.length <= LONGEST_QUOTE) return text;
  return `${text.slice(0, text.lastIndexOf(" ", LONGEST_QUOTE))} …`;
}

/** The sentences that say most about what a whole text is about, in the text's own order. */
export function keySentences(passages: readonly Passage[], limit: number): Passage[] {
  const counts = new Map<string, number>();
  for (const { text } of passages) {
    for (const stem of new Set(subjectsOf(text))) counts.set(stem, (counts.get(stem) ?? 0) + 1);
  }
  const sentences = passages.flatMap((passage, order) => {
    const [text = ""] = sentencesOf(passage.text);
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
