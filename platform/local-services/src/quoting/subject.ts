import { synonymsOf } from "../text/synonyms.ts";
import { keywordsOf, stemOf, subjectsOf } from "../text/words.ts";
import { intentOf, isFollowUp } from "./intent.ts";
import type { Passage } from "./passages.ts";
import type { Topic } from "./ranking.ts";
import type { Turn } from "./turn.ts";

/** What a question is about, taken from its words and, where it goes on, from the ones before. */
export interface Subject extends Topic {
  /** The words to search for, as they were written. */
  keywords: string[];
  /** The person wants further passages about what was asked before. */
  isMore: boolean;
  /** How much a quote is still worth, from 0 to 1, that the person has read before. */
  repeatWorth: number;
}

/** More than a question has; a pasted text would make the search useless. */
const MOST_WORDS = 12;

/** Words by which people ask, and not what they ask about. */
const ASKING = new Set(
  `say says said tell tells show find look search give explain describe mention mentions mentioned
  know need want like see read check list quote quotes passage passages document documents file files
  pdf docx txt page pages text anything something information details question answer long often happen
  happens much many number kind exactly thing things there's what's who's where's`.split(/\s+/),
);

/** The facts that a kind of question asks for, by the look of them. */
const FACTS: readonly (readonly [RegExp, RegExp])[] = [
  [
    /\bhow long\b|\bnotice period\b|\bhow often\b/i,
    /\b(?:days?|weeks?|months?|years?|hours?|minutes?|daily|weekly|monthly|annually|yearly)\b/i,
  ],
  [
    /\bwhen\b|\b(?:what|which) (?:date|day|year)\b|\bdeadline\b|\bdue\b/i,
    /\b(?:\d{4}|\d{1,2}(?:st|nd|rd|th)?|first|last|january|february|march|april|june|july|august|september|october|november|december|days?|weeks?|months?)\b/i,
  ],
  [
    /\bhow (?:much|high|expensive)\b|\b(?:cost|price|fee|amount|salary|deposit)\b/i,
    /[€$£¥]|\b(?:eur|usd|gbp|chf|euros?|dollars?|pounds?|percent)\b|%|\d{3}/i,
  ],
  [/\b(?:tele)?phone\b|\bcall\b/i, /\d{2,}[\d /-]{5,}\d/],
  [/\be-?mail\b/i, /@/],
  [/\bhow many\b/i, /\d|\b(?:one|two|three|four|five|six|seven|eight|nine|ten)\b/i],
  [
    /\bwho(?:m|se)?\b/i,
    /\b(?!(?:The|This|That|Each|Either|Any|All|No)\b)\p{Lu}\p{Ll}+ (?:\p{Lu}\. ?)?\p{Lu}\p{Ll}+/u,
  ],
];

export function subjectOf({ request, earlier }: Turn): Subject {
  const isMore = intentOf(request.text) === "more";
  const weights = wordWeights([request, ...earlier].map(({ text }) => text));
  const asked = isMore ? earlier.find(({ text }) => intentOf(text) === "question") : request;
  const fact = FACTS.find(([question]) => question.test(asked?.text ?? ""))?.[1];
  return {
    keywords: [...weights.keys()],
    weights: new Map([...weights].map(([word, weight]) => [stemOf(word), weight])),
    isMore,
    repeatWorth: isMore ? 0 : repeatWorth(request.text),
    ...(fact && { fact }),
  };
}

/**
 * The words that the latest of some messages is about, with how much each counts. A message that goes
 * on from an earlier one takes over its words, and relies on them the more the fewer it has itself.
 */
function wordWeights([text, ...earlier]: readonly string[]): Map<string, number> {
  if (text === undefined) return new Map();
  const intent = intentOf(text);
  if (intent !== "question" && intent !== "more") return wordWeights(earlier);
  const own = intent === "more" ? [] : topicWords(text);
  const inherited =
    own.length === 0 || isFollowUp(text) ? wordWeights(earlier) : new Map<string, number>();
  const share = own.length === 0 ? 1 : own.length === 1 ? 0.6 : 0.25;
  return new Map([
    ...own.map((word) => [word, 1] as const),
    ...[...inherited]
      .filter(([word, weight]) => !own.includes(word) && weight * share > 0.1)
      .map(([word, weight]) => [word, weight * share] as const),
  ]);
}

/** "And how much is it?" asks for something new about the same thing. */
function repeatWorth(text: string): number {
  if (!isFollowUp(text)) return 1;
  return topicWords(text).length > 0 ? 0.9 : 0.5;
}

function topicWords(text: string): string[] {
  return keywordsOf(text)
    .filter((word) => !ASKING.has(word))
    .slice(0, MOST_WORDS);
}

/** Other words for what the question is about. */
export function otherWords({ keywords }: Subject): string[] {
  return [...new Set(keywords.flatMap((word) => synonymsOf(stemOf(word))))];
}

/** The stems of the question's words that none of the passages has. */
export function missingStems({ keywords }: Subject, passages: readonly Passage[]): string[] {
  const found = new Set(passages.flatMap(({ text }) => subjectsOf(text)));
  return keywords.map(stemOf).filter((stem) => !found.has(stem));
}
