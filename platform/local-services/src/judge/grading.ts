import { readingsOf } from "@kyr/node-kit/broken-words.ts";
import { type Language, languageOf, opensWithFigure, REFERENCES } from "@kyr/node-kit/prose.ts";
import { haveSynonym } from "../text/synonyms.ts";
import {
  BLOCK_MARKER,
  sentencesOf,
  subjectsOf,
  withoutWordMarkup,
  wordsOf,
} from "../text/words.ts";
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
/** A longer claim is not compared, in characters. */
const LONGEST_CLAIM = 5000;

/** Passages as they are compared with a claim. Their language decides how numbers are read. */
interface ReadPassages {
  sentences: readonly string[][];
  language: Language | undefined;
}

/** How likely it is that the passages state what a claim states. */
export function support(claim: string, passages: readonly string[]): number {
  if (claim.length > LONGEST_CLAIM) return CANNOT_TELL;
  const read = readPassages(passages);
  if (isStated(claim, read)) return YES;
  const text = passages.join("\n");
  const isRefuted = isUnrelated(claim, text) || hasOtherFigure(claim, text);
  return isRefuted || isNegated(tokensOf(claim, read.language), read) ? NO : CANNOT_TELL;
}

/** How likely it is that one of several passages has something that a claim relies on. */
export function relevance(claim: string, passage: string): number {
  if (claim.length > LONGEST_CLAIM) return CANNOT_TELL;
  const read = readPassages([passage]);
  const clauses = clausesOf(claim);
  if ([claim, ...clauses].some((part) => isStated(part, read))) return YES;
  return clauses.every((clause) => isUnrelated(clause, passage)) ? NO : CANNOT_TELL;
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
  const isStatement = (clause: string) => wordsOf(clause).length >= SHORTEST_STATEMENT;
  const parts = statementsOf(claim.replace(/^[“"]/, ""));
  return (
    parts.length > 0 &&
    parts.every(
      (part) => isFound(part) || clausesOf(part).every((one) => isStatement(one) && isFound(one)),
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
const LINK_TARGET = /(?<=\])\([^)\s(]*\)/g;

/** Reads each of the passages' sentences, without Word markup and Markdown link targets. */
function readPassages(passages: readonly string[]): ReadPassages {
  const texts = passages.map((passage) =>
    withoutWordMarkup(passage.split(CHANGE_LIST, 1)[0]!.replace(STRUCK_OUT, " ")).replace(
      LINK_TARGET,
      "",
    ),
  );
  const language = languageOf(texts.join("\n"));
  const sentences = texts
    .flatMap(readingsOf)
    .flatMap(statementsOf)
    .flatMap((sentence) => [sentence, ...withoutNumber(sentence)])
    .map((sentence) => tokensOf(sentence, language));
  return { sentences, language };
}

/** A line break ends a statement only at an empty line, a heading, a list item or a table's row. */
const BLOCK_START = /^\s*(?:$|\||#|\d{1,9}[.)]\s)/;

const startsBlock = (line: string) =>
  BLOCK_MARKER.test(line) || (BLOCK_START.test(line) && !opensWithFigure(line));

/** An item in small letters right below an unfinished line, as in "may sublet\n1. with consent". */
const goesOnFrom = (above: string, line: string) =>
  /^\s*(?:[-+*•]|\d{1,9}[.)])\s+\p{Ll}/u.test(line) &&
  /[^\s.:;!?]\s*$/.test(above) &&
  !startsBlock(above);

function statementsOf(text: string): string[] {
  const blocks: string[][] = [];
  let above = "";
  for (const line of text.split("\n")) {
    const isNew = startsBlock(line) && !goesOnFrom(above, line);
    if (isNew || blocks.length === 0 || above.startsWith("#")) blocks.push([line]);
    else blocks.at(-1)!.push(line);
    above = line;
  }
  return blocks
    .flatMap((lines) => sentencesOf(lines.join(" ").replace(/\s+/g, " ")))
    .map((sentence) => sentence.replace(BLOCK_MARKER, ""))
    .filter((sentence) => wordsOf(sentence).length > 0);
}

/** A sentence without the number of its clause, which a claim need not repeat. A day stays. */
function withoutNumber(sentence: string): string[] {
  const rest = sentence.replace(CLAUSE_NUMBER, "");
  return rest === sentence || opensWithFigure(sentence) ? [] : [rest];
}

const CLAUSE_NUMBER =
  /^\s*(?:\d{1,4}(?:\.\d{1,4}){1,5}\.?|\d{1,4}[.)]|\((?:\d{1,4}|[ivx]{1,5}|[A-Za-z])\))\s+/;

function isUnrelated(claim: string, text: string): boolean {
  const given = new Set(subjectsOf(withoutWordMarkup(text)));
  const wanted = [...new Set(subjectsOf(claim))];
  const found = wanted.filter((stem) => given.has(stem) || haveSynonym(given, stem));
  return wanted.length > 0 && found.length / wanted.length <= UNRELATED;
}

/** Whether the text has figures and the claim has one that is not among them, however they are read. */
function hasOtherFigure(claim: string, text: string): boolean {
  const given = new Set(figuresIn(text).flat());
  const isGiven = (readings: readonly string[]) => readings.some((figure) => given.has(figure));
  return given.size > 0 && !figuresIn(withoutNumber(claim)[0] ?? claim).every(isGiven);
}

/**
 * Each figure of a text with its readings, without the zeros that don't count. References such as
 * "Section 4" give a location, which the passage need not repeat.
 */
function figuresIn(text: string): string[][] {
  const plain = text.replace(REFERENCES, "");
  const [first, second] = (["en", "de"] as const).map((language) =>
    wordsOf(plain, language).filter((word) => /^\d/.test(word)),
  );
  return first!.map((figure, index) => [figure, second![index] ?? figure].map(withoutIdleZeros));
}

function withoutIdleZeros(figure: string): string {
  const short = figure.replace(/^0+(?=\d)/, "");
  return short.includes(".") ? short.replace(/(?<!0)0+$/, "").replace(/\.$/, "") : short;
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
