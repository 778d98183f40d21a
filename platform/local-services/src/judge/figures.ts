import { datesIn, type NamedDate } from "@kyr/node-kit/dates.ts";
import type { Language } from "@kyr/node-kit/prose.ts";
import { tokensOf } from "./tokens.ts";

/** A word, sign or number, or the ways in which a date may be read: "04/01" is 4 January or 1 April. */
export type Term = string | readonly NamedDate[];

/** The terms of a sentence, in order and without its punctuation. */
export type Saying = readonly Term[];

const PUNCTUATION = new Set([",", ":", "(", ")"]);

/** The full stop behind "It was 1.5.", which isn't 1 May. */
const FULL_STOP = /\.["'”’»)\]]*\s*$/;

export function sayingOf(text: string, language: Language | undefined = "en"): Saying {
  const sentence = text.replace(FULL_STOP, "");
  let end = 0;
  const pieces = datesIn(sentence).map(({ index, text: date, readings }) => {
    const before = tokensOf(sentence.slice(end, index), language);
    end = index + date.length;
    return [...before, readings];
  });
  const saying = [...pieces.flat(), ...tokensOf(sentence.slice(end), language)];
  return saying.filter((one) => typeof one !== "string" || !PUNCTUATION.has(one));
}

/** Whether a term is a number or date. */
export function isFigure(one: Term): boolean {
  return typeof one !== "string" || /^\d/.test(one);
}

/** Whether two terms are the same: also a number in another scale, and dates that agree in what both name. */
export function isSame(one: Term, other: Term): boolean {
  if (typeof one === "string" && typeof other === "string") {
    const areFigures = isFigure(one) && isFigure(other);
    return one === other || (areFigures && haveSameDigits(digitsOf(one), digitsOf(other)));
  }
  if (typeof one === "string" || typeof other === "string") return false;
  return one.some((date) => other.some((another) => mayBeOneDate(date, another)));
}

/**
 * Whether a claim has another figure than a text. None is one that is rounded or cut off, "26" for 2026, or 5 o'clock
 * for 17:00.
 */
export function isOtherFigure(claimed: Term, given: Term): boolean {
  if (!isFigure(given) || isSame(claimed, given)) return false;
  if (typeof claimed !== "string" || typeof given !== "string")
    return typeof claimed === typeof given;
  const isShortYear =
    [claimed, given].some((one) => /^(?:19|20)\d\d$/.test(one)) &&
    claimed.slice(-2) === given.slice(-2) &&
    claimed.length !== given.length;
  const isAfternoon = Number(given) <= 24 && Number(given) - Number(claimed) === 12;
  return !isShortYear && !isAfternoon && !isRounded(claimed, given);
}

function mayBeOneDate(one: NamedDate, other: NamedDate): boolean {
  return (["day", "month", "year"] as const).every(
    (part) => one[part] === undefined || other[part] === undefined || one[part] === other[part],
  );
}

/** The digits of a number that count, such as "1.25" for 1250, and its power of ten. */
type Digits = readonly [digits: string, power: number];

function digitsOf(figure: string): Digits {
  const [digits = "", power] = Number(figure).toExponential().split("e");
  return [digits, Number(power)];
}

/** Whether two numbers differ at most in their scale, which may be cents, percent or thousands, but not tens. */
function haveSameDigits([one, power]: Digits, [other, otherPower]: Digits): boolean {
  return one === other && Math.abs(power - otherPower) !== 1;
}

function isRounded(claimed: string, given: string): boolean {
  if (Math.round(Number(given)) === Number(claimed)) return true;
  const digits = digitsOf(claimed);
  const maximumSignificantDigits = digits[0].replace(".", "").length;
  return (["halfExpand", "trunc"] as const).some((roundingMode) => {
    const options = { maximumSignificantDigits, roundingMode, useGrouping: false };
    const rounded = new Intl.NumberFormat("en", options).format(Number(given));
    return haveSameDigits(digits, digitsOf(rounded));
  });
}
