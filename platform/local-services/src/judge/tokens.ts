import type { Language } from "@kyr/node-kit/prose.ts";
import { plainNumbers } from "../text/numbers.ts";
import { isSubject, wordsOf } from "../text/words.ts";

/**
 * A word or sign of a sentence, with the grammar that can be inferred from its form.
 */
export interface Token {
  text: string;
  kind:
    | "content"
    | "number"
    | "article"
    | "preposition"
    | "conjunction"
    | "negation"
    /** Limits or conditions what is said, so a claim may never leave it out. */
    | "condition"
    /** A comma, a colon, a dash, a bracket or the border of a table's cell. */
    | "pause"
    | "other";
  /** Whether it is written like a name: with a capital letter, and not at the start. */
  isName: boolean;
}

const KINDS = new Map(
  Object.entries({
    // German ones tell who does something to whom.
    article: "a an the this",
    preposition:
      "of in on at for by to from with under within per between after before during since am im von für mit bei zu zum zur bis ab an auf nach vor seit",
    conjunction: "and und",
    negation: "not no never none neither nor nothing nobody cannot nicht nie kein keine keinen",
    condition: `without only or if unless except excluding until when where provided subject case
      event consent otherwise least most above below plus minus former deputy assistant vice alleged
      proposed prohibited forbidden false ? permission approval authorisation authorization
      circumstances emergency maximum minimum limit limited extent earliest latest attempted planned
      however but such request agreement condition conditions requires required
      ohne nur oder wenn falls sofern soweit außer aber jedoch zustimmung genehmigung erlaubnis
      einwilligung höchstens mindestens frühestens spätestens`,
    pause: ", . : ; ( ) [ ] | — ! 、 。 ， ： ； （ ） / •",
  }).flatMap(([kind, words]) => words.split(/\s+/).map((word) => [word, kind as Token["kind"]])),
);

/** Every sign but quotes, emphasis and the points within numbers; a currency with its letters. */
const MARK =
  /([A-Z]{0,3}\p{Sc}|(?<!\d)\.|\.(?!\d)|(?<!ty)-(?=[\p{L}\d])|[^\p{L}\p{M}\d\s.'’"“”„‟«»‹›‚‘「」『』*_`~\\…-]|(?<=s)['’](?!\p{L}))/u;

/** A figure that repeats the number before it, as in "ninety (90)". */
const REPEATED_IN_FIGURES = /(?<=\p{L}) \(\d+\)/gu;

/** An amount in brackets, which is how accounts write a loss. */
const IN_BRACKETS = /\((\p{Sc}? ?\d[\d.,'’]* ?(?:\p{Sc}|%|[A-Z]{3})?)\)/gu;

const DASH = / ?[-‐‑‒–—−] ?/g;

/** Splits a sentence into words and signs, with numbers, "n't" and "must" normalised. */
export function tokensOf(sentence: string, language: Language | undefined): Token[] {
  const text = plainNumbers(sentence, language)
    .replace(/n['’]t\b/gi, " not")
    .replace(REPEATED_IN_FIGURES, (figure, at, whole) =>
      repeatsPreviousNumber(figure, whole, at) ? "" : figure,
    )
    .replace(IN_BRACKETS, " −$1 ")
    .replace(DASH, plainDash);
  const names = new Set(
    text.match(/(?<=[\p{L}\d,] )\p{Lu}[\p{L}\p{M}]+/gu)?.map((name) => name.toLowerCase()),
  );
  return text
    .split(MARK)
    .flatMap((piece, index) => (index % 2 === 1 ? piece : wordsOf(piece)))
    .map((word) => word.replace("’", "'").replace(/^must$/, "shall"))
    .map((word) => {
      const kind = KINDS.get(word) ?? kindOf(word);
      // Elsewhere, "a" is a preposition that tells who pays whom.
      const isForeign = kind === "article" && language !== "en";
      return { text: word, kind: isForeign ? "other" : kind, isName: names.has(word) };
    });
}

/** Tells the minus of "–5" from the hyphen of "5–10" and "sub-tenant" and from a dash in a sentence. */
function plainDash(dash: string, at: number, text: string): string {
  const [before = "", after = ""] = [text[at - 1], text[at + dash.length]];
  const isTight = !dash.includes(" ");
  // Accounts also write a loss as "1,200-".
  const isBehindFigure = /\d/.test(before) && !dash.startsWith(" ");
  if (isBehindFigure && !(isTight ? /[\p{L}\d\p{Sc}]/u : /[\d\p{Sc}]/u).test(after)) return " − ";
  // A sign stands close to what follows it, also to a currency: "was -CHF 5".
  if ((at === 0 || dash.startsWith(" ")) && !dash.endsWith(" ")) return " −";
  if (/[\d\p{Sc}]/u.test(after)) {
    return /[\d%\p{Sc}]/u.test(before) || (isTight && /\p{L}/u.test(before)) ? "-" : " −";
  }
  return isTight ? "-" : " — ";
}

function repeatsPreviousNumber(figure: string, text: string, at: number): boolean {
  return wordsOf(text.slice(Math.max(0, at - 40), at)).at(-1) === wordsOf(figure)[0];
}

function kindOf(word: string): Token["kind"] {
  if (/^\d/.test(word)) return "number";
  return /^\p{L}/u.test(word) && isSubject(word) ? "content" : "other";
}
