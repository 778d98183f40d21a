import type { Token } from "./tokens.ts";

/** A word of a sentence, with the articles and pauses before it. */
interface Word extends Token {
  pauses: string;
  hasArticle: boolean;
}

interface ShorteningOptions {
  /** The claim ends in an ellipsis, so the sentence may continue. */
  isCutOff: boolean;
  /** Whether the language is one in which conditions are recognised. */
  mayShorten: boolean;
}

/** Words that a reader of a contract supplies: "the (monthly) rent", "900 euros (a month)". */
const SELF_EVIDENT = /^(?:month|monthly|written)$/;

/** What a phrase names that a reader supplies, too: "the deposit (for the flat)". */
const BELONGINGS = /^(?:all|month|flat|apartment|premises|parties|wohnung|parteien|monatsende)$/;

/** Words with which a later clause comes back to what an earlier one says, often to limit it. */
const REFERRING =
  /^(?:this|that|these|those|it|its|he|him|his|she|her|they|them|their|then|apply|applies|es|er|ihm|ihn|sie|ihr|ihnen|dies|diese[mnrs]?|dann|danach|davon|gilt|gelten)$/;

/** The fewest words before an "and" that count as a clause rather than as part of a subject. */
const SHORTEST_CLAUSE = 3;

/** Words that begin an aside which only describes. Others, such as "asked", may be a condition. */
const DESCRIBING = /^(?:which|who|founded|based|located|born|registered|named|called)$/;

/** Prepositions of phrases that only name what something belongs to, not where or when it holds. */
const BELONGING = /^(?:for|of|between|zum)$/;

/** Words with which a sentence permits something or makes somebody liable, mostly within limits. */
const PERMITTING =
  /^(?:may|can|could|might|entitled|allowed|permitted|authori[sz]ed|free|liable|responsible|right|darf|dürfen|kann|können|berechtigt|erlaubt|gestattet|haftet|haften|recht)$/;

/**
 * Whether a claim is a sentence, or a plain shortening of it: its words appear in the sentence in the
 * same order, and nothing is omitted but what is known not to matter: another clause, a description,
 * a person who did something, or a self-evident word.
 */
export function isShortening(
  claim: readonly Token[],
  sentence: readonly Token[],
  { isCutOff, mayShorten }: ShorteningOptions,
): boolean {
  const wanted = wordsIn(claim);
  const words = wordsIn(sentence);
  if (!wanted.some(({ kind }) => kind !== "other")) return false;
  // "May not smoke in the hall" doesn't say "may not smoke": a qualified clause must stay whole.
  const mayOmit = mayShorten && !wanted.some(isQualifier);
  const isPermission = wanted.some(
    ({ text }, at) => PERMITTING.test(text) && !(text === "may" && isMonth(wanted, at)),
  );
  const lastCondition = words.findLastIndex(
    ({ kind, text }) => kind === "condition" || REFERRING.test(text),
  );
  const lastPreposition = words.findLastIndex(({ kind }) => kind === "preposition");

  const mayEnd = (at: number): boolean => {
    const next = words[at];
    if (isCutOff || !next) return true;
    if (!mayShorten || lastCondition >= at) return false;
    if (next.pauses.includes(";")) return next.kind !== "preposition";
    if (!mayOmit || isPermission || next.kind !== "conjunction") return false;
    // In "free of interest and fees in the first year", the end belongs to both.
    const following = words[at + 1];
    const isClause = following?.hasArticle || /^(?:content|other)$/.test(following?.kind ?? "");
    return isClause && lastPreposition < at;
  };

  const starts = clauseStarts(words, mayShorten);
  /** How many of the claim's words can have been found before a position. */
  const reached = new Map<number, Set<number>>();
  const reach = (at: number, count: number) => {
    reached.set(at, (reached.get(at) ?? new Set()).add(count));
  };
  for (let at = 0; at <= words.length; at++) {
    const word = words[at];
    if (starts.has(at)) reach(at, 0);
    for (const count of reached.get(at) ?? []) {
      if (count === wanted.length && mayEnd(at)) return true;
      if (!word) continue;
      if (wanted[count]?.text === word.text) reach(at + 1, count + 1);
      // "4 %" may be meant for a month or a year.
      if (!mayOmit || words[at - 1]?.text === "%") continue;
      if (count === wanted.length && isPermission) continue;
      if (SELF_EVIDENT.test(word.text)) reach(at + 1, count);
      else if (count > 0 && !isPermission) reach(endOfOmission(words, at), count);
    }
    reached.delete(at);
  }
  return false;
}

