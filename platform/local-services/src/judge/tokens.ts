import { plainNumbers } from "../text/numbers.ts";
import { isSubject, wordsOf } from "../text/words.ts";

/**
 * A word or punctuation mark of a sentence, with the grammar that can be inferred from its form.
 */
export interface Token {
  text: string;
  kind:
    | "content"
    | "number"
    | "article"
    | "preposition"
    | "conjunction"
    /** Negates, limits or conditions what is said, so a claim may never leave it out. */
    | "qualifier"
    /** A comma, a colon, a dash, a bracket or the border of a table's cell. */
    | "pause"
    | "other";
}

const KINDS = new Map(
  Object.entries({
    article: "a an the this der die das den dem ein eine einen einem",
    preposition:
      "of in on at for by to from with under within per between am im von für mit bei zu zum zur",
    conjunction: "and but und aber",
    qualifier: `not no never none neither nor nothing nobody cannot without only or if unless except
      excluding until when where provided subject case event consent otherwise least most
      above below plus minus former
      deputy assistant vice alleged proposed prohibited forbidden false ?
      nicht nie kein keine keinen ohne nur oder wenn falls sofern soweit außer`,
    pause: ", . : ; ( ) [ ] | — – ! 、 。 ， ： ； （ ）",
  }).flatMap(([kind, words]) => words.split(/\s+/).map((word) => [word, kind as Token["kind"]])),
);

/** Punctuation outside of numbers, and the signs that change an amount or join two words. */
const MARK =
  /((?<!\d)\.|\.(?!\d)|[,:;()[\]|—–!?、。，：；（）%‰/<>≤≥±−\p{Sc}]|(?<!ty)-(?=[\p{L}\d])|(?<=s)['’](?!\p{L}))/u;

/** A figure that repeats the number before it, as in "ninety (90)". */
const REPEATED_IN_FIGURES = /(?<=\p{L}) \(\d+\)/gu;

/** Splits a sentence into words and marks, with numbers, "n't" and "must" normalised. */
export function tokensOf(sentence: string): Token[] {
  const text = plainNumbers(sentence)
    .replace(/n['’]t\b/gi, " not")
    .replace(REPEATED_IN_FIGURES, (figure, at, whole) =>
      repeatsPreviousNumber(figure, whole, at) ? "" : figure,
    );
  return text
    .split(MARK)
    .flatMap((piece, index) => (index % 2 === 1 ? piece : wordsOf(piece)))
    .map((word) => word.replace("’", "'").replace(/^must$/, "shall"))
    .map((word) => ({ text: word, kind: KINDS.get(word) ?? kindOf(word) }));
}

function repeatsPreviousNumber(figure: string, text: string, at: number): boolean {
  return wordsOf(text.slice(Math.max(0, at - 40), at)).at(-1) === wordsOf(figure)[0];
}

function kindOf(word: string): Token["kind"] {
  if (/^\d/.test(word)) return "number";
  return /^\p{L}/u.test(word) && isSubject(word) ? "content" : "other";
}
