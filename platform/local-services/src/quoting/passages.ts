import { synonymsOf } from "../text/synonyms.ts";
import { sentencesOf, stemOf, subjectsOf } from "../text/words.ts";

/** A place in a document: the destination that a citation of it has, and its text. */
export interface Passage {
  target: string;
  text: string;
}

/** What is looked for: stems with how much each counts, and the kind of fact that would answer. */
export interface Topic {
  weights: ReadonlyMap<string, number>;
  fact?: RegExp;
}

export interface Quote extends Passage {
  /** How well it answers, from 0 to about 1. */
  score: number;
}

interface QuoteOptions {
  limit: number;
  /** How much the person wants to read a quote, from 0 to 1, whatever it answers. */
  interest: (text: string) => number;
}

/** The passages in a tool's result: lines of a citation target, a tab and the passage's text. */
export function passagesIn(result: string): Passage[] {
  return result.split("\n").flatMap((line) => {
    const tab = line.indexOf("\t");
    const [target, text] = [line.slice(0, tab).trim(), line.slice(tab + 1).trim()];
    return tab > 0 && target.includes("#") && text ? { target, text } : [];
  });
}

/** The document that a citation's destination leads to. */
export function documentOf(target: string): string {
  const path = target.replace(/#.*$/, "");
  try {
    return decodeURI(path);
  } catch {
    return path;
  }
}

/** How much a word counts that is not in the sentence itself. */
const AS_SYNONYM = 0.7;
const NEARBY = 0.4;

/** What a date adds to a sentence when the question was "when", and so on. */
const FACT_BONUS = 0.25;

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
  const wanted = [...topic.weights].map(([stem, weight]) => ({
    weight,
    stem,
    synonyms: synonymsOf(stem).map(stemOf),
  }));
  const sentences = passages.flatMap(({ target, text: passage }) => {
    const nearby = new Set(subjectsOf(`${passage} ${documentOf(target)}`));
    return sentencesOf(passage).map((text) => {
      const own = new Set(subjectsOf(text));
      const found = wanted.map(({ stem, synonyms }) => {
        if (own.has(stem)) return 1;
        if (synonyms.some((other) => own.has(other))) return AS_SYNONYM;
        return nearby.has(stem) ? NEARBY : 0;
      });
      return { target, text, found };
    });
  });

  const weights = wanted.map(({ weight }, word) => {
    const count = sentences.filter(({ found }) => (found[word] ?? 0) >= AS_SYNONYM).length;
    return weight * Math.log(1 + (sentences.length + 1) / (count + 0.5));
  });
  const total = sum(weights) || 1;
  const quotes = sentences.map(({ target, text: sentence, found }) => {
    const text = shorten(sentence);
    const share = sum(found.map((match, word) => match * (weights[word] ?? 0))) / total;
    const hasFact = share > 0 && (topic.fact?.test(sentence) ?? false);
    const fit = share + (hasFact ? FACT_BONUS : 0);
    return { target, text, hasFact, score: fit * plausibility(sentence) * interest(text) };
  });
  return chooseBest(quotes, limit);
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
    const isAsGood = quote.score >= best.score * 0.75 && (quote.hasFact || !best.hasFact);
    const isKnown = [...chosen.values()].some(({ text }) => text === quote.text);
    if (isAsGood && !isKnown && !chosen.has(quote.target)) chosen.set(quote.target, quote);
  }
  return [...chosen.values()].slice(0, limit);
}

/** Headings and questions name a subject without saying anything about it. */
function plausibility(text: string): number {
  const words = text.split(/\s+/).length;
  if (text.endsWith("?")) return 0.5;
  if (/[.!;:)]["”’]?$/.test(text) && words > 3) return 1;
  return words <= 7 && !/\d/.test(text.replace(/^[\d.]+\s/, "")) ? 0.5 : 0.85;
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
  const sentences = passages.flatMap(({ target, text }, order) => {
    const [sentence = ""] = sentencesOf(text);
    const stems = [...new Set(subjectsOf(sentence))];
    if (stems.length < 4 || plausibility(sentence) < 1) return [];
    const weight = stems.reduce((sum, stem) => sum + Math.log(counts.get(stem) ?? 1), 0);
    // Documents say early what they are about.
    const score = (weight / Math.sqrt(stems.length)) * (1 + 1 / (1 + order / 4));
    return { target, text: shorten(sentence), score, order };
  });
  return sentences
    .toSorted((one, other) => other.score - one.score)
    .slice(0, limit)
    .toSorted((one, other) => one.order - other.order);
}
