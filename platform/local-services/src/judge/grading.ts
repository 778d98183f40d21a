import { readingsOf } from "@kyr/node-kit/broken-words.ts";
import { type Language, languageOf, mayBeOrdinal } from "@kyr/node-kit/prose.ts";
import { wordsOf } from "../text/words.ts";
import { isUnrelated, readText, speaksAgainst } from "./contradictions.ts";
import {
  COLUMN_BORDER,
  currentText,
  independentStatementsOf,
  statementsOf,
  withoutNumber,
} from "./statements.ts";
import { tokensOf } from "./tokens.ts";

/** The judge only compares words, so it gives one of three fixed answers. */
const YES = 0.95;
const CANNOT_TELL = 0.4;
const NO = 0.05;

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
  const text = readText(passages);
  // A table may compare an old clause with its opposite.
  const isOpposite = !text.isTable && isNegated(tokensOf(claim, read.language), read);
  return isOpposite || speaksAgainst(text, claim) ? NO : CANNOT_TELL;
}

/** How likely it is that one of these passages has something that a claim relies on. */
export function relevance(claim: string, passage: string, passages: readonly string[]): number {
  if (claim.length > LONGEST_CLAIM) return CANNOT_TELL;
  const read = readPassages([passage]);
  const clauses = clausesOf(claim);
  if ([claim, ...clauses].some((part) => isStated(part, read))) return YES;
  return isUnrelated(claim, readText([passage]), readText(passages)) ? NO : CANNOT_TELL;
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

/** The first row of a table. It only says what the figures below it are. */
const HEADINGS = /^(?=[^\n]*\n[^\n]*\s\|)[^\n]*\s\|[^\n]*\n/;
const LINK_TARGET = /(?<=\])\([^)\s(]*\)/g;

/** Reads each of the passages' sentences, without Word markup and Markdown link targets. */
function readPassages(passages: readonly string[]): ReadPassages {
  const texts = passages.map((passage) => {
    const current = currentText(passage.split(CHANGE_LIST, 1)[0]!);
    const text = current.replace(LINK_TARGET, "").replace(HEADINGS, "");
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
