// Numbers as people write them into tables, such as "1,234.50", "€ 1.234,50", "12 h" or "(30)".

export interface Figure {
  readonly value: number;
  /** How many digits stand behind the decimal point. "25%" is mostly 0.25, and so has two. */
  readonly decimals: number;
}

/** What the numbers of a table show about how numbers are written there. */
export interface Notation {
  /** The decimal point, if any number has one. */
  readonly point: string | undefined;
  /** What stands between thousands, if anything does. */
  readonly group: string | undefined;
  /** Whether a number with letters beside it is a text. */
  readonly isBare?: boolean;
  /** Whether "25%" is 25. */
  readonly hasPlainPercents?: boolean;
  /** Where a number may have notes, as in "1.5 (was 2)" or also in "about 1.5". Without these, both are texts. */
  readonly notes?: "behind" | "around";
}

/** The digits of a number, with its groups and decimals. */
const DIGITS = /\d+(?:(?:[.,]|['’ \u00a0\u202f](?=\d{3}(?!\d)))\d+)*/;

/** A time, fraction or date, such as "8:30", "1h30", "3 1/2" or "2024-03-12". Its first number alone says nothing. */
const IN_PARTS = /\d+(?::|\s?h\s?|(?:\s\d+)?\/|-\d+-)\d/;

/** A number, maybe behind a currency such as "€", "CHF" or "Fr.", but not that of a name such as "A4" or "INV-17". */
const AMOUNT = String.raw`(?:S?Fr|kr)?[^\p{Ll}\d(]*(?<!\b\p{L}{1,2}|\p{L}-)(?!${IN_PARTS.source})${DIGITS.source}(?:\s?%)?`;

const FIRST_AMOUNT = new RegExp(`^${AMOUNT}`, "u");

/** The last number, behind at most a word, as in "about 2" or "was 2, now 1.5", but not in "see item 3". */
const LAST_AMOUNT = new RegExp(
  String.raw`(?:^|\d\D*[,;)]\s)(?:\p{L}+\.?\s)?(${AMOUNT})(?=[^\d(]*(?:\(|$))`,
  "u",
);

/** A whole number, and what groups it. */
const WHOLE = /^(?:\d+|\d{1,3}(\D)\d{3}(?:\1\d{3})*)$/;

/** What is added before a number is rounded: 1.005 is a little less than that inside, and would be rounded down. */
export const ROUNDS_UP = 1e-9;

/** What stands before a negative number, or behind it, as in some accounts. */
const NEGATIVE = /[-−–(]/;
const NEGATIVE_BEHIND = /^[-−–](?!\p{L})/u;

/** Square and cubic metres, as they are typed. */
const AREA_OR_VOLUME = /m[23]\b/;

/** What is longer, or has more letters beside the number, is no figure but a text. */
const LONGEST = 40;
const MOST_LETTERS = 4;

/** Such as "12 months", which has a longer unit. */
const WITH_UNIT = /^\P{L}*\d\P{L}*\p{L}+\P{L}*$/u;

/** The number that a text stands for, such as "12 h". */
export function figureIn(text: string, notation: Notation): Figure | null {
  const figure = onlyFigureIn(text, notation);
  if (figure || !notation.notes) return figure;
  const [first] = FIRST_AMOUNT.exec(text) ?? [];
  const canBeLast = notation.notes === "around" && text.length <= LONGEST;
  const amount = first ?? (canBeLast ? LAST_AMOUNT.exec(text)?.[1] : undefined);
  return amount ? onlyFigureIn(amount, notation) : null;
}

/** The only number of a text, if that has nothing else but a unit or currency. */
function onlyFigureIn(text: string, notation: Notation): Figure | null {
  const found = text.length > LONGEST ? null : DIGITS.exec(text);
  if (!found) return null;
  const [before, after] = aroundIn(text, found);
  const others = before + after.replace(AREA_OR_VOLUME, "m");
  const letters = others.replace(/\P{L}/gu, "").length;
  if (/\d/.test(others) || (notation.isBare && letters > 0)) return null;
  if (letters > MOST_LETTERS && !WITH_UNIT.test(text)) return null;
  const [whole, decimals] = parted(found[0], notation.point);
  if (!WHOLE.test(whole)) return null;
  const shift = shiftIn(others, notation);
  const size = Number(`${whole.replace(/\D/g, "")}.${decimals}`) / 10 ** shift;
  return { value: isNegative(before, after) ? -size : size, decimals: decimals.length + shift };
}

/** What stands before and behind the digits of a number. */
function aroundIn(text: string, { index, 0: digits }: RegExpExecArray): [string, string] {
  return [text.slice(0, index), text.slice(index + digits.length)];
}

function isNegative(before: string, after: string): boolean {
  return NEGATIVE.test(before) || NEGATIVE_BEHIND.test(after);
}

/** How far the decimal point of a number is moved by what stands beside it. */
function shiftIn(others: string, { hasPlainPercents }: Notation): number {
  return others.includes("%") && !hasPlainPercents ? 2 : 0;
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

/** A text with another number in the place of its own, written as that was, or like a picture such as "#,##0;(#,##0)". */
export function withFigure(
  text: string,
  { value, decimals }: Figure,
  notation: Notation,
  picture: string,
): string {
  const found = DIGITS.exec(text)!;
  const [before, after] = aroundIn(text, found);
  const [old] = parted(found[0], notation.point);
  const isKnown = notation.point !== undefined || notation.group !== undefined;
  const { point: knownPoint, group } = isKnown ? notation : notationIn([text]);
  const point = knownPoint ?? (group === "." ? "," : ".");
  const isGrouped =
    /#[.,]##/.test(picture) || (old.length > 3 ? /\D/.test(old) : group !== undefined);
  const separator = group ?? (point === "." ? "," : ".");
  const shift = shiftIn(after + before, notation);
  const [whole, rest] = (Math.abs(value) * 10 ** shift + ROUNDS_UP)
    .toFixed(Math.max(0, decimals - shift))
    .split(".");
  const grouped = whole!.replace(/\B(?=(?:\d{3})+$)/g, isGrouped ? separator : "");
  const number = grouped + (rest ? point + rest : "");
  if (value < 0 === isNegative(before, after)) return before + number + after;
  const positive =
    before.replace(NEGATIVE, "") + number + after.replace(NEGATIVE_BEHIND, "").replace(")", "");
  if (value >= 0) return positive;
  return picture.includes("(") ? `(${positive})` : `-${positive}`;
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
