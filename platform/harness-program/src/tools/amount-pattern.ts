import { amountOf } from "@kyr/node-kit/amounts.ts";

/** Matches the figures of a regular expression, and the escapes, classes and counts that may hold digits. */
const FIGURE_OR_OTHER =
  /\\.|\[\^?\]?(?:\\.|[^\]\\])*\]?|\{[\d,]*\}|(?<!\d)\d{1,3}(?: \d{3}(?!\d))+(?:\\?[.,]\d+)?|\d+(?:\\?[.,'’]\d+)*/gsu;

/** Lets each amount of a regular expression match in every spelling: "1663\.40" also "1,663.40" and "1 663,40". */
export function withAmountsInAnySpelling(pattern: string): string {
  return pattern.replace(FIGURE_OR_OTHER, (part) => {
    // In "12.03", the point matches any sign already.
    if (!/^\d/.test(part) || /^\d{1,3}\.\d+$/.test(part)) return part;
    const amount = amountOf(part.replaceAll("\\", ""));
    if (!amount) return part;
    const [whole = "", decimals] = amount.split(".");
    const first = whole.length % 3;
    const groups = [whole.slice(0, first), ...(whole.slice(first).match(/\d{3}/g) ?? [])];
    const grouped = groups.filter(Boolean).join("[.,'’ ]?");
    if (!decimals) return grouped;
    const lastZero = decimals.length === 1 && part.endsWith("0") ? "(?:0|\\b)" : "";
    return `${grouped}[.,]${decimals}${lastZero}`;
  });
}
