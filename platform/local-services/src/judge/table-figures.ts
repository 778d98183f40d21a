/** What the figures of a table are counted in may be said in its title only. */
const UNITS = [1, 1000, 1_000_000, 1_000_000_000];
/** A claim may count in larger ones than the table: "12.5m" for 12,450 thousand. */
const ALL_UNITS = [...UNITS, 1 / 1000, 1 / 1_000_000];
/** Each pair of a row's figures is looked at. */
const MOST_FIGURES = 50;

const ROUNDED =
  /[~≈]|\d\s?(?:[kKmM]|bn)(?![\p{L}\d])|(?<!\p{L})(?:about|around|roughly|approximately|nearly|almost|over|circa|ca|rund|etwa|knapp|fast|environ|thousand|millions?|billions?|tausend|tsd|mio|mrd|millionen|milliarden|milliards?)(?!\p{L})/iu;
const SHARE = /%|(?<!\p{L})(?:per ?cent|prozent|pour cent)/iu;

/**
 * Whether a figure of a claim may come from those of a table's row: as it stands there, in thousands,
 * rounded where the claim sounds so, or worked out of two others as their sum, difference or growth.
 */
export function mayComeFrom(row: ReadonlySet<string>, figure: string, claim: string): boolean {
  const value = Number(figure);
  if (UNITS.some((unit) => row.has(unit === 1 ? figure : String(value / unit)))) return true;
  const values = [...row].slice(0, MOST_FIGURES).map(Number);
  const isNear = (other: number, slack: number) =>
    ALL_UNITS.some((unit) => Math.abs(Math.abs(other) * unit - value) <= slack);
  if (ROUNDED.test(claim) && values.some((one) => isNear(one, lastPlace(figure) / 2))) return true;
  const isShare = SHARE.test(claim);
  return values.some((one, at) =>
    values.slice(at + 1).some((other) => {
      if (isNear(one + other, 0.001) || isNear(one - other, 0.001)) return true;
      const growths = [one / other - 1, other / one - 1].map((growth) => Math.abs(100 * growth));
      return isShare && growths.some((one) => Math.abs(one - value) <= lastPlace(figure) / 2);
    }),
  );
}

/** The value of a figure's last place that isn't zero: 0.1 for "12.5", and 10000 for "1250000". */
function lastPlace(figure: string): number {
  const [whole = "", decimals = ""] = figure.split(".");
  return decimals ? 10 ** -decimals.length : 10 ** (/0*$/.exec(whole)?.[0].length ?? 0);
}
