import { readingsOf } from "@kyr/node-kit/broken-words.ts";
import { type Language, languageOf, mayBeOrdinal, sentenceSpans } from "@kyr/node-kit/prose.ts";
import { spelledFigures } from "../text/numbers.ts";
import { haveSynonym } from "../text/synonyms.ts";
import { isAmount, subjectsOf, withoutWordMarkup, wordsOf } from "../text/words.ts";
import { datesInFigures, figuresIn } from "./figures.ts";
import {
  COLUMN_BORDER,
  independentStatementsOf,
  statementsOf,
  withoutNumber,
} from "./statements.ts";
import { areInRow } from "./table-figures.ts";
import { tokensOf } from "./tokens.ts";

/** The judge only compares words, so it gives one of three fixed answers. */
const YES = 0.95;
const CANNOT_TELL = 0.4;
const NO = 0.05;

/** A text with no more than this share of a claim's words is about something else. */
const UNRELATED = 1 / 3;
/** The fewest words that a clause of a claim needs to be matched on its own. */
const SHORTEST_STATEMENT = 3;
/** The fewest characters of a quotation that may end in "…". A shorter one often lacks a condition. */
const SHORTEST_CUT = 200;
/** A longer text that doesn't end a sentence probably goes on, on the next page, in characters. */
const LONGEST_LINE = 100;
/** A longer claim is not compared, in characters. */
const LONGEST_CLAIM = 5000;

/** Passages as they are compared with a claim. Their language decides how numbers are read. */
interface ReadPassages {
  sentences: readonly string[][];
  language: Language | undefined;
}

/** How likely it is that the passages state what a claim states. One that opens with "…" may lack a date. */
export function support(claim: string, passages: readonly string[]): number {
  if (claim.length > LONGEST_CLAIM) return CANNOT_TELL;
  const read = readPassages(passages);
  if (!claim.startsWith("…") && isStated(claim, read)) return YES;
  const text = passages.join("\n");
  const isRefuted = (part: string) => isUnrelated(part, text) || hasOtherFigure(part, text);
  if (isNegated(tokensOf(claim, read.language), read)) return NO;
  return isRefuted(claim) && isRefuted(afterUnsureEnd(claim)) ? NO : CANNOT_TELL;
}

/** A claim without a sentence that may have been taken for its start, as in "… Acme Ltd. Keller pays …". */
function afterUnsureEnd(claim: string): string {
  if (sentenceSpans(claim).length > 1) return claim;
  return claim.slice(sentenceSpans(claim, { endIfUnsure: true }).at(-1)?.start);
}

/** How likely it is that one of these passages has something that a claim relies on. */
export function relevance(claim: string, passage: string, passages: readonly string[]): number {
  if (claim.length > LONGEST_CLAIM) return CANNOT_TELL;
  const read = readPassages([passage]);
  const clauses = clausesOf(claim);
  if ([claim, ...clauses].some((part) => isStated(part, read))) return YES;
  const others = passages.filter((other) => other !== passage);
  const isNeeded = (clause: string) =>
    !isUnrelated(clause, passage) || addsFigure(clause, passage, others);
  return clauses.some(isNeeded) ? CANNOT_TELL : NO;
}

/** Whether a figure of a claim, such as a sum, comes from a table's row together with others, but from none alone. */
function addsFigure(claim: string, row: string, others: readonly string[]): boolean {
  if (!isRow(row)) return false;
  const inOthers = others.map((other) => areInRow(claim, other));
  const inAll = areInRow(claim, [row, ...others].join("\n"));
  return inAll.some((isThere, at) => isThere && !inOthers.some((found) => found[at]));
}

/** Whether each sentence of a claim, or else each of its clauses, is one of the sentences. */
function isStated(claim: string, { sentences, language }: ReadPassages): boolean {
  const isFound = (part: string) => {
    const tokens = tokensOf(part, language);
    const isCutOff = part.length >= SHORTEST_CUT && /…\P{L}*$/u.test(part);
    return sentences.some((sentence) =>
      areEqual(tokens, isCutOff ? sentence.slice(0, tokens.length) : sentence),
    );
  };
  // A claim keeps a list's "2." if its own few words don't tell whether that is "the second".
  const isItemFound = (part: string) =>
    /^\d+\.\s/.test(part) && !mayBeOrdinal(part, language) && withoutNumber(part).some(isFound);
  const isStatement = (clause: string) => wordsOf(clause).length >= SHORTEST_STATEMENT;
  const parts = statementsOf(claim);
  return (
    parts.length > 0 &&
    parts.every(
      (part) =>
        isFound(part) ||
        isItemFound(part) ||
        clausesOf(part).every((one) => isStatement(one) && isFound(one)),
    )
  );
}

function areEqual(one: readonly string[], other: readonly string[]): boolean {
  return one.length > 0 && one.length === other.length && one.every((it, at) => it === other[at]);
}

