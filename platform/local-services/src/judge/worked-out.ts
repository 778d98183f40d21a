import { amountOf, FIGURES } from "@kyr/node-kit/amounts.ts";
import { withDates } from "@kyr/node-kit/dates.ts";
import { languageOf, REFERENCES } from "@kyr/node-kit/prose.ts";
import { valuesOfPowers } from "@kyr/node-kit/raised-figures.ts";
import { countsInMultiples, withSpelledNumbers } from "../text/numbers.ts";
import { subjectsOf, wordsOf } from "../text/words.ts";
import { datesInFigures, figuresIn } from "./figures.ts";

/** What the figures of a table are counted in may be said in its title only. */
const MULTIPLES = [1, 1000, 1_000_000, 1_000_000_000];
/** These, the months of a year, and the cents of a euro. */
const FACTORS = [...MULTIPLES, 12, 100].flatMap((factor) => [factor, 1 / factor]);

/** Each pair of a text's figures is looked at. */
const MOST_FIGURES = 50;
const MOST_ROWS = 50;

const ROUNDED =
  /[~≈]|\d\s?(?:[kKmM]|[mb]n)(?![\p{L}\d])|(?<!\p{L})(?:about|around|roughly|approximately|nearly|almost|over|under|above|below|circa|ca|(?:more|less) than|at (?:least|most)|exceed(?:s|ed)?|rund|etwa|knapp|fast|gut|über|unter|mehr als|weniger als|environ|près de|plus de|moins de|około|prawie|ponad|poniżej)(?!\p{L})/iu;
const SHARE = /%|(?<!\p{L})(?:per ?cent|prozent|pour cent|procent|times|-?fach|fois)(?!\p{L})/iu;

/** Also "2025/26", but not the beginning of an amount, as in "2025.50". */
const YEAR = /(?<!\d)(?:19|20)\d\d(?:[-/]\d\d)?(?![.,]?\d)/g;
/** A quarter, half or year in short: "Q1" and "FY25". */
const SHORT_PERIOD = /(?<![\p{L}\d])(?:[HQ][1-4]|FY\s?\d\d)(?![\p{L}\d])/gu;
/** "8:20", a time or the length of one. */
const HOURS = /(?<![\d:])(\d{1,3}):([0-5]\d)(?![\d:])/g;

/** The gap in "66 211,7 4" and "530,967. 58", as some PDFs space their digits. */
const GAP_IN_DECIMALS = /(?<=\d[.,]\d?) (?=\d{1,2}(?!\d))/g;

function withoutDates(text: string): string {
  return withDates(text, () => " ")
    .replace(YEAR, " ")
    .replace(SHORT_PERIOD, " ");
}

/** What a text has, or a table's row. Nobody adds up the figures of dates, nor the number of rows. */
export interface TextFigures {
  /** As they stand there. */
  named: ReadonlySet<string>;
  amounts: readonly number[];
  /** Sums and means of several. */
  totals: readonly number[];
  hasRates: boolean;
  /** The words behind its figures, such as "months". */
  units: ReadonlySet<string>;
  /** The figures with such a word, as in "14 days". */
  counts: readonly number[];
}

/** A figure of a claim, beside a text. */
interface ClaimedFigure {
  figure: string;
  /** Whether the text has it, or others from which it may be worked out. */
  isGiven: boolean;
  /** Whether it contradicts those of the text. One in a unit that the text doesn't use can't. */
  isOther: boolean;
}

/**
 * Compares a claim's figures with those of a text, or of a table's rows. When they hold may be said in the
 * table's title only, so dates don't count.
 */
export function compareFigures(claim: string, figures: TextFigures): ClaimedFigure[] {
  const plain = withoutDates(claim);
  const claimed = amountsIn(plain);
  const measures = measuresIn(plain);
  const isRounded = ROUNDED.test(claim);
  return claimed.map((figure) => {
    const isUnlike = measures.some((one) => one.figure === figure && !figures.units.has(one.unit));
    const isGiven = mayComeFrom(figures, figure, claim, claimed);
    return { figure, isGiven, isOther: !isGiven && !isUnlike && !isRounded };
  });
}

/** The figures of a text that have a unit or count something, with the beginning of that word. */
function measuresIn(text: string): { figure: string; unit: string }[] {
  // "The second most frequent" counts no "most".
  const words = wordsOf(text).filter((word) => word !== "most" && word !== "least");
  return words.flatMap((figure, at) => {
    const [unit] = /^\d/.test(figure) ? subjectsOf(words[at + 1] ?? "") : [];
    return unit && !/^\d/.test(unit) ? { figure, unit: unit.slice(0, UNIT_ROOT) } : [];
  });
}

