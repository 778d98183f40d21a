import { amountOf } from "@kyr/node-kit/amounts.ts";

/** Matches the figures of a regular expression, and the escapes, classes and counts that may hold digits. */
const FIGURE_OR_OTHER =
  /\\.|\[\^?\]?(?:\\.|[^\]\\])*\]?|\{[\d,]*\}|(?<!\d)\d{1,3}(?: \d{3}(?!\d))+(?:\\?[.,]\d+)?|\d+(?:\\?[.,'’]\d+)*/gsu;

/** What follows on digits that are no whole amount, as in "50+" and "\x{20ac}". */
const GOES_ON = /^[*+?{}>\w]/;

/**
 * Lets each amount of a regular expression match in every spelling: "1663\.40" also "1,663.40" and "1 663,40", and
 * "96" also "96,00".
 */
export function withAmountsInAnySpelling(pattern: string): string {
  return pattern.replace(FIGURE_OR_OTHER, (part, at: number) => {
    // In "12.03", the point matches any sign already.
    if (!/^\d/.test(part) || /^\d{1,3}\.\d+$/.test(part)) return part;
    const amount = amountOf(part.replaceAll("\\", ""));
    if (!amount) return part;
    const [whole = "", decimals] = amount.split(".");
    const first = whole.length % 3;
    const groups = [whole.slice(0, first), ...(whole.slice(first).match(/\d{3}/g) ?? [])];
    const grouped = groups.filter(Boolean).join("[.,'’ ]?");
    if (!decimals) {
      const next = pattern.charAt(at + part.length);
      return GOES_ON.test(next) ? grouped : `${grouped}(?:[.,]00?\\b)?`;
    }
    const lastZero = decimals.length === 1 && part.endsWith("0") ? "(?:0|\\b)" : "";
    return `${grouped}[.,]${decimals}${lastZero}`;
  });
}
