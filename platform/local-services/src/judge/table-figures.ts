import { amountOf, FIGURES } from "@kyr/node-kit/amounts.ts";
import { withDates } from "@kyr/node-kit/dates.ts";
import { languageOf } from "@kyr/node-kit/prose.ts";
import { countsInMultiples, spelledFigures } from "../text/numbers.ts";
import { datesInFigures, figuresIn } from "./figures.ts";

/** What the figures of a table are counted in may be said in its title only. */
const UNITS = [1, 1000, 1_000_000, 1_000_000_000];
/** A claim may count in larger ones than the table: "12.5m" for 12,450 thousand. */
const ALL_UNITS = [...UNITS, 1 / 1000, 1 / 1_000_000];
/** Each pair of a row's figures is looked at. */
const MOST_FIGURES = 50;
const MOST_ROWS = 50;

const ROUNDED =
  /[~≈]|\d\s?(?:[kKmM]|[mb]n)(?![\p{L}\d])|(?<!\p{L})(?:about|around|roughly|approximately|nearly|almost|over|under|above|below|circa|ca|(?:more|less) than|at (?:least|most)|exceed(?:s|ed)?|rund|etwa|knapp|fast|gut|über|unter|mehr als|weniger als|environ|près de|plus de|moins de|około|prawie|ponad|poniżej)(?!\p{L})/iu;
const SHARE = /%|(?<!\p{L})(?:per ?cent|prozent|pour cent|procent|times|-?fach|fois)(?!\p{L})/iu;

/** Not the beginning of an amount, as in "2025.50". */
const YEAR = /(?<!\d)(?:19|20)\d\d(?![.,]?\d)/g;
/** A quarter, half or year in short: "Q1" and "FY25". */
const SHORT_PERIOD = /(?<![\p{L}\d])(?:[HQ][1-4]|FY\s?\d\d)(?![\p{L}\d])/gu;

/** "Four months", which a row shows only by its columns. */
const PERIOD_COUNT =
  /(?<![\p{L}\d])[\p{L}\d]+[\s-](?:months?|quarters?|weeks?|years?|monate?n?|quartale?n?|wochen?|jahre?n?|mois|trimestres?|semaines?|miesi[ąę]c[ey]?)(?!\p{L})/giu;

function withoutDates(text: string): string {
  return withDates(text, () => " ")
    .replace(YEAR, " ")
    .replace(SHORT_PERIOD, " ");
}

/**
 * For each figure of a claim, whether it may come from those of a table's row, or of several rows. When they
 * hold may be said in the table's title only, so dates don't count.
 */
export function areInRow(claim: string, row: string): boolean[] {
  // "The two payments" counts rows.
  const counts = row.split("\n").map((_, index) => String(index + 1));
  const periods = row.search(PERIOD_COUNT) < 0 ? claim.match(PERIOD_COUNT) : undefined;
  const figures = {
    named: new Set([
      ...counts,
      ...amountsIn(periods?.join(", ") ?? ""),
      ...amountsIn(row),
      ...datesInFigures(row),
      ...spelledFigures(row, languageOf(row)),
    ]),
    amounts: [...columnSumsOf(row), ...amountsIn(withoutDates(row)).map(Number)],
    totals: row.split("\n", MOST_ROWS).flatMap(totalsOf),
    hasRates: row.includes("%"),
  };
  return amountsIn(withoutDates(claim)).map((figure) => mayComeFrom(figures, figure, claim));
}

/** What a table's row has, or several rows. Nobody adds up the figures of dates, nor the number of rows. */
interface RowFigures {
  named: ReadonlySet<string>;
  amounts: readonly number[];
  totals: readonly number[];
  hasRates: boolean;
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

const LONG_WORD = /\p{L}{4}/u;

/** The sum of the amounts in each column, if there are several rows. */
function columnSumsOf(rows: string): number[] {
  const columns: number[][] = [];
  for (const line of rows.split("\n").filter((line) => line.includes("|"))) {
    for (const [column, cell] of line.split("|").entries()) {
      const isAmount = !LONG_WORD.test(cell) && withoutDates(cell) === cell;
      const [amount] = isAmount ? amountsIn(cell) : [];
      if (!amount) continue;
      columns[column] ??= [];
      columns[column].push(Number(amount));
    }
  }
  return columns.flatMap((amounts) =>
    amounts.length > 1 ? amounts.reduce((sum, amount) => sum + amount, 0) : [],
  );
}

/** The figures of a text in which three digits after a single separator are thousands. */
function amountsIn(text: string): string[] {
  const plain = text.replace(FIGURES, (figure) => amountOf(figure) ?? figure);
  // "14,03." at the end of a sentence isn't the date "14.03."
  return figuresIn(plain.replace(/(?<=\d)\.(?!\d)/g, " "), "en");
}

/**
 * Whether a figure is among those of a row as it stands there, in thousands, rounded, or worked out of two
 * others as their sum, difference, mean or share, or as an amount and its tax, or a sum or mean of several
 * in a row. An empty cell is a zero.
 */
function mayComeFrom(
  { named, amounts, totals, hasRates }: RowFigures,
  figure: string,
  claim: string,
): boolean {
  const value = Number(figure);
  const isRounded = ROUNDED.test(claim) || countsInMultiples(claim);
  // Some cut off the cents instead of rounding them.
  const slack = isRounded ? lastPlace(figure) : Math.min(lastPlace(figure), 1);
  const units = isRounded ? ALL_UNITS : UNITS;
  const isNear = (other: number) =>
    units.some((unit) => Math.abs(Math.abs(other) * unit - value) < slack);
  const values = amounts.slice(0, MOST_FIGURES);
  if (value === 0 || named.has(figure) || [...values, ...totals].some(isNear)) return true;
  const isShare = SHARE.test(claim);
  return values.some((one, at) =>
    values.slice(at + 1).some((other) => {
      const worked = [one + other, one - other, (one + other) / 2];
      const ratios = isShare ? [one / other, other / one].flatMap(sharesOf) : [];
      const taxes = hasRates ? [(one * other) / 100] : [];
      const taxed = taxes.flatMap((tax) => [tax, one + tax, other + tax]);
      return [...worked, ...ratios, ...taxed].some(isNear);
    }),
  );
}

/** What may be said of a ratio: 1.13 times as much, 113%, 13% more, or 213% more than a loss was. */
function sharesOf(ratio: number): number[] {
  return [ratio, 100 * ratio, 100 * (ratio - 1), 100 * (ratio + 1)];
}

/** The value of a figure's last place that isn't zero: 0.1 for "12.5", and 10000 for "1250000". */
function lastPlace(figure: string): number {
  const [whole = "", decimals = ""] = figure.split(".");
  return decimals ? 10 ** -decimals.length : 10 ** (/0*$/.exec(whole)?.[0].length ?? 0);
}
