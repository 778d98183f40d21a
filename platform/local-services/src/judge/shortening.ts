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

/** Words that a reader of a contract supplies: "the (monthly) rent", "the deposit (for the flat)". */
const SELF_EVIDENT = new Set(
  `all month monthly written flat apartment premises parties heating included
  wohnung parteien monatsende`.split(/\s+/),
);

/** The fewest words before an "and" that count as a clause rather than as part of a subject. */
const SHORTEST_CLAUSE = 3;

/** Words that begin an aside which only describes. Others, such as "asked", may be a condition. */
const DESCRIBING = /^(?:which|who|founded|based|located|born|registered|named|called)$/;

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
  const isPermission = wanted.some(({ text, isName }) => !isName && PERMITTING.test(text));
  const lastCondition = words.findLastIndex(({ kind }) => kind === "condition");

  const mayEnd = (at: number) => {
    const next = words[at];
    if (isCutOff || !next) return true;
    if (!mayShorten || lastCondition >= at) return false;
    if (next.pauses.includes(";")) return true;
    const following = words[at + 1];
    const startsClause = following?.hasArticle || /^(?:content|other)$/.test(following?.kind ?? "");
    return mayOmit && !isPermission && next.kind === "conjunction" && startsClause;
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
      if (!mayOmit || (count === wanted.length && isPermission)) continue;
      const end = count > 0 || SELF_EVIDENT.has(word.text) ? endOfOmission(words, at) : at;
      if (end > at) reach(end, count);
    }
    reached.delete(at);
  }
  return false;
}

const isQualifier = ({ kind }: Token) => kind === "condition" || kind === "negation";

/** The words without articles and pauses; "shall pay" becomes "pays". */
function wordsIn(tokens: readonly Token[]): Word[] {
  const words: Word[] = [];
  let [pauses, hasArticle, isObliged] = ["", false, false];
  for (const token of tokens) {
    if (token.kind === "pause") pauses += token.text;
    else if (token.kind === "article") hasArticle = true;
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
    if (at === 0 || (knowsClauses && /[;:]/.test(word.pauses) && !isQualified)) {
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

/** The end of what may be omitted from here on; the same position when that is nothing. */
function endOfOmission(words: readonly Word[], at: number): number {
  const next = words.slice(at, at + LONGEST_OMISSION + 1);
  const [first, second] = next;
  // "4 %" may be meant for a month or a year.
  if (!first || words[at - 1]?.text === "%") return at;
  if (SELF_EVIDENT.has(first.text)) return at + 1;
  if (first.kind === "preposition" && SELF_EVIDENT.has(second?.text ?? "")) return at + 2;
  if (first.text === "by") return at + lengthOfNames(next);
  // "900 euros (net)" is another amount than 900 euros.
  const isOfAmount = words.slice(Math.max(0, at - 2), at).some(({ kind }) => kind === "number");
  const isBracket = first.pauses.endsWith("(") && !isOfAmount;
  const isAside = first.pauses === "," && (first.hasArticle || DESCRIBING.test(first.text));
  if (!isBracket && !isAside) return at;
  const close = isBracket ? ")" : ",";
  const found = next.findIndex(({ pauses }, index) => index > 0 && pauses.includes(close));
  const length = found < 0 && isBracket && at + next.length === words.length ? next.length : found;
  const omitted = next.slice(0, Math.max(0, length));
  const isDescription = isBracket
    ? omitted.every(({ kind }) => kind === "content" || kind === "number")
    : !omitted.some(isQualifier);
  return isDescription ? at + omitted.length : at;
}

/** The length of "by Marta Keane in Galway"; 0 when no name follows the "by". */
function lengthOfNames([, ...words]: readonly Word[]): number {
  const end = words.findIndex(({ isName, text }) => !isName && text !== "in");
  const names = end < 0 ? words : words.slice(0, end);
  return names[0]?.isName && names.at(-1)?.isName ? names.length + 1 : 0;
}
