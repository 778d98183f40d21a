import { AMOUNTS_APART } from "./amounts.ts";
import type { DrawnText } from "./drawn-text.ts";
import { isRightToLeft } from "./reading-order.ts";

/** Turns a place in the PDF's own space to the direction of a text. */
export function alongText(x: number, y: number, angle: number): [along: number, across: number] {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  return [x * cos + y * sin, y * cos - x * sin];
}

/** The place of the first item whose number is not less than this. The numbers must not fall. */
export function firstFrom<Item>(
  items: readonly Item[],
  least: number,
  numberOf: (item: Item) => number,
): number {
  let [start, end] = [0, items.length];
  while (start < end) {
    const middle = (start + end) >> 1;
    if (numberOf(items[middle]!) < least) start = middle + 1;
    else end = middle;
  }
  return start;
}

/** Where the letters of a text begin, from its start. Those of right-to-left scripts count as one. */
export function edgesOf({ text, length, letterEnds }: DrawnText): number[] {
  if (isRightToLeft({ text })) return [0, ...Array(text.length - 1).fill(length / 2), length];
  const letters = text.trimEnd().length;
  const isExact = letterEnds && letterEnds.length >= letters && letterEnds.length <= text.length;
  return Array.from({ length: text.length + 1 }, (_, index) => {
    if (index === 0) return 0;
    if (isExact) return letterEnds[index - 1] ?? length;
    return (Math.min(index, letters) * length) / letters;
  });
}

/** Cuts a text before these letters. `markOf` tells what is special about a part. */
export function cutAt(
  drawn: DrawnText,
  letters: readonly number[],
  markOf: (from: number, to: number) => Partial<DrawnText> = () => ({}),
): DrawnText[] {
  const edges = edgesOf(drawn);
  const places = new Set([0, ...letters, drawn.text.length]);
  const sorted = [...places].sort((a, b) => a - b);
  return sorted.slice(0, -1).map((from, index) => {
    const to = sorted[index + 1]!;
    const [x, y] = drawn.origin;
    const start = edges[from]!;
    return {
      ...drawn,
      text: drawn.text.slice(from, to),
      seen: sorted.length > 2 ? undefined : drawn.seen,
      origin: [x + start * Math.cos(drawn.angle), y + start * Math.sin(drawn.angle)],
      length: edges[to]! - start,
      letterEnds: edges.slice(from + 1, to + 1).map((edge) => edge - start),
      ...markOf(from, to),
    };
  });
}

/** Cuts texts between amounts: those of narrow columns stand so close that pdf.js takes them for one text. */
export function withAmountsApart(texts: readonly DrawnText[]): DrawnText[] {
  return texts.flatMap((drawn) => {
    if (drawn.text.search(AMOUNTS_APART) < 0 || isRightToLeft(drawn)) return drawn;
    const places = drawn.text.matchAll(AMOUNTS_APART).map(({ index }) => index + 1);
    return cutAt(drawn, [...places]);
  });
}