function clausesOf(claim: string): string[] {
  return claim.split(/;\s|,?\s(?:and|und)\s(?=(?:the|der|die|das)\s)/i);
}

/** What the app adds below a Word block about its tracked changes; it quotes deleted text. */
const CHANGE_LIST = "\n[This block has ";

const STRUCK_OUT = /~~(?=\S)[^~]+(?<=\S)~~/g;
/** The first row of a table. It only says what the figures below it are. */
const HEADINGS = /^(?=[^\n]*\n[^\n]*\s\|)[^\n]*\s\|[^\n]*\n/;
const LINK_TARGET = /(?<=\])\([^)\s(]*\)/g;

/** Reads each of the passages' sentences, without Word markup and Markdown link targets. */
function readPassages(passages: readonly string[]): ReadPassages {
  const texts = passages.map((passage) => {
    const current = passage.split(CHANGE_LIST, 1)[0]!.replace(STRUCK_OUT, " ");
    const text = withoutWordMarkup(current).replace(LINK_TARGET, "").replace(HEADINGS, "");
    const isLong = text.length > LONGEST_LINE && !COLUMN_BORDER.test(text);
    return isLong && /[\p{L}\d,]$/u.test(text) ? `${text} …` : text;
  });
  // One may go on with the one before it, as the items of a Word document's list do.
  const text = texts.join("\n\n");
  const language = languageOf(text);
  const sentences = readingsOf(text)
    .flatMap(independentStatementsOf)
    .flatMap((sentence) => [sentence, ...withoutNumber(sentence)])
    .map((sentence) => tokensOf(sentence, language).concat(IS_CUT.test(sentence) ? "…" : []));
  return { sentences, language };
}

/** A passage that ends so leaves something out, perhaps a condition. */
const IS_CUT = /(?:…|\.{3})["'”’»)\]]*\s*$/;

/** A label with its amount, which is the row of a table with two columns. */
const LABEL_AND_AMOUNT =
  /^\P{L}*\p{L}[^\n]{0,100}\s[^\s\p{L}]{0,9}\d[^\s\p{L}]{0,20}(?:\s?(?:\p{Sc}|[A-Z]{3}))?$/u;

const isRow = (text: string) => COLUMN_BORDER.test(text) || LABEL_AND_AMOUNT.test(text);

/** In words. A shorter cell of a table may end in a full stop, as "Rossi & Co." does. */
const SHORTEST_SENTENCE = 7;

/** Whether a table's row has a sentence, as in the tables of contracts. */
function hasSentence(row: string): boolean {
  return row
    .split(/[|\n]/)
    .map((cell) => cell.trim())
    .some((cell) => /[.!?]$/.test(cell) && wordsOf(cell).length >= SHORTEST_SENTENCE);
}

function isUnrelated(claim: string, text: string): boolean {
  const given = new Set(subjectsOf(withoutWordMarkup(text)));
  const wanted = [...new Set(subjectsOf(claim))];
  const found = wanted.filter((stem) => given.has(stem) || haveSynonym(given, stem));
  if (found.some(isAmount)) return false;
  if (!isRow(text)) return wanted.length > 0 && found.length / wanted.length <= UNRELATED;
  // The few words of a table's row may name a thing otherwise than the claim.
  const figures = areInRow(claim, text);
  if (figures.includes(true) || (figures.length === 0 && !hasSentence(text))) return false;
  return found.length / Math.min(wanted.length, given.size) <= UNRELATED;
}

/** Languages that between them read a figure in every way: "1.125", "1,125" and "1 125". */
const READINGS: readonly Language[] = ["en", "de", "fr"];

/** Whether the text has figures and the claim has one that is not among them, however they are read. */
function hasOtherFigure(claim: string, text: string): boolean {
  const stated = withoutNumber(claim)[0] ?? claim;
  if (isRow(text)) return areInRow(stated, text).includes(false);
  const given = new Set(READINGS.flatMap((language) => figuresIn(text, language)));
  if (given.size === 0) return false;
  for (const figure of [...datesInFigures(text), ...spelledFigures(text, languageOf(text))]) {
    given.add(figure);
  }
  return !READINGS.some((language) =>
    figuresIn(stated, language).every((figure) => given.has(figure)),
  );
}

/** Whether the claim is a sentence, except for a "not" that only one of them has. */
function isNegated(claim: readonly string[], { sentences }: ReadPassages): boolean {
  const affirmed = (tokens: readonly string[]) =>
    tokens.filter((token) => token !== "not" && token !== "nicht");
  const affirmedClaim = affirmed(claim);
  return sentences.some(
    (sentence) =>
      Math.abs(claim.length - sentence.length) === 1 && areEqual(affirmedClaim, affirmed(sentence)),
  );
}
