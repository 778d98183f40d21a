import { type Language, opensWithFigure } from "@kyr/node-kit/prose.ts";

/** The number that a line of Markdown opens with, such as "2.1 Rent", "**3. Term**" and "{#Section 2.1} Law". */
const NUMBER =
  /^([\s#*]*(?:\{#)?(?:\p{L}{2,}\s|§+\s?)?)(\d{1,3}(?:\.\d{1,3})+|\d{1,3}(?=[.)}]))(?=[.:)}]*(?:\([^()\s]+\)\}?)*\s+["“„«*(]*\p{Lu})/u;

interface Shift {
  /** The number of the block that the text is put beside, as the model has seen it. */
  seen: string;
  /** The number that it has since another change, such as a new clause further up. */
  now: string;
  /** What was put there just before, so that the text goes on from it. */
  earlier: string;
  /** Whether the text comes before the block, and so takes its number. */
  takesPlace: boolean;
  language: Language | undefined;
}

/** A new text that the model has numbered as it has seen the document, with the numbers that clauses have now. */
export function withShiftedNumbers(
  text: string,
  { seen, now, earlier, takesPlace, language }: Shift,
): string {
  const [known, current] = [partsOf(seen), partsOf(now)];
  const lines = text.split("\n");
  const numberIn = (line: string) => (opensWithFigure(line, language) ? null : NUMBER.exec(line));
  const written = [...earlier.split("\n"), ...lines].map(numberIn).find(Boolean);
  const first = partsOf(written?.[2] ?? "");
  const isAsSeen = isBeside(first, known, takesPlace) && !isBeside(first, current, takesPlace);
  if (known.length !== current.length || !isAsSeen) return text;
  const old = takesPlace && first.length === known.length ? first : known;
  const shifted = (number: string) => {
    const parts = partsOf(number);
    const isSibling = (at: number) =>
      parts.slice(0, at).every((part, index) => part === old[index]);
    return parts
      .map((part, at) => (at < old.length && isSibling(at) ? part + current[at]! - old[at]! : part))
      .join(".");
  };
  return lines
    .map((line) => {
      const [opening, before, number] = numberIn(line) ?? [];
      return opening === undefined ? line : before + shifted(number!) + line.slice(opening.length);
    })
    .join("\n");
}

/** The figures of a clause's number; those of "Section 2.01(a)" are 2 and 1. */
function partsOf(number: string): number[] {
  const [figures] = /\d+(?:\.\d+)*/.exec(number) ?? [];
  return figures?.split(".").map(Number) ?? [];
}

/**
 * Whether a clause with this number comes right after one with the other, or within it. One that is put before the
 * other takes its number, or is the last within the clause above.
 */
function isBeside(number: readonly number[], other: readonly number[], isBefore: boolean): boolean {
  const last = Math.min(number.length, isBefore ? other.length : other.length + 1) - 1;
  if (last < 0 || (!isBefore && last < number.length - 1)) return false;
  if (number.slice(0, last).some((part, at) => part !== other[at])) return false;
  const distance = number[last]! - (other[last] ?? 0);
  if (number.length > last + 1) return distance === -1;
  return distance === 1 || (isBefore && distance === 0);
}