/** Whether the "may" at a position is that of "3 May" or "May 2027". */
function isMonth(words: readonly Word[], at: number): boolean {
  return [words[at - 1], words[at + 1]].some((word) => word?.kind === "number");
}

const isQualifier = ({ kind }: Token) => kind === "condition" || kind === "negation";

/** The words without articles and pauses; "shall pay" becomes "pays". */
function wordsIn(tokens: readonly Token[]): Word[] {
  const words: Word[] = [];
  let [pauses, hasArticle, isObliged] = ["", false, false];
  for (const [at, token] of tokens.entries()) {
    // "This lease" is the lease, but "this ends" is more than that.
    const isPronoun = token.text === "this" && tokens[at + 1]?.kind !== "content";
    if (token.kind === "pause") pauses += token.text;
    else if (token.kind === "article" && !isPronoun) hasArticle = true;
    else if (token.text === "shall") isObliged = true;
    else {
      const text = isObliged && token.kind === "content" ? `${token.text}s` : token.text;
      words.push({ ...token, text, pauses, hasArticle });
      [pauses, hasArticle, isObliged] = ["", false, false];
    }
  }
  return words;
}

/** Where a clause begins that nothing before it qualifies. */
function clauseStarts(words: readonly Word[], knowsClauses: boolean): ReadonlySet<number> {
  const starts = new Set<number>();
  let start = 0;
  let isQualified = false;
  for (const [at, word] of words.entries()) {
    if (at === 0 || (knowsClauses && word.pauses.includes(";") && !isQualified)) {
      starts.add(at);
      start = at;
      // "In an emergency, the landlord may enter" begins with its condition.
      isQualified = !word.hasArticle && word.kind !== "content";
    }
    const isJoined = words[at - 1]?.kind === "conjunction" && word.hasArticle;
    if (isJoined && knowsClauses && !isQualified && at - start > SHORTEST_CLAUSE) starts.add(at);
    isQualified ||= isQualifier(word);
  }
  return starts;
}

/** The most words that an omission may have. */
const LONGEST_OMISSION = 8;

/** The end of the phrase or aside that may be omitted from here on; the same position if none. */
function endOfOmission(words: readonly Word[], at: number): number {
  const next = words.slice(at, at + LONGEST_OMISSION + 1);
  const [first, second] = next;
  if (!first) return at;
  if (BELONGING.test(first.text) && BELONGINGS.test(second?.text ?? "")) return at + 2;
  if (first.text === "heating" && second?.text === "included") return at + 2;
  if (first.text === "by") return at + lengthOfNames(next);
  if (first.pauses.endsWith("(")) return isDesignation(words, at) ? words.length : at;
  if (first.pauses !== "," || !(first.hasArticle || DESCRIBING.test(first.text))) return at;
  const length = next.findIndex(({ pauses }, index) => index > 0 && pauses.includes(","));
  return length < 0 || next.slice(0, length).some(isQualifier) ? at : at + length;
}

/** Whether a sentence ends in a designation such as "(grade S235)", which is not that of an amount. */
function isDesignation(words: readonly Word[], at: number): boolean {
  const rest = words.slice(at, at + LONGEST_OMISSION);
  const isAfterAmount = words.slice(Math.max(0, at - 2), at).some(isNumber);
  const isPlain = rest.every((word) => word.kind === "content" || isNumber(word));
  return !isAfterAmount && isPlain && rest.some(isNumber) && at + rest.length === words.length;
}

const isNumber = ({ kind }: Token) => kind === "number";

/** The length of "by Marta Keane in Galway"; 0 when no name follows the "by". */
function lengthOfNames([, ...words]: readonly Word[]): number {
  const end = words.findIndex(({ isName, text }) => !isName && text !== "in");
  const names = end < 0 ? words : words.slice(0, end);
  return names[0]?.isName && names.at(-1)?.isName ? names.length + 1 : 0;
}
