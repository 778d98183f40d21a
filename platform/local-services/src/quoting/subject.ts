import { amountOf } from "@kyr/node-kit/amounts.ts";
import { withDates } from "@kyr/node-kit/dates.ts";
import { hasNot } from "@kyr/node-kit/prose.ts";
import { synonymsOf } from "../text/synonyms.ts";
import { dateStemsOf, isAmount, isDate, keywordsOf, stemOf, subjectsOf } from "../text/words.ts";
import { intentOf, isFollowUp, LONGEST_OPENING } from "./intent.ts";
import type { Passage } from "./passages.ts";
import type { Spoken } from "./placement.ts";
import { IS_THERE, type Quote, saysNot, type Topic } from "./ranking.ts";
import type { Turn } from "./turn.ts";

/**
 * What a question is about, taken from its words and, for a follow-up, from the earlier questions.
 */
export interface Subject extends Topic {
  /** Its words as they were written, but amounts and dates in one way. */
  keywords: string[];
  /** What to search for first. */
  query: string;
  /** The person wants further passages about what was asked before. */
  isMore: boolean;
  /** The weight, from 0 to 1, of a quote that the person has already been shown. */
  repeatWorth: number;
}

/**
 * The most words that are searched for. A question has fewer, and a pasted text would make the
 * search useless.
 */
const MOST_WORDS = 12;

/** Words that phrase a question rather than name its subject. */
const ASKING = new Set(
  `say says said tell tells show search give explain describe mention mentions mentioned list quote
  quotes passage passages document documents file files pdf docx txt page pages text anything
  something information details question answer happen happens
  long often quickly fast soon big high expensive many number period kind exactly thing things
  lange oft schnell bald groß hoch teuer viel viele welche welcher welches darf gibt steht`.split(
    /\s+/,
  ),
);

/** What one wants oneself, as in "I need to know". In "When should Anna see me?", it is what is asked about. */
const WISH =
  /(?:^|\b(?:i|we|you|to|can|please|and)\s+)(?:find|look|know|need|want|see|read|check)\b/gi;

/** A time that is told from today. Documents give the year or month itself, and say other things by these words. */
const FROM_TODAY = /\b(?:last|this|next) (?:week|month|quarter|year)\b/gi;

const SAYING = "(?:says?|said|writes?|wrote|mentions?|mentioned|tells?|explains?|describes?)\\b";

/**
 * Who or what says something, as in "Which of the pupils mention a lid?". A document rarely calls itself or its
 * writer so.
 */
const SPEAKERS = new RegExp(
  `\\bwhich (?:of \\p{L}+ )?((?:(?!do |does |did )\\p{L}+ ){1,3}?)${SAYING}`,
  "iu",
);

/** The verbs that ask for an amount, as in "What did the eggs cost?". The row of a cash book has none. */
const PAYING = /\b(?:how much|what (?:do|does|did))\b.{0,80}?\b(costs?|pays?|paid|spen[dt])\b/i;

/** Verbs that say little without the words around them. */
const LIGHT = new Set(
  "give take make use keep put go come happen work write wrote".split(" ").map(stemOf),
);
/** The weight of a word that a passage may lack and still answer. */
const LIGHT_WEIGHT = 0.4;

const AMOUNT_WEIGHT = 4;

const DURATION =
  /\b(?:days?|weeks?|months?|years?|hours?|minutes?|daily|weekly|monthly|quarterly|annually|yearly|immediately|without (?:undue )?delay)\b/i;

/** The patterns of the facts that each kind of question asks for. */
const FACTS: readonly (readonly [RegExp, RegExp])[] = [
  [/\bhow (?:long|often|quickly|fast|soon|much (?:notice|time))\b|\bperiod\b/i, DURATION],
  [
    // Behind another question word, it gives a condition, as in "What happens when somebody is late?"
    /\bwhen\b(?<!\b(?:what|who|how|where|why)\b.{0,80})|\b(?:what|which) (?:date|day|year)\b|\bdeadline\b|\bdue\b/i,
    /\b(?:(?:19|20)\d\d|\d{1,2}(?:st|nd|rd|th)|\d\d?(?::\d\d| ?[ap]m)|first|last|january|february|march|april|may|june|july|august|september|october|november|december|(?:mon|tues|wednes|thurs|fri|satur|sun)days?|days?|weeks?|months?)\b/i,
  ],
  [
    new RegExp(
      `\\bhow (?:much|high|expensive)\\b|\\b(?:cost|price|fee|amount|salary|deposit)\\b|${PAYING.source}`,
      "i",
    ),
    /\p{Sc} ?\d|\d ?(?:\p{Sc}|%)|\b[A-Z]{3} ?\d|\d ?(?:[A-Z]{3}|euros?|dollars?|pounds?|francs?|percent)\b|(?<!\.\d?)\d[.,]\d\d(?![\d.,])/u,
  ],
  [/\b(?:tele)?phone\b|\bcall\b/i, /\d{2,}[\d /-]{5,}\d/],
  [/\be-?mail\b/i, /@/],
  [/\bhow many\b/i, /\d|\b(?:one|two|three|four|five|six|seven|eight|nine|ten)\b/i],
  [/\bwhy\b/i, /\b(?:because|due to|owing to|as a result|since|therefore|so that|reason)\b/i],
  [/\bwhere\b/i, /\b(?:in|at|to|from|near) (?:the )?\p{Lu}/u],
  [
    // Who says something is rarely named where it is said.
    new RegExp(`\\bwho(?:m|se)?\\b(?! ${SAYING})`, "i"),
    /\b(?!(?:The|This|That|Each|Either|Any|All|No)\b)\p{Lu}\p{Ll}+ (?:\p{Lu}\. ?)?\p{Lu}\p{Ll}+|\b[Tt]he \p{Lu}\p{Ll}+/u,
  ],
];

