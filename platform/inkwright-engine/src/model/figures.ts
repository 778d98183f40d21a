// Numbers as people write them into tables, such as "1,234.50", "€ 1.234,50", "12 h" or "(30)".

export interface Figure {
  readonly value: number;
  /** How many digits stand behind the decimal point. */
  readonly decimals: number;
}

/** What the numbers of a table show about how numbers are written there. */
export interface Notation {
  /** The decimal point, if any number has one. */
  readonly point: string | undefined;
  /** What stands between thousands, if anything does. */
  readonly group: string | undefined;
}

/** The digits of a number, with its groups and decimals. */
const DIGITS = /\d+(?:(?:[.,]|['’ \u00a0\u202f](?=\d{3}(?!\d)))\d+)*/;

/** A whole number, and what groups it. */
const WHOLE = /^(?:\d+|\d{1,3}(\D)\d{3}(?:\1\d{3})*)$/;

/** What is longer, or has longer words beside the number, is no figure but a text. */
const LONGEST = 40;
const LONGEST_UNIT = 4;

/** The only number of a text, if that has nothing else but a unit or currency. */
export function figureIn(text: string, { point }: Notation): Figure | null {
  const found = text.length > LONGEST ? null : DIGITS.exec(text);
  if (!found) return null;
  const before = text.slice(0, found.index);
  const others = before + text.slice(found.index + found[0].length);
  if (/\d/.test(others) || others.replace(/\P{L}/gu, "").length > LONGEST_UNIT) return null;
  const [whole, decimals] = parted(found[0], point);
  if (!WHOLE.test(whole)) return null;
  const size = Number(`${whole.replace(/\D/g, "")}.${decimals}`) / (others.includes("%") ? 100 : 1);
  return { value: /[-−–(]/.test(before) ? -size : size, decimals: decimals.length };
}

/** How most numbers in these texts are written. */
export function notationIn(texts: Iterable<string>): Notation {
  const points: string[] = [];
  const groups: string[] = [];
  for (const text of texts) {
    const digits = text.length > LONGEST ? undefined : DIGITS.exec(text)?.[0];
    if (!digits) continue;
    const point = pointOf(digits);
    if (point) points.push(point);
    const [, group] = WHOLE.exec(parted(digits, point)[0]) ?? [];
    if (group) groups.push(group);
  }
  const point = mostFrequent(points);
  return { point, group: mostFrequent(groups.filter((each) => each !== point)) };
}

function mostFrequent(signs: readonly string[]): string | undefined {
  const counts = [...Map.groupBy(signs, (sign) => sign)];
  return counts.sort(([, a], [, b]) => b.length - a.length)[0]?.[0];
}

/** A text with another number in the place of its own. Thousands are only grouped if they were, or `groups` is set. */
export function withFigure(
  text: string,
  { value, decimals }: Figure,
  { point, group }: Notation,
  groups: boolean,
): string {
  const { index, 0: digits } = DIGITS.exec(text)!;
  const [old] = parted(digits, point);
  const sign = point ?? (group === "." ? "," : ".");
  const isGrouped = groups || (old.length > 3 ? /\D/.test(old) : group !== undefined);
  // 1.005 is a little less than that inside, and would be rounded down.
  const [whole, rest] = (Math.abs(value) + 1e-9).toFixed(decimals).split(".");
  const grouped = whole!.replace(
    /\B(?=(?:\d{3})+$)/g,
    isGrouped ? (group ?? (sign === "." ? "," : ".")) : "",
  );
  const before = text.slice(0, index).replace(/[-−–(]/, "");
  const after = text.slice(index + digits.length).replace(")", "");
  return `${value < 0 ? "-" : ""}${before}${grouped}${rest ? sign + rest : ""}${after}`;
}

/** The whole number and the decimals. */
function parted(digits: string, point: string | undefined): [whole: string, decimals: string] {
  const sign = pointOf(digits) ?? point;
  const at = sign ? digits.indexOf(sign) : -1;
  return at < 0 || at !== digits.lastIndexOf(sign!)
    ? [digits, ""]
    : [digits.slice(0, at), digits.slice(at + 1)];
}

/** The decimal point of a number that can't be read otherwise: a sign before three digits may group them. */
function pointOf(digits: string): string | undefined {
  const [, sign, decimals] = /([.,])(\d+)$/.exec(digits) ?? [];
  if (!sign || digits.indexOf(sign) !== digits.lastIndexOf(sign)) return undefined;
  return decimals!.length !== 3 || digits.startsWith("0") ? sign : undefined;
}
