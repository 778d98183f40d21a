import { haveSynonym } from "../text/synonyms.ts";
import { sentencesOf, subjectsOf, wordsOf } from "../text/words.ts";
import { areOpposed } from "./opposites.ts";

/** The share of a claim's words that a passage needs to be as likely as not to support it. */
const SUPPORT_MIDDLE = 0.6;
/** The same for having anything at all that the claim relies on. */
const RELEVANCE_MIDDLE = 0.38;
const STEEPNESS = 14;

const VERBATIM = 0.98;

/** What is left of a probability when the passage says otherwise. */
const CONTRADICTED = 0.05;
/** The same when the claim gives a number and the passage none. */
const NUMBER_NOT_GIVEN = 0.15;

const AS_SYNONYM = 0.8;

/** A claim may take its words from a few sentences; each further one must add this share. */
const MOST_SENTENCES = 3;
const WORTH_ADDING = 0.12;

/** How likely it is that a text states what a claim states. */
export function support(claim: string, text: string): number {
  const source = withoutDeletions(claim, text);
  if (isVerbatim(claim, source)) return VERBATIM;
  const evidence = evidenceFor(claim, source);
  const probability = logistic(evidence.share - SUPPORT_MIDDLE);
  const [main = ""] = evidence.sentences;
  if (areOpposed(claim, main)) return probability * CONTRADICTED;
  return probability * numberAgreement(claim, evidence.sentences.join(" "));
}

/** How likely it is that a text has something that a claim relies on. */
export function relevance(claim: string, text: string): number {
  if (isVerbatim(claim, text)) return VERBATIM;
  return logistic(evidenceFor(claim, text).share - RELEVANCE_MIDDLE);
}

function logistic(distance: number): number {
  return 1 / (1 + Math.exp(-STEEPNESS * distance));
}

const DELETED = /\{--[\s\S]*?--\}/g;
const ABOUT_CHANGES = /\b(?:delet|remov|chang|struck|replac)/i;

/** Deleted text no longer says anything, unless the claim is about the deletion itself. */
function withoutDeletions(claim: string, text: string): string {
  return ABOUT_CHANGES.test(claim) ? text : text.replace(DELETED, "");
}

/** Whether the text has the claim's words in a row, and no "not" or "no" right in front of them. */
function isVerbatim(claim: string, text: string): boolean {
  const words = wordsOf(claim);
  const spoken = ` ${wordsOf(text).join(" ")} `;
  const start = spoken.indexOf(` ${words.join(" ")} `);
  return (
    words.length > 2 && start >= 0 && !/ (?:not?|never|kein\w*|nicht)$/.test(spoken.slice(0, start))
  );
}

interface Evidence {
  /** The sentences that have most of the claim's words, the best first. */
  sentences: string[];
  /** How much of the claim's words they have together, from 0 to 1. */
  share: number;
}

function evidenceFor(claim: string, text: string): Evidence {
  const evidence: Evidence = { sentences: [], share: 0 };
  const wanted = [...new Set(subjectsOf(claim))];
  if (wanted.length === 0) return evidence;
  const candidates = sentencesOf(text).map((sentence) => ({
    sentence,
    found: matches(wanted, sentence),
  }));
  let covered = wanted.map(() => 0);
  while (evidence.sentences.length < MOST_SENTENCES) {
    const together = candidates.map(({ sentence, found }) => {
      const both = covered.map((value, index) => Math.max(value, found[index] ?? 0));
      return { sentence, both, share: both.reduce((sum, value) => sum + value, 0) / wanted.length };
    });
    const [best] = together.toSorted((one, other) => other.share - one.share);
    if (!best || best.share - evidence.share < WORTH_ADDING) break;
    covered = best.both;
    evidence.share = best.share;
    evidence.sentences.push(best.sentence);
  }
  return evidence;
}

/** How well a sentence has each of the wanted stems. */
function matches(wanted: readonly string[], sentence: string): number[] {
  const own = new Set(subjectsOf(sentence));
  return wanted.map((stem) => {
    if (own.has(stem)) return 1;
    return haveSynonym(own, stem) ? AS_SYNONYM : 0;
  });
}

/** "Section 4" says where something stands, which the passage itself need not repeat. */
const REFERENCE =
  /(?:\b(?:sections?|clauses?|articles?|art\.|paragraphs?|pages?|chapters?|no\.)|§)\s*\d[\d.]*/gi;

/** What is left of a probability after a look at the numbers: 1 when the text has all of them. */
function numberAgreement(claim: string, text: string): number {
  const given = numbersIn(text);
  const missing = [...numbersIn(claim)].filter((number) => !given.has(number));
  if (missing.length === 0) return 1;
  return given.size > 0 ? CONTRADICTED : NUMBER_NOT_GIVEN;
}

function numbersIn(text: string): Set<string> {
  return new Set(wordsOf(text.replace(REFERENCE, "")).filter((word) => /^\d/.test(word)));
}
