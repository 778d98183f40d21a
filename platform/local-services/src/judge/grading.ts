import { mayBeOrdinal } from "@kyr/node-kit/prose.ts";
import { wordsOf } from "../text/words.ts";
import { speaksAgainst } from "./contradictions.ts";
import { readPassages, withoutCell } from "./passages.ts";
import { statementsOf, withoutNumber } from "./statements.ts";
import { tokensOf } from "./tokens.ts";

/*
 * The judge only compares words. Its rule:
 *
 * 1. A quotation is supported: each sentence of the claim, or each of its clauses, is a sentence of the passages,
 *    however its numbers are written. A sentence that says something only together with others doesn't count, such
 *    as an item below "If the rent is late:".
 * 2. A passage speaks against a claim that repeats one of its sentences with one other figure, or with or without
 *    a "not", unless that figure, or the sentence as the claim has it, stands elsewhere in the passage.
 * 3. The claim may leave out what the sentence has in brackets, but no figure, and nothing right behind one.
 * 4. The row of a table is quoted like a sentence. A cell alone is supported only in quotation marks, as another one
 *    may say "rejected". For 2, each cell is a sentence, too, whatever order the claim has its words in: the names
 *    that the row begins with, the heading above, and the cell.
 * 5. A figure in another scale, a rounded one and a date without its year are no other figures.
 * 6. All else is unclear, and so is what several passages are cited for: it may be worked out from them.
 */

/** The three answers. */
const YES = 0.95;
const CANNOT_TELL = 0.4;
const NO = 0.05;

/** The fewest words that a clause of a claim needs to be matched on its own. */
const SHORTEST_STATEMENT = 3;
/** The fewest characters of a quotation that may end in "…". A shorter one often lacks a condition. */
const SHORTEST_CUT = 200;
/** A longer claim is not compared, in characters. */
const LONGEST_CLAIM = 5000;

/** How likely it is that the passages state what a claim states. */
export function support(claim: string, passages: readonly string[]): number {
  if (claim.length > LONGEST_CLAIM) return CANNOT_TELL;
  // One that opens with "…" may lack a date.
  if (!claim.startsWith("…") && isStated(claim, passages)) return YES;
  // From several passages, a claim may be put together or worked out.
  const [passage, another] = passages;
  return passage && !another && speaksAgainst(passage, claim) ? NO : CANNOT_TELL;
}

/** How likely it is that a passage has something that a claim relies on. */
export function relevance(claim: string, passage: string): number {
  if (claim.length > LONGEST_CLAIM) return CANNOT_TELL;
  return [claim, ...clausesOf(claim)].some((part) => isStated(part, [passage])) ? YES : CANNOT_TELL;
}

/** How a sentence begins that restricts the one before it: "This does not apply to the garage." */
const TAKES_BACK =
  /^(?:(?:However|But|Except|Jedoch|Allerdings)\b|(?:This|That|These|It|They|Dies|Das|Diese|Es|Sie)\s.*(?:\b(?:not|cannot|only|unless|except|nicht|nur|außer)\b|n['’]t\b))/;

const ENDS_QUOTATION = /["“”»]\P{L}*$/u;

/** Whether each sentence of a claim, or else each of its clauses, is one of the passages' sentences. */
function isStated(claim: string, passages: readonly string[]): boolean {
  const { sentences: all, language } = readPassages(
    ENDS_QUOTATION.test(claim) ? passages : passages.map(withoutCell),
  );
  const sentences = all.filter((_, at) => !TAKES_BACK.test(all[at + 1] ?? ""));
  const read = (sentence: string) =>
    tokensOf(sentence, language).concat(IS_CUT.test(sentence) ? "…" : []);
  const written = sentences.map(read);
  const unnumbered = sentences.flatMap(withoutNumber).map(read);
  const isAmong = (said: readonly string[][], part: string) => {
    const tokens = tokensOf(part, language);
    const isCutOff = part.length >= SHORTEST_CUT && /…\P{L}*$/u.test(part);
    return said.some((one) => areEqual(tokens, isCutOff ? one.slice(0, tokens.length) : one));
  };
  const isFound = (part: string) => isAmong(written, part) || isAmong(unnumbered, part);
  // A claim keeps a list's "2." if its own few words don't tell whether that is "the second".
  const isItemFound = (part: string) =>
    /^\d+\.\s/.test(part) &&
    !mayBeOrdinal(part, language) &&
    withoutNumber(part).some((item) => isAmong(written, item));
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

/** A passage that ends so leaves something out, perhaps a condition. */
const IS_CUT = /(?:…|\.{3})["'”’»)\]]*\s*$/;

function areEqual(one: readonly string[], other: readonly string[]): boolean {
  return one.length > 0 && one.length === other.length && one.every((it, at) => it === other[at]);
}

function clausesOf(claim: string): string[] {
  return claim.split(/;\s|,?\s(?:and|und)\s(?=(?:the|der|die|das)\s)/i);
}
