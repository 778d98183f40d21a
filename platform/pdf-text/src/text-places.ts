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
    const end = from + drawn.text.slice(from, to).trimEnd().length;
    return {
      ...drawn,
      text: drawn.text.slice(from, to),
      ...(sorted.length > 2 && { seen: undefined, objects: undefined }),
      origin: [x + start * Math.cos(drawn.angle), y + start * Math.sin(drawn.angle)],
      length: edges[end]! - start,
      letterEnds: edges.slice(from + 1, to + 1).map((edge) => edge - start),
      ...markOf(from, to),
    };
  });
}

/**
 * Cuts texts between words that were drawn apart: the cells of narrow columns stand so close that pdf.js takes
 * them for one text.
 */
export function withObjectsApart(texts: readonly DrawnText[]): DrawnText[] {
  return texts.flatMap((drawn) => {
    const { text, objects } = drawn;
    if (!objects || isRightToLeft(drawn)) return drawn;
    const words = objects.map((at) => (text[at] === " " ? at + 1 : at));
    const starts = words.filter((at) => text[at - 1] === " " && at < text.length);
    return starts.length > 0 ? cutAt(drawn, starts) : drawn;
  });
}
