import type { Language } from "@kyr/node-kit/prose.ts";
import { plainNumbers } from "../text/numbers.ts";
import { wordsOf } from "../text/words.ts";

/**
 * Every sign but quotes, underscores and the points within numbers; a currency with its letters, and a
 * short unit with its capitals: a "MW" is no "mW".
 */
const MARK =
  /([A-Z]{0,3}\p{Sc}|(?<=\p{Ll} )A(?![\p{L}\p{M}'’])|(?<=\d)['’](?!\d)|(?<=\d ?)\p{L}{1,2}(?![\p{L}\p{M}])|(?<!\d)\.|\.(?!\d)|(?<!ty)-|[^\p{L}\p{M}\d\s.'’"“”„‟«»‹›‚‘「」『』_`\\…-])/u;

const LAYOUT = new Set(["|", "•"]);

/** Signs without which a sentence's end says the same. "The tenant may sublet:" goes on in a list. */
const ENDS = new Set(". ; ! 。 ；".split(" "));

/** Elsewhere, "a" is a preposition that tells who pays whom, and an article tells who does. */
const ENGLISH_ARTICLES = new Set(["a", "an", "the", "this"]);

/** A figure that repeats the number before it, as in "ninety (90)". */
const REPEATED_IN_FIGURES = /(?<=\p{L}) \(\d+\)/gu;

/** A thousand millions in English, and a million of them in German and Danish. */
const BILLION = /(?<!\p{L})billion(?!\p{L})/giu;

const DASH = /[‐‑‒–—−]/g;
/** A minus stands close to what follows it, other than the dash of "5 - 10". */
const MINUS = /(?<=^|\s)-(?=\S)/g;

/** The words and signs that tell what a sentence says, with its numbers written in one way. */
export function tokensOf(sentence: string, language: Language | undefined): string[] {
  const text = plainNumbers(sentence, language)
    .replace(BILLION, (word) => (language === "en" ? word : "billionen"))
    .replace(/\bcan(?:not|['’]t)\b/gi, "can not")
    .replace(/n['’]t\b/gi, " not")
    .replace(REPEATED_IN_FIGURES, (figure, at, whole) =>
      repeatsPreviousNumber(figure, whole, at) ? "" : figure,
    )
    .replace(DASH, "-")
    .replace(MINUS, "−");
  const isSaid = (word: string) => language !== "en" || !ENGLISH_ARTICLES.has(word);
  const written = text
    .split(MARK)
    .flatMap((piece, index) => (index % 2 === 1 ? piece : wordsOf(piece).filter(isSaid)))
    .map((word) => word.replace("’", "'"));
  const tokens = withoutLayout(written);
  return tokens.slice(0, tokens.findLastIndex((token) => !ENDS.has(token)) + 1);
}

/** An empty cell between others stays: the figure behind it belongs to another column than without it. */
function withoutLayout(tokens: readonly string[]): string[] {
  const isWord = (token: string) => !LAYOUT.has(token);
  const [first, last] = [tokens.findIndex(isWord), tokens.findLastIndex(isWord)];
  const isEmptyCell = (at: number) => at > first && at < last && tokens[at] === tokens[at - 1];
  return tokens.filter((token, at) => isWord(token) || isEmptyCell(at));
}

function repeatsPreviousNumber(figure: string, text: string, at: number): boolean {
  return wordsOf(text.slice(Math.max(0, at - 40), at)).at(-1) === wordsOf(figure)[0];
}
