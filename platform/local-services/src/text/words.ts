import { amountOf, FIGURES } from "@kyr/node-kit/amounts.ts";
import { type DateOrder, datesIn, withDates } from "@kyr/node-kit/dates.ts";
import { normalized } from "@kyr/node-kit/normalized.ts";
import {
  BEFORE_TYPED_ASTERISK,
  BULLETS,
  type Language,
  SIGNED_FIGURE,
  sentenceSpans,
} from "@kyr/node-kit/prose.ts";
import { withChangesAccepted, withoutStretches } from "@kyr/node-kit/tracked-changes.ts";
import { foldNumberWords, plainDate, plainNumbers } from "./numbers.ts";

/**
 * Words reduced to what they are about: lower case, without endings, numbers as digits. Two forms of
 * one word, "terminates" and "termination", become the same stem.
 */

const WORD = /\p{L}[\p{L}\p{M}]*(?:['’]\p{L}+)?|\d+(?:\.\d+)*/gu;

/** In these scripts a run of letters is many words, which only a dictionary can tell apart. */
const WITHOUT_SPACES =
  /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]/u;

/** Finds word boundaries in any script. */
export const WORD_SEGMENTER = new Intl.Segmenter(undefined, { granularity: "word" });

/** Longest first. A word keeps at least three letters, and four when it loses a second ending. */
const ENDINGS =
  "ations ation ators ator ating itions ition itors itor itive ments ment iness ities ated ates ings ions ance ence able ible ness ally ity ate ing ion ies ers ern ely al ed en er es ly e s y".split(
    " ",
  );

/** Endings before which a short word doubles its last letter: "sublet", "subletting". */
const DOUBLING = new Set(["ing", "ed", "er"]);
/** Endings that replace or include a word's final e. */
const SILENT_E = new Set(["e", "es", "ed", "er", "ers", "ing", "ings"]);

/** Irregular words: each base form, followed by its other forms. */
const IRREGULAR = new Map(
  `
  begin began begun
  break broke broken
  bring brought
  build built
  buy bought
  catch caught
  choose chose chosen
  deal dealt
  draw drew drawn
  drive drove driven
  fall fell fallen
  forget forgot forgotten
  give gave given
  go went gone
  grow grew grown
  hold held
  keep kept
  know knew known
  lead led
  leave left
  lend lent
  lose lost
  make made
  mean meant
  meet met
  pay paid
  rise rose risen
  run ran
  sell sold
  send sent
  speak spoke spoken
  spend spent
  steal stole stolen
  take took taken
  teach taught
  think thought
  throw threw thrown
  use used uses using
  wear wore worn
  win won
  write wrote written
  child children
  man men
  person people
  woman women`
    .trim()
    .split("\n")
    .flatMap((line) => {
      const [word = "", ...forms] = line.trim().split(" ");
      return forms.map((form) => [form, word] as const);
    }),
);

/** Words that say nothing about a subject. */
const STOP_WORDS = new Set(
  `a about above after again all also am an and any are as at be because been before being below
  between both but by can could did do does doing down during each either else ever every for from
  further get gets got had has have having he her here hers him his how i if in into is it its itself
  just later latter earlier former let like may me might more most much must my no nor not now of off on once one only or other
  our out over own per please same shall she should so some such than that the their them then there
  these they this those through to too under until up upon us very was we were what when where
  whether which while who whom whose why will with within without would yes yet you your
  cannot cant dont doesnt didnt isnt arent wasnt werent hasnt havent hadnt wont wouldnt couldnt shouldnt
  whats whens wheres whos
  aber als am an auch auf aus bei bin bis da das dass dem den der des die dies diese dieser dieses
  doch du durch ein eine einem einen einer eines er es für hat haben ich ihr im in ist ja kann können
  man mit muss nach nicht noch nur ob oder sich sie sind so um und uns von vor wann warum was wenn
  wer werden wie wir wird wo zu zum zur über
  的 了 是 在 和 吗 呢 有 为 何 什么 多少 时候 哪里 谁 是多少`.split(/\s+/),
);

/** Matches hiragana, in which Japanese writes particles and endings but rarely content words. */
const JAPANESE_GRAMMAR = /^\p{sc=Hiragana}+$/u;

export function stemOf(word: string): string {
  if (isDate(word)) return dateStemsOf(word)[0] ?? word;
  // Who asks for "1.663" may mean 1663.
  if (/^\d/.test(word)) return amountOf(word) ?? word;
  const plain = word.toLowerCase().replace(/['’].*$/, "");
  // "Tenancy" belongs to "tenant".
  let stem = (IRREGULAR.get(plain) ?? plain).replace(/(?<=...[ae]n)cy$/, "t");
  for (let shortest = 3; ; shortest = 4) {
    const ending = ENDINGS.find(
      (one) => stem.endsWith(one) && stem.length - one.length >= shortest,
    );
    if (!ending) return stem;
    stem = stem.slice(0, -ending.length);
    // "Rating" has lost the e of "rate": from "rat" it would be "ratting".
    if (SILENT_E.has(ending) && /^[^aeiou][aeiou][^aeiouwxy]$/.test(stem)) return `${stem}e`;
    if (DOUBLING.has(ending)) stem = stem.replace(/([bdgmnprt])\1$/, "$1");
  }
}

/**
 * All words of a text in order, stop words included, as they are written but in lower case. Its numbers
 * are read as in the given language.
 */
export function wordsOf(text: string, language: Language = "en"): string[] {
  return foldNumberWords(splitWords(plainNumbers(text, language)));
}

function splitWords(text: string): string[] {
  // A PDF's "μg" has the Greek letter, a typed one the sign.
  const letters = normalized(text, "NFC").toLowerCase().replaceAll("\u00b5", "\u03bc");
  return (letters.match(WORD) ?? []).flatMap((run) =>
    WITHOUT_SPACES.test(run) ? segmentsOf(run) : run,
  );
}

/** The segmenter's time grows with the square of the text. */
const LONG_RUN_PIECE = /.{1,500}/gsu;

function segmentsOf(run: string): string[] {
  const pieces = run.match(LONG_RUN_PIECE) ?? [];
  return pieces.flatMap((piece) => Array.from(WORD_SEGMENTER.segment(piece), (one) => one.segment));
}

/**
 * The stems of the words that say what a text is about, in order and as often as they come. After them
 * come its marks, and the amounts whose thousands may be set apart by a space.
 */
export function subjectsOf(text: string, language?: Language): string[] {
  const spaced = (text.match(FIGURES) ?? []).filter((figure) => /\s/.test(figure));
  const stems = wordsOf(text.replace(MARK, " "), language).filter(isSubject).map(stemOf);
  return [...stems, ...marksIn(text), ...spaced.flatMap((figure) => amountOf(figure) ?? [])];
}

/** What says something else than its letter or figure alone: "B+", "2-", "8B", and the "A" that is no article. */
const MARK =
  /(?<![\p{L}\d])(?:[\p{L}\d][+\u2212–-](?![\p{L}\d+–-])|\d{1,2}\p{L}(?![\p{L}\d])|(?:(?<=[\p{Ll}|] )|(?=A(?: \||$)))A(?![\p{L}\d'’]))/gu;

function marksIn(text: string): string[] {
  return (text.match(MARK) ?? []).map((mark) => mark.replace(/[\u2212–]/, "-").toLowerCase());
}

/**
 * Whether a word or stem is an amount, but no year. Which row of a list is meant shows by it, whatever the
 * other words are.
 */
export function isAmount(word: string): boolean {
  return /^(?:\d+\.\d+|(?!(?:19|20)\d\d$)\d{3,})$/.test(word);
}

/** What finds the dates of a text, however they are written: the stems of the day and month, and the year. */
export function dateStemsOf(text: string, order?: DateOrder): string[] {
  return datesIn(text, order).flatMap(({ readings }) =>
    readings.flatMap(({ day, month, year }) => [
      ...(day ? [`${month}/${day}`] : []),
      ...(year ? [`${year}/${month}`, String(year)] : []),
    ]),
  );
}

/** Whether a keyword is a date, such as "4 january" or "january 2026". */
export function isDate(keyword: string): boolean {
  return /^(?:\d\d? \p{L}+|\p{L}+ \d{4})$/u.test(keyword);
}

/** The same words as they are written, each once, but amounts and dates in one way. */
export function keywordsOf(text: string): string[] {
  const dates = datesIn(text).flatMap(({ readings: [date] }) => plainDate(date!));
  const undated = withDates(text, () => " ");
  const plain = undated.replace(MARK, " ").replace(FIGURES, (figure) => amountOf(figure) ?? figure);
  const words = splitWords(plainNumbers(plain)).filter(isSubject);
  return [...new Set([...words, ...marksIn(undated), ...dates])];
}

/** Whether a word in lower case says what a text is about. "May" does beside a day or year. */
function isSubject(word: string, at: number, words: readonly string[]): boolean {
  if (word === "may") return [words[at - 1], words[at + 1]].some((one) => /^\d/.test(one ?? ""));
  return !STOP_WORDS.has(word.replace(/['’].*$/, "")) && !JAPANESE_GRAMMAR.test(word);
}

/** A Word block's text as it would read with its tracked changes accepted. */
export function withoutWordMarkup(text: string): string {
  const current = withoutStretches(withChangesAccepted(text), "{>>", "<<}");
  const plain = current.replace(/<\/?u>|\[\^(?:en)?\d+\]/g, "").replaceAll("<br>", " ");
  return withoutEmphasis(plain).trim();
}

/** The text of a Word block with tracked changes as it reads if they are rejected; nothing without any. */
export function textBeforeChanges(text: string): string | undefined {
  const swapped = text.replace(/\{\+\+|\+\+\}|\{--|--\}/g, (mark) =>
    mark.includes("+") ? mark.replace("++", "--") : mark.replace("--", "++"),
  );
  return swapped === text ? undefined : withoutWordMarkup(swapped);
}

const EMPHASIS = new RegExp(
  String.raw`(?<![\d%\p{Sc}*]|${BEFORE_TYPED_ASTERISK})(\*{1,3})(?=\S)([^*]+)(?<=\S)\1`,
  "gu",
);

/** Removes the asterisks of emphasis, but not those of "3*4*5", "900 €*" and "Mieter*innen". */
export function withoutEmphasis(text: string): string {
  const withoutInner = (outer: string) => outer.replace(EMPHASIS, "$2");
  return withoutInner(withoutInner(text));
}

/**
 * What opens a heading, list item or quote. A sign in front of a figure, as in "- 900 euros" and "> 5 %",
 * may belong to it, and is none.
 */
export const BLOCK_MARKER = new RegExp(
  String.raw`^\s*(?:#{1,6}|[*${BULLETS}]|[-+>](?!${SIGNED_FIGURE}))\s+`,
  "u",
);

/** Where a list's items were joined to one line. */
const ITEM_START = /\s•\s+/;

export function sentencesOf(text: string): string[] {
  return text.split(ITEM_START).flatMap(sentencesOfItem);
}

function sentencesOfItem(text: string): string[] {
  return sentenceSpans(text)
    .map(({ start, end }) => text.slice(start, end).trim())
    .filter(Boolean);
}
