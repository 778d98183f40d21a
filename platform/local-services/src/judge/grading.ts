import { readingsOf } from "@kyr/node-kit/broken-words.ts";
import { haveSynonym } from "../text/synonyms.ts";
import { sentencesOf, subjectsOf, withoutWordMarkup, wordsOf } from "../text/words.ts";
import { isShortening } from "./shortening.ts";
import { type Token, tokensOf } from "./tokens.ts";

/** The judge only compares words, so it gives one of three fixed answers. */
const YES = 0.95;
const CANNOT_TELL = 0.4;
const NO = 0.05;

/** A text with no more than this share of a claim's words is about something else. */
const UNRELATED = 1 / 3;
/** The fewest words that a clause of a claim needs to be matched on its own. */
const SHORTEST_STATEMENT = 3;

/** How likely it is that the passages state what a claim states. */
export function support(claim: string, passages: readonly string[]): number {
  const sentences = passages.flatMap(tokenizePassage);
  if (isStated(claim, sentences)) return YES;
  const text = passages.join("\n");
  const isRefuted = isUnrelated(claim, text) || hasOtherFigure(claim, text);
  return isRefuted || isNegated(tokensOf(claim), sentences) ? NO : CANNOT_TELL;
}

/** How likely it is that one of several passages has something that a claim relies on. */
export function relevance(claim: string, passage: string): number {
  const sentences = tokenizePassage(passage);
  const clauses = clausesOf(claim);
  if ([claim, ...clauses].some((part) => isStated(part, sentences))) return YES;
  return clauses.every((clause) => isUnrelated(clause, passage)) ? NO : CANNOT_TELL;
}

/** Whether each of a claim's sentences, or else each of its clauses, stands in a sentence. */
function isStated(claim: string, sentences: readonly Token[][]): boolean {
  const isFound = (part: string) => {
    const tokens = tokensOf(part);
    const isCutOff = /…\W*$/.test(part);
    return sentences.some((sentence) => isShortening(tokens, sentence, isCutOff));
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

function clausesOf(claim: string): string[] {
  return claim.split(/;\s|,?\s(?:and|und)\s(?=(?:the|der|die|das)\s)/i);
}

/** What the app adds below a Word block about its tracked changes; it quotes deleted text. */
const CHANGE_LIST = /\n\[This block has [\s\S]*$/;

const LINK_TARGET = /(?<=\])\([^)\s]*\)/g;

/** The tokens of each of a passage's sentences, without Word markup and Markdown link targets. */
function tokenizePassage(passage: string): Token[][] {
  const text = withoutWordMarkup(passage.replace(CHANGE_LIST, "")).replace(LINK_TARGET, "");
  return readingsOf(text).flatMap(statementsOf).map(tokensOf);
}

/** A line break ends a statement only at an empty line, a heading, a list item or a table's row. */
const BLOCK_BREAK = /\n\s*\n|\n(?=\s*(?:[-*+>•|]\s|#|\d+[.)]\s))|(?<=^#.*)\n/m;
const LEADING_MARKER = /^\s*(?:[-*+>•]|#+|\d+(?:\.\d+)+|\d+[.)])\s+(?=\P{Ll})/u;

function statementsOf(text: string): string[] {
  return text
    .split(BLOCK_BREAK)
    .flatMap((block) => sentencesOf(block.replace(/\s+/g, " ")))
    .map((sentence) => sentence.replace(LEADING_MARKER, ""))
    .filter((sentence) => wordsOf(sentence).length > 0);
}

function isUnrelated(claim: string, text: string): boolean {
  const given = new Set(subjectsOf(withoutWordMarkup(text)));
  const wanted = [...new Set(subjectsOf(claim))];
  const found = wanted.filter((stem) => given.has(stem) || haveSynonym(given, stem));
  return wanted.length > 0 && found.length / wanted.length <= UNRELATED;
}

/**
 * Matches a reference such as "Section 4", which gives a location that the passage need not repeat.
 */
const REFERENCE =
  /(?:\b(?:sections?|clauses?|articles?|art\.|paragraphs?|pages?|chapters?|no\.)|§)\s*\d[\d.]*/gi;

/** Whether the text has figures and the claim has one that is not among them. */
function hasOtherFigure(claim: string, text: string): boolean {
  const given = figuresIn(text);
  return given.length > 0 && figuresIn(claim).some((figure) => !given.includes(figure));
}

function figuresIn(text: string): string[] {
  return wordsOf(text.replace(REFERENCE, "")).filter((word) => /^\d/.test(word));
}

/** Whether the claim contains a whole sentence, except for a "not" that only one of them has. */
function isNegated(claim: readonly Token[], sentences: readonly Token[][]): boolean {
  const affirmed = (tokens: readonly Token[]) =>
    tokens.filter(({ text }) => text !== "not" && text !== "nicht");
  const negations = (tokens: readonly Token[]) => tokens.length - affirmed(tokens).length;
  return sentences.some(
    (sentence) =>
      negations(claim) + negations(sentence) === 1 &&
      isShortening(affirmed(sentence), affirmed(claim), false),
  );
}