/** The letters that "miesiące" and "miesięcy" share. */
const UNIT_ROOT = 4;

export function figuresOf(original: string): TextFigures {
  const text = withSpelledNumbers(original, languageOf(original));
  const plain = withoutDates(text);
  const measures = measuresIn(plain);
  const powers = valuesOfPowers(text);
  const hours = Array.from(
    text.matchAll(HOURS),
    ([, hour, minute]) => Number(hour) + Number(minute) / 60,
  );
  const joined = amountsIn(plain.replace(GAP_IN_DECIMALS, ""));
  const amounts = new Set([...hours, ...[...amountsIn(plain), ...joined, ...powers].map(Number)]);
  return {
    named: new Set([...amountsIn(text), ...datesInFigures(text), ...referencesIn(text)]),
    amounts: [...amounts].slice(0, MOST_FIGURES),
    totals: text.split("\n", MOST_ROWS).flatMap(totalsOf),
    hasRates: text.includes("%"),
    units: new Set(measures.map(({ unit }) => unit)),
    counts: measures.slice(0, MOST_FIGURES).map(({ figure }) => Number(figure)),
  };
}

/** A claim may say "2.3" for "clause 2.3", and "order 8812" for "Order no. 8812". */
function referencesIn(text: string): string[] {
  return (text.match(REFERENCES) ?? []).map((reference) => reference.replace(/^\D+/, ""));
}

/** The sums and means of amounts that stand side by side in a row, such as those of a quarter's months. */
function totalsOf(line: string): number[] {
  const amounts = amountsIn(withoutDates(line)).slice(0, MOST_FIGURES).map(Number);
  return amounts.flatMap((first, from) => {
    let sum = first;
    return amounts.slice(from + 1).flatMap((amount, at) => {
      sum += amount;
      return [sum, sum / (at + 2)];
    });
  });
}

/** The figures of a text in which three digits after a single separator are thousands. */
function amountsIn(text: string): string[] {
  const plain = text.replace(FIGURES, (figure) => amountOf(figure) ?? figure);
  // "14,03." at the end of a sentence isn't the date "14.03."
  return figuresIn(plain.replace(/(?<=\d)\.(?!\d)/g, " "), "en");
}

/**
 * Whether a figure is among those of a text as it stands there, in another unit, rounded, or worked out of two
 * others, one of which the claim may name itself. An empty cell is a zero.
 */
function mayComeFrom(
  { named, amounts, totals, hasRates }: TextFigures,
  figure: string,
  claim: string,
  claimed: readonly string[],
): boolean {
  const value = Number(figure);
  const isRounded = ROUNDED.test(claim) || countsInMultiples(claim);
  // Some cut off the cents instead of rounding them.
  const place = isRounded ? lastPlace(figure) : Math.min(lastPlace(figure), 1);
  const slack = isRounded || value >= 100 ? place : place / 2;
  const isNear = (factors: readonly number[]) => (other: number) =>
    factors.some((factor) => Math.abs(Math.abs(other) * factor - value) < slack);
  if (value === 0 || named.has(figure)) return true;
  if ([...amounts, ...totals].some(isNear(FACTORS))) return true;
  const isShare = SHARE.test(claim);
  if (isShare && amounts.some((one) => isNear([1])(100 - one))) return true;
  const further = claimed
    .filter((other) => other !== figure)
    .slice(0, MOST_FIGURES)
    .map(Number);
  return amounts.some((one, at) =>
    [...amounts.slice(at + 1), ...further].some((other) => {
      const worked = [one + other, one - other, one * other, one / other, other / one];
      const ratios = isShare ? [one / other, other / one].flatMap(sharesOf) : [];
      const taxes = hasRates ? [...taxesOf(one, other), ...taxesOf(other, one)] : [];
      return [...worked, ...ratios, ...taxes].some(isNear(MULTIPLES));
    }),
  );
}

/** What may be said of a ratio in percent: 113%, 13% more, or 213% more than a loss was. */
function sharesOf(ratio: number): number[] {
  return [100 * ratio, 100 * (ratio - 1), 100 * (ratio + 1)];
}

/** The tax on an amount at a rate in percent, and within it, each with the amount after and before tax. */
function taxesOf(amount: number, rate: number): number[] {
  const net = amount / (1 + rate / 100);
  return [(amount * rate) / 100, amount * (1 + rate / 100), amount - net, net];
}

/** The value of a figure's last place that isn't zero: 0.1 for "12.5", and 10000 for "1250000". */
function lastPlace(figure: string): number {
  const [whole = "", decimals = ""] = figure.split(".");
  return decimals ? 10 ** -decimals.length : 10 ** (/0*$/.exec(whole)?.[0].length ?? 0);
}
