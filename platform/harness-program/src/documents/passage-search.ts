import { amountOf, FIGURES } from "@kyr/node-kit/amounts.ts";
import { readingsOf } from "@kyr/node-kit/broken-words.ts";
import { datesIn } from "@kyr/node-kit/dates.ts";
import { normalized } from "@kyr/node-kit/normalized.ts";
import { withRaisedFiguresApart } from "@kyr/node-kit/raised-figures.ts";
import { withChangesAccepted } from "@kyr/node-kit/tracked-changes.ts";
import { CLAUSE_MARKER } from "./clause-numbers.ts";

/**
 * Finds passages by the words of a question, in any language: rare words count more than common
 * ones, long passages no more than short ones, and related forms of a word ("terminate",
 * "termination") count half.
 */

/** The words of one document's passages. */
export interface WordIndex {
  /** For each word, the passages that hold it, once for each time. */
  passagesByWord: Map<string, number[]>;
  /** The words by their first letters, to find related forms. */
  wordsByStart: Map<string, string[]>;
  /** How many words each passage has. */
  lengths: number[];
}

export interface Match {
  /** The place of the index among those searched. */
  document: number;
  passage: number;
  score: number;
}

/**
 * Scripts without spaces between words, or between words and their particles. Their runs are cut into
 * pairs of letters.
 */
const UNSPACED =
  /[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\p{scx=Hangul}\p{scx=Thai}\p{scx=Lao}\p{scx=Khmer}\p{scx=Myanmar}]/u;
/** An amount, or a run of letters and digits, all of such scripts or none. */
const WORD = new RegExp(
  String.raw`\d+\.\d+|[[\p{L}\p{N}]&&${UNSPACED.source}]+|[[\p{L}\p{N}]--${UNSPACED.source}]+`,
  "gv",
);
/** A Han or Korean character, which can be a whole word. */
const WHOLE_WORD = /[\p{Script=Han}\p{Script=Hangul}]/gu;

const CLAUSE_NUMBER = /\d+(?:\.\d+)*(?:\(\w+\))*/g;
const TYPED_CLAUSE_NUMBER = /^\d+\.[\d.]* /;
/** Words after which even a plain integer is a clause number. */
const BEFORE_CLAUSE_NUMBER = /(?:§|\b(?:clause|section|article|paragraph|item)s?)\s*$/i;
/** The weight of a clause number, which ranks the clause above the passages that refer to it, and of a date. */
const NAME_WEIGHT = 3;

/** Where a figure stands by itself, as in "EUR 900.50" and "EUR900.50", but not in "B12.5". */
const BEFORE_FIGURE = /(?:^|\P{L}|(?<!\p{L})[A-Z]{3})$/u;
/** Amounts that may be something else, which is also found by its parts: "31.12" and "30 123 456". */
const DAY_AND_MONTH = /^(?:0?[1-9]|[12]\d|3[01])\.(?:0?[1-9]|1[0-2])$/;
const LIKE_TELEPHONE = /^\d{8,}$/;

const START_LENGTH = 4;
const RELATED_WEIGHT = 0.5;
/**
 * How quickly repeated occurrences of a word stop adding to the score, and how much a passage's
 * length affects it.
 */
const SATURATION = 1.2;
const LENGTH_INFLUENCE = 0.5;

export function indexWords(texts: readonly string[]): WordIndex {
  const index: WordIndex = { passagesByWord: new Map(), wordsByStart: new Map(), lengths: [] };
  for (const [passage, text] of texts.entries()) {
    const words = wordsOf(text);
    index.lengths.push(words.length);
    const others = [
      text.match(WHOLE_WORD) ?? [],
      clausesIn(text),
      dateWordsOf(text),
      changedWordsOf(text),
    ];
    for (const word of words.concat(...others)) {
      addWord(index, word, passage);
    }
  }
  return index;
}

/** The words and dates that only changed in part, such as the amount in "1,{--2--}{++3++}50". */
function changedWordsOf(text: string): string[] {
  const current = withChangesAccepted(text);
  if (current === text) return [];
  const known = new Set([...wordsOf(text), ...dateWordsOf(text)]);
  return [...wordsOf(current), ...dateWordsOf(current)].filter((word) => !known.has(word));
}

/**
 * A word for each date, so that "4 January 2026" finds "04/01/26". It is also found without its year, and
 * by its month: "@1-4", "@2026-1-4", "@2026-1".
 */
function dateWordsOf(text: string): string[] {
  const words = datesIn(text).flatMap(({ readings }) =>
    readings.flatMap(({ day, month, year }) => [
      ...(day ? [`@${month}-${day}`] : []),
      ...(year ? [`@${year}-${month}`] : []),
      ...(day && year ? [`@${year}-${month}-${day}`] : []),
    ]),
  );
  return [...new Set(words)];
}

/** The clauses that a passage is or holds. Each is indexed as a word of its own: "#4.2". */
function clausesIn(text: string): string[] {
  const numbers = text.match(CLAUSE_MARKER) ?? text.match(TYPED_CLAUSE_NUMBER) ?? [];
  return numbers.flatMap((each) => each.match(CLAUSE_NUMBER) ?? []).map(clauseWord);
}

function clausesAskedFor(query: string): string[] {
  return [...query.matchAll(CLAUSE_NUMBER)].flatMap(({ 0: number, index }) => {
    const before = query.slice(0, index);
    const isClause =
      /\D/.test(number) || number === query.trim() || BEFORE_CLAUSE_NUMBER.test(before);
    return isClause ? clauseWord(number) : [];
  });
}

