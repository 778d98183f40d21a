import { synonymsOf } from "../text/synonyms.ts";
import { keywordsOf, stemOf } from "../text/words.ts";
import { intentOf, isFollowUp } from "./intent.ts";
import type { Topic } from "./ranking.ts";
import type { Turn } from "./turn.ts";

/** What a question is about, taken from its words and, where it goes on, from the ones before. */
export interface Subject extends Topic {
  /** The words to search for, as they were written. */
  keywords: string[];
  /** The person wants further passages about what was asked before. */
  isMore: boolean;
  /** The question follows from the one before, so what was quoted then is no answer to it. */
  goesOn: boolean;
}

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
  [/\bwho(?:m|se)?\b/i, /\p{Lu}\p{Ll}+ (?:\p{Lu}\. ?)?\p{Lu}\p{Ll}+/u],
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
    goesOn: isMore || isFollowUp(request.text),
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

function topicWords(text: string): string[] {
  return keywordsOf(text).filter((word) => !ASKING.has(word));
}

/** Other words to search for when the question's own have not led to an answer. */
export function furtherQuery({ keywords }: Subject): string {
  return keywords.flatMap((word) => synonymsOf(stemOf(word))).join(" ");
}
