// What a number at the beginning of a text is: that of a clause or an item, or part of a sentence.
import { isRunningText, opensWithFigure } from "./prose.ts";

/** A number such as "4.2(a)", "§ 3", "Article IV –", or "{#2.1}", as which reading shows an automatic one. */
export interface TypedNumber {
  /** Its figures and letters from the outermost: 4, 2 and a. */
  path: readonly string[];
  /** What it has in common with others of its kind, such as "1.1", "(a)" and "§ 1". */
  form: string;
  /** The number as it is written, and the white space before and after it. */
  indent: string;
  written: string;
  gap: string;
  /** Whether it is one wherever it stands, unlike those of "12 High Street", "A. Miller" and "2(a) is void". */
  isSure: boolean;
}

/** What may stand in front of the figures: "Article ", "Sec. ", "§ " or "REQ-". */
const WORD = String.raw`(?:(?![IVXL]+\.)\p{L}{2,15}\.?\s|§+\s?|\p{Lu}{2,6}-(?=\d))`;
/** The "º" of "1º" is no letter here. */
const LETTER = String.raw`[\p{Lu}\p{Ll}]`;
const FIGURE = String.raw`\d{1,4}${LETTER}?(?!${LETTER}|\d)`;
/** What follows a full stop may be the year of a date, but the "0020" of "01.02.0020" is none. */
const YEAR = String.raw`[1-9]\d{3}`;
const PARTS = [
  String.raw`\(?(?:${FIGURE}|${LETTER}{1,6}(?!${LETTER}|\d))`,
  String.raw`(?:(?:\.|(?<=${LETTER})-)(?!${YEAR})${FIGURE}|[.)]?\((?:\d{1,3}|${LETTER}{1,5})(?=\)))*`,
].join("");
const SIGNS = String.raw`[.):°ºª]{0,3}(?:\s?\p{Pd}(?=\s))?`;
/** "1.Rent" has no gap. */
const GAP = String.raw`\s+|$|(?<=\d[.)])(?=\p{L})`;
const OPENING_WORD = new RegExp(`^${WORD}`, "u");
const NUMBER = new RegExp(`^(\\s*)(${WORD})?(${PARTS})(${SIGNS})(${GAP})`, "u");
const SHOWN_NUMBER = /^(\s*)\{#([^{}]+)\}(\s*)/;

/** A figure, "2A" between 2 and 3, a letter, "bb" after "z", or a Roman numeral. */
const PART = /^(?:\d+\p{L}?|(\p{L})\1?|[ivxlc]+|[IVXLC]+)$/u;
const EACH_PART = new RegExp(`(?:${LETTER}|\\d)+`, "gu");

/** The most characters by which a number and what follows it are recognised. */
const OPENING = 80;

/** The number that a text opens with, unless it is part of a sentence, as in "3 months" and "Article II applies". */
export function typedNumberIn(text: string): TypedNumber | null {
  const opening = text.slice(0, OPENING);
  const [whole, indent = "", shown, gap = ""] = SHOWN_NUMBER.exec(opening) ?? [];
  if (shown) return { ...numberOf(shown), indent, written: whole!.trim(), gap, isSure: true };
  const number = parse(opening);
  return number && isOfSentence(text, number) ? null : number;
}

/** An automatic number, or one that somebody knows a clause by. */
export function numberOf(shown: string): TypedNumber {
  const label = shown.replace(/^\{#(.*)\}$/s, "$1");
  const plain = { path: [label], form: label, indent: "", written: label, gap: "", isSure: true };
  return parse(label) ?? plain;
}

function parse(text: string): TypedNumber | null {
  const [whole, indent = "", word = "", parts = "", signs = "", gap = ""] = NUMBER.exec(text) ?? [];
  const path = parts.match(EACH_PART) ?? [];
  if (whole === undefined || !path.every((part) => PART.test(part))) return null;
  // The first section may be "1.0".
  if (path.length > 1 && path.at(-1) === "0") path.pop();
  const written = word + parts + signs;
  const isPoint = /.\(/.test(parts) && /^\p{Ll}/u.test(text.slice(whole.length));
  const isInitial = /^\p{Lu}\.$/u.test(written) && isRunningText(text);
  return {
    path: path.map((part) => part.replace(/^0+(?=\d)/, "")),
    form: word.toLowerCase() + formOf(parts + signs),
    indent,
    written,
    gap,
    isSure: !isPoint && !/^\d{4}|^\d+[\p{Lu}\p{Ll}]?$/u.test(written) && !isInitial,
  };
}

/** "2.01", "3.02A" and "4.5 –" are all "1.1", but "2.1." is "1.1.". */
function formOf(number: string): string {
  return number
    .replace(/:?(?:\s?\p{Pd})?$/u, "")
    .replace(/(?!(?<=\.)0$)\d+\p{L}?/gu, "1")
    .replace(/\p{Ll}+/gu, "a")
    .replace(/\p{Lu}+/gu, "A");
}

/**
 * Whether a number is a date, an amount or words, as in "Add a door", or names another clause: "(a) and (b) apply",
 * "§ 2 Abs. 1 applies".
 */
function isOfSentence(text: string, { indent, written, gap }: TypedNumber): boolean {
  const isBare = /^\d+$/.test(written);
  if (/^(?:\p{L}+\.?\s\p{Ll}+|\p{L}+)$/u.test(written)) return true;
  if ((isBare || /\s\d{4}\s*$/.test(text)) && opensWithFigure(text)) return true;
  const rest = text.slice(indent.length + written.length + gap.length);
  if (/\)$/.test(written) && /^\p{L}{1,4}\s\S{0,9}\(\w{1,4}\)\s/u.test(rest)) return true;
  const namesClause = /^(?:\p{L}+\.?\s|§+\s?)(?:\d[\d.]*|\p{Lu}+)$/u.test(written);
  return namesClause && /^(?:\p{Ll}|\p{L}+\.?\s\d)/u.test(rest) && isRunningText(text);
}

/** Whether a number looks like another one, or like the "(b)" of "4.2(b)", apart from brackets and full stops. */
export function isOfForm({ form }: TypedNumber, other: TypedNumber): boolean {
  const plain = (each: string) => each.replace(/[().]/g, "");
  const forms = [other.form, other.form.replace(/^.*(?=\()/, "")];
  return forms.some((each) => plain(each) === plain(form));
}

/** Whether a number is the first of its series. */
export function isFirst({ path }: TypedNumber): boolean {
  return /^[1ai]$/i.test(path.at(-1)!);
}

/** A number with another path as its own kind is written: 2 and 3 as "Section 2.03" beside "Section 2.01". */
export function withPath({ written, path: old }: TypedNumber, path: readonly string[]): string {
  const [word = ""] = OPENING_WORD.exec(written) ?? [];
  let index = -1;
  const number = written.slice(word.length).replace(EACH_PART, (part) => {
    index += 1;
    if (index >= old.length) return part;
    return path[index]!.padStart(part.startsWith("0") ? part.length : 0, "0");
  });
  return word + number;
}

/** Whether a path comes right after another one at its depth, as (ii) does after (i), and 2A after 2. */
export function comesNext(path: readonly string[], above: readonly string[]): boolean {
  return stepBetween(above, path) === `${above.length - 1}`;
}

/**
 * The depth at which a path moves on from another one, and what stands below that; null if it doesn't come after it.
 * From 2.1 to 2.2 it is the same step as from 3.1 to 3.2.
 */
export function stepBetween(above: readonly string[], path: readonly string[]): string | null {
  const depth = above.findIndex((part, index) => part !== path[index]);
  if (depth < 0)
    return path.length > above.length ? `+${path.slice(above.length).join(" ")}` : null;
  const isNext = path[depth] !== undefined && follows(path[depth], above[depth]!);
  return isNext ? [depth, ...path.slice(depth + 1)].join(" ") : null;
}

function follows(part: string, above: string): boolean {
  const [[figure, letters], [next, nextLetters]] = [above, part].map((each) => {
    const [digits = ""] = /^\d*/.exec(each)!;
    return [digits, each.slice(digits.length)];
  }) as [[string, string], [string, string]];
  if (figure !== next) return figure !== "" && nextLetters === "" && +next === +figure + 1;
  const old = letters === "" ? [0, 0] : countsOf(letters);
  return countsOf(nextLetters).some((count, system) => count === old[system]! + 1);
}

const ROMAN_DIGITS: Record<string, number> = { i: 1, v: 5, x: 10, l: 50, c: 100 };

/** What letters count in the alphabet, and as a Roman numeral: "i" is 9 and 1, "bb" is 28 and none. */
function countsOf(letters: string): [number, number] {
  const small = letters.toLowerCase();
  const digits = Array.from(small, (letter) => ROMAN_DIGITS[letter] ?? NaN);
  const roman = digits.reduce(
    (sum, digit, at) => sum + (digit < digits[at + 1]! ? -digit : digit),
    0,
  );
  const isOfAlphabet = small.length === 1 || (small.length === 2 && small[0] === small[1]);
  return [isOfAlphabet ? small.charCodeAt(0) - 96 + 26 * (small.length - 1) : NaN, roman];
}

/** Whether a number's last part may be a Roman numeral. */
export function mayBeRoman({ path }: TypedNumber): boolean {
  return /^[ivxlc]+$/i.test(path.at(-1)!);
}
