import type { Token } from "./tokens.ts";

/** The most words that a left-out phrase may have. */
const LONGEST_PHRASE = 4;
const MOST_MODIFIERS = 2;
/** The most phrases in a row that may be left out, as in "signed (by Keller) (in Oslo) on 3 May". */
const MOST_PHRASES = 3;
/** The fewest words before an "and" that count as a clause rather than as part of a subject. */
const SHORTEST_CLAUSE = 3;

/**
 * Whether a claim is a sentence, or a plain shortening of it: its words appear in the sentence in
 * the same order, and the omitted parts can't change their meaning. Those parts may be another
 * clause, an aside, a prepositional phrase or an adjective, but never a qualifier. `isCutOff` is
 * for a claim that ends in an ellipsis, so the sentence may continue.
 */
export function isShortening(
  claim: readonly Token[],
  sentence: readonly Token[],
  isCutOff: boolean,
): boolean {
  const wanted = claim.filter(({ kind }) => kind !== "pause");
  // "May not smoke in the hall" doesn't say "may not smoke": a qualified clause must stay whole.
  const mayShorten = !wanted.some(isQualifier);
  const tried = new Set<number>();

  const matchesFrom = (word: number, at: number): boolean => {
    const state = word * (sentence.length + 1) + at;
    if (tried.has(state)) return false;
    tried.add(state);
    const next = wanted[word];
    if (!next) return isCutOff || mayEnd(sentence, at, mayShorten);
    if (isSame(next, sentence, at) && matchesFrom(word + 1, at + 1)) return true;
    if (next.kind === "article" && matchesFrom(word + 1, at)) return true;
    if (isFiller(sentence[at]) && matchesFrom(word, at + 1)) return true;
    if (!mayShorten || word === 0) return false;
    const keptLast = isSame(wanted[word - 1]!, sentence, at - 1);
    return keptLast && gapEnds(sentence, at).some((end) => matchesFrom(word, end));
  };

  return (
    wanted.some(({ kind }) => kind !== "article") &&
    sentence.some((_, at) => mayStart(sentence, at) && matchesFrom(0, at))
  );
}

const isQualifier = ({ kind }: Token) => kind === "qualifier";

function isSame(word: Token, sentence: readonly Token[], at: number): boolean {
  const token = sentence[at];
  if (!token) return false;
  if (word.text === token.text || (word.kind === "article" && token.kind === "article"))
    return true;
  return sentence[at - 1]?.text === "shall" && word.text === `${token.text}s`;
}

function isFiller(token: Token | undefined): boolean {
  return token?.kind === "article" || token?.kind === "pause" || token?.text === "shall";
}

/** Whether a clause begins here that nothing before it qualifies. */
function mayStart(sentence: readonly Token[], at: number): boolean {
  const before = sentence.slice(0, at);
  const head = before.slice(before.findLastIndex(({ text }) => text === ";") + 1);
  const last = head.at(-1);
  if (head.some(isQualifier)) return false;
  if (!last || last.kind === "pause") return true;
  const words = head.filter(({ kind }) => kind !== "article");
  return last.kind === "conjunction" && words.length > SHORTEST_CLAUSE;
}

/** Whether the rest of the sentence can go: a further clause, or phrases that qualify nothing. */
function mayEnd(sentence: readonly Token[], at: number, mayShorten: boolean): boolean {
  const rest = sentence.slice(at);
  const clauseEnd = rest.findIndex(
    ({ text }, index) => text === ";" || (text === "," && rest[index + 1]?.text === "and"),
  );
  const tail = clauseEnd < 0 ? rest : rest.slice(0, clauseEnd);
  const [first, second] = tail;
  if (!first || tail.every(({ kind }) => kind === "pause")) return true;
  if (!mayShorten || tail.some(isQualifier)) return false;
  const cutsRange = sentence[at - 1]?.kind === "number" && second?.kind === "number";
  return !cutsRange && ["pause", "preposition", "conjunction", "article"].includes(first.kind);
}

/** The positions at which matching may resume when the words from `at` on are omitted. */
function gapEnds(sentence: readonly Token[], at: number): number[] {
  const [previous, first] = [sentence[at - 1], sentence[at]];
  if (!previous || !first) return [];
  if (first.text === "(" || first.text === ",") return asideEnd(sentence, at);
  if (first.kind === "preposition" && previous.kind === "content") return phraseEnds(sentence, at);
  const leadsToNoun =
    ["article", "preposition", "number"].includes(previous.kind) || /'s?$/.test(previous.text);
  if (!leadsToNoun) return [];
  const nouns = runLength(sentence, at, ["content"], MOST_MODIFIERS + 1);
  return Array.from({ length: Math.max(0, nouns - 1) }, (_, index) => at + index + 1);
}

/** Words that begin an aside which only describes. Others, such as "asked", may be a condition. */
const DESCRIBING = /^(?:which|who|founded|based|located|born|registered|named|called)$/;

/** The end of what stands in brackets, or between two commas behind a word that describes. */
function asideEnd(sentence: readonly Token[], at: number): number[] {
  const isBracket = sentence[at]?.text === "(";
  const opening = sentence[at + 1];
  if (!isBracket && opening?.kind !== "article" && !DESCRIBING.test(opening?.text ?? "")) return [];
  const close = isBracket ? ")" : ",";
  const end = sentence.findIndex(({ text }, index) => index > at && text === close);
  return end < 0 || sentence.slice(at, end).some(isQualifier) ? [] : [end + 1];
}

/**
 * The places where a phrase such as "for the flat" can end. Phrases that follow it may go too, but only
 * before a date or an amount: in "fined by the court for fraud by Keller", the last one belongs to the
 * fraud.
 */
function phraseEnds(sentence: readonly Token[], at: number, most = MOST_PHRASES): number[] {
  const start = at + 1 + runLength(sentence, at + 1, ["article"], 1);
  const length = runLength(sentence, start, ["content", "number"], LONGEST_PHRASE);
  const ends = Array.from({ length }, (_, index) => start + index + 1).filter(
    // A number is never parted from its unit.
    (end) => ![sentence[end - 1], sentence[end]].some(isNumber) || end === start + length,
  );
  const last = start + length;
  const isFollowed = length > 0 && most > 1 && sentence[last]?.kind === "preposition";
  if (!isFollowed) return ends;
  const further = phraseEnds(sentence, last, most - 1);
  return [...ends, ...further.filter((end) => isNumber(sentence[end + 1]))];
}

const isNumber = (token: Token | undefined) => token?.kind === "number";

function runLength(sentence: readonly Token[], at: number, kinds: string[], most: number): number {
  let length = 0;
  while (length < most && kinds.includes(sentence[at + length]?.kind ?? "")) length += 1;
  return length;
}