export function subjectOf({ request, earlier }: Turn): Subject {
  const isMore = intentOf(request.text) === "more";
  const weights = wordWeights([request, ...earlier].map(({ text }) => text));
  const asked = isMore ? earlier.find(({ text }) => intentOf(text) === "question") : request;
  const fact = FACTS.find(([question]) => question.test(asked?.text ?? ""))?.[1];
  const keywords = [...weights.keys()];
  return {
    keywords,
    query: [...keywords, ...typedNumbers(request.text)].join(" "),
    words: [...weights].map(([word, weight]) => ({ stem: stemOf(word), weight })),
    isMore,
    spoken: spokenIn(asked?.text ?? ""),
    hasNot: hasNot(asked?.text ?? ""),
    seeksNot: seeksNot(asked?.text ?? ""),
    repeatWorth: isMore ? 0 : repeatWorth(request.text),
    ...(fact && { fact }),
  };
}

/** What a question says of a condition, as in "What happens if I can't pay?" */
const CONDITION = /(?<=\p{L}\s+)(?:if|when|unless|because|wenn|falls)\s.*/isu;

/** Whether it is asked who or what isn't, hasn't or can't: in "Isn't it free?", that is only doubted. */
function seeksNot(message: string): boolean {
  const text = message.slice(0, LONGEST_OPENING).replace(CONDITION, "");
  return (
    /\b(?:who(?:m|se)?|what|which|when|where|wer|wen|was|welche\p{L}?|wann)\b/iu.test(text) &&
    saysNot(text)
  );
}

/** A thing and its number, as in "question 3", and a number and its unit, as in "3 points". */
const NUMBERED = /(?<!\p{L})\p{L}+ \d+(?![\p{L}\d]|[.,]\d)/gu;
const COUNTED = /(?<![\p{L}\d]|\d[.,])\d+ \p{L}+/gu;

/** The words of a question, without the thing that it asks for, as in "Which group got 21 points?" */
function spokenIn(message: string): Spoken {
  const text = message.slice(0, LONGEST_OPENING);
  const given = withDates(text, () => " ").replace(/\bwhich \p{L}+/iu, " ");
  const pairs = (pattern: RegExp) =>
    (given.match(pattern) ?? [])
      .map((pair) => subjectsOf(pair))
      .filter((pair) => pair.length === 2);
  return {
    stems: [...subjectsOf(given), ...dateStemsOf(text)],
    numbered: pairs(NUMBERED),
    counted: pairs(COUNTED),
    givesCells:
      /\b(?:who(?:m|se)?|which|when)\b|^(?:is|are|was|were|do|does|did|has|have|had)\b/i.test(text),
  };
}

/**
 * The subject words of the latest message, with their weights. A follow-up inherits the words of
 * the earlier message; the fewer words it has itself, the more those weigh.
 */
function wordWeights([text, ...earlier]: readonly string[]): Map<string, number> {
  if (text === undefined) return new Map();
  const intent = intentOf(text);
  if (intent !== "question" && intent !== "more") return wordWeights(earlier);
  const own = intent === "more" ? [] : topicWords(text);
  const inherited =
    own.length === 0 || isFollowUp(text) ? wordWeights(earlier) : new Map<string, number>();
  const light = [SPEAKERS, PAYING].flatMap((asks) => topicWords(asks.exec(text)?.[1] ?? ""));
  const share = own.length === 0 ? 1 : own.length === 1 ? 0.4 : 0.25;
  return new Map([
    ...own.map((word) => [word, light.includes(word) ? LIGHT_WEIGHT : weightOf(word)] as const),
    ...[...inherited]
      .filter(([word, weight]) => !own.includes(word) && weight * share > 0.1)
      .map(([word, weight]) => [word, weight * share] as const),
  ]);
}

function weightOf(word: string): number {
  if (isAmount(word) || isDate(word)) return AMOUNT_WEIGHT;
  return LIGHT.has(stemOf(word)) ? LIGHT_WEIGHT : 1;
}

const NUMBERS = /\d[\d .,/'’-]*\d/g;

/** Dates and the numbers of clauses and telephones, which documents mostly write as the person does. */
function typedNumbers(text: string): string[] {
  return (text.match(NUMBERS) ?? []).filter((number) => !amountOf(number)).slice(0, MOST_WORDS);
}

/** "And how much is it?" asks for something new about the same thing. */
function repeatWorth(text: string): number {
  if (!isFollowUp(text)) return 1;
  return topicWords(text).length > 0 ? 0.9 : 0.5;
}

function topicWords(text: string): string[] {
  // Documents write "due on 3 May" more often than "due date".
  const asked = text
    .replace(WISH, " ")
    .replace(FROM_TODAY, " ")
    .replace(/\bdue date/gi, "due");
  const words = keywordsOf(asked).filter((word) => !ASKING.has(word));
  const byStem = new Map(words.toReversed().map((word) => [stemOf(word), word]));
  return [...byStem.values()].toReversed().slice(0, MOST_WORDS);
}

/** What else to look for when the best quote lacks some of the question's words. */
export function furtherWords({ keywords }: Subject, best: Quote | undefined) {
  const missing = keywords
    .filter((word, index) => !isDate(word) && (best?.found[index] ?? 0) < IS_THERE)
    .map(stemOf);
  return { stems: missing, synonyms: [...new Set(missing.flatMap(synonymsOf))] };
}

/** The question's words that none of the passages has, in any form. */
export function absentWords({ keywords }: Subject, passages: readonly Passage[]): string[] {
  const stems = new Set(
    passages.flatMap(({ text }) => [...subjectsOf(text), ...dateStemsOf(text)]),
  );
  return keywords.filter((word) => !stems.has(stemOf(word)));
}