function clauseWord(number: string): string {
  return `#${number.toLowerCase()}`;
}

function addWord(index: WordIndex, word: string, passage: number): void {
  const passages = index.passagesByWord.get(word);
  if (passages) {
    passages.push(passage);
    return;
  }
  index.passagesByWord.set(word, [passage]);
  const start = word.slice(0, START_LENGTH);
  const words = index.wordsByStart.get(start);
  if (words) words.push(word);
  else index.wordsByStart.set(start, [word]);
}

/** The words of a text. One that is broken at the end of a line counts both in its parts and whole. */
export function wordsOf(text: string, figureWords = everyWordOfFigure): string[] {
  const [plain = "", joined] = readingsOf(withFigureWords(text, figureWords));
  const words = plainWordsOf(plain);
  if (!joined) return words;
  return [...words, ...new Set(plainWordsOf(joined)).difference(new Set(words))];
}

function plainWordsOf(text: string): string[] {
  // Without accents and soft hyphens.
  const letters = normalized(text, "NFKD").replace(/[\p{M}\u00ad]/gu, "");
  const plain = letters.normalize("NFC").toLowerCase();
  return (plain.match(WORD) ?? []).flatMap((word) => (UNSPACED.test(word) ? pairsOf(word) : word));
}

/** The text with the words of its figures in their places, and apart from the numbers of notes. */
function withFigureWords(text: string, figureWords: (figure: string) => string[]): string {
  return withRaisedFiguresApart(text).replace(FIGURES, (figure, at: number, whole: string) => {
    const isWord = !/\D/.test(figure) || !BEFORE_FIGURE.test(whole.slice(Math.max(0, at - 4), at));
    return isWord ? figure : ` ${figureWords(figure).join(" ")} `;
  });
}

/** What finds a figure of a passage. "3 500" may be one amount, or three of a thing for 500. */
function everyWordOfFigure(figure: string): string[] {
  const readings = figure.includes(" ") ? [figure, ...figure.split(" ")] : [figure];
  const words = readings.flatMap(wordsOfFigure);
  const wholes = words.flatMap((word) => (word.includes(".") ? word.split(".", 1) : []));
  return [...new Set([...words, ...wholes])];
}

/** An amount is one word. A date, or the number of a clause or telephone, is found by its parts. */
function wordsOfFigure(figure: string): string[] {
  const amount = amountOf(figure);
  if (!amount) return figure.split(/\D/);
  const hasParts = DAY_AND_MONTH.test(figure) || LIKE_TELEPHONE.test(amount);
  return hasParts ? [amount, ...figure.split(/\D/)] : [amount];
}

function pairsOf(word: string): string[] {
  const letters = [...word];
  if (letters.length < 2) return letters;
  return letters.slice(1).map((letter, index) => `${letters[index]}${letter}`);
}

/** The matching passages, best first. */
export function searchPassages(indexes: readonly WordIndex[], query: string): Match[] {
  const total = indexes.reduce((sum, index) => sum + index.lengths.length, 0);
  const words = indexes.reduce((sum, index) => sum + sumOf(index.lengths), 0);
  const scores = indexes.map(() => new Map<number, number>());
  const asked = [wordsOf(query, wordsOfFigure), clausesAskedFor(query), dateWordsOf(query)];
  for (const word of new Set(asked.flat())) {
    const counts = indexes.map((index) => countIn(index, word));
    const holding = counts.reduce((sum, count) => sum + count.size, 0);
    const value = weightOf(word) * Math.log(1 + (total - holding + 0.5) / (holding + 0.5));
    for (const [document, count] of counts.entries()) {
      for (const [passage, times] of count) {
        const length = indexes[document]!.lengths[passage]! / (words / total);
        const damping = SATURATION * (1 - LENGTH_INFLUENCE + LENGTH_INFLUENCE * length);
        const score = (value * times * (SATURATION + 1)) / (times + damping);
        scores[document]!.set(passage, (scores[document]!.get(passage) ?? 0) + score);
      }
    }
  }
  return scores
    .flatMap((byPassage, document) =>
      Array.from(byPassage, ([passage, score]) => ({ document, passage, score })),
    )
    .sort((a, b) => b.score - a.score || a.document - b.document || a.passage - b.passage);
}

/**
 * The weight of a query word. Short words get less: they are mostly function words, which frequency
 * alone doesn't reveal in a few pages of text.
 */
function weightOf(word: string): number {
  if (/^[#@]/.test(word)) return NAME_WEIGHT;
  return /\d/.test(word) || UNSPACED.test(word) ? 1 : Math.min(1, word.length / 6) ** 2;
}

/** How often each passage holds the word, related forms counted in part. */
function countIn(index: WordIndex, word: string): Map<number, number> {
  const counts = new Map<number, number>();
  for (const other of index.wordsByStart.get(word.slice(0, START_LENGTH)) ?? []) {
    const weight = other === word ? 1 : areRelated(other, word) ? RELATED_WEIGHT : 0;
    if (weight === 0) continue;
    for (const passage of index.passagesByWord.get(other)!) {
      counts.set(passage, (counts.get(passage) ?? 0) + weight);
    }
  }
  return counts;
}

function areRelated(a: string, b: string): boolean {
  let shared = 0;
  while (shared < a.length && a[shared] === b[shared]) shared++;
  return (
    shared >= START_LENGTH && shared >= 0.7 * Math.max(a.length, b.length) && !/\d/.test(a + b)
  );
}

function sumOf(values: readonly number[]): number {
  return values.reduce((sum, value) => sum + value, 0);
}
