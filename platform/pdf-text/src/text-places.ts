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
export function edgesOf(drawn: DrawnText): number[] {
  const edgeAt = edgeFinder(drawn);
  return Array.from({ length: drawn.text.length + 1 }, (_, index) => edgeAt(index));
}

/** Where the spaces at the end of a text begin, from its start. */
export function endOfLetters(drawn: DrawnText): number {
  return edgeFinder(drawn)(drawn.text.trimEnd().length);
}

function edgeFinder({ text, length, letterEnds }: DrawnText): (index: number) => number {
  if (isRightToLeft({ text }))
    return (index) => (index === 0 ? 0 : index < text.length ? length / 2 : length);
  const letters = text.trimEnd().length;
  const isExact = letterEnds && letterEnds.length >= letters && letterEnds.length <= text.length;
  return (index) => {
    if (index === 0) return 0;
    if (isExact) return letterEnds[index - 1] ?? length;
    return (Math.min(index, letters) * length) / letters;
  };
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
      // Of a text that isn't seen, no part is.
      ...(sorted.length > 2 && { seen: drawn.seen === "" ? "" : undefined }),
      objects: drawn.objects?.filter((at) => at >= from && at < to).map((at) => at - from),
      origin: [x + start * Math.cos(drawn.angle), y + start * Math.sin(drawn.angle)],
      length: edges[end]! - start,
      letterEnds: edges.slice(from + 1, to + 1).map((edge) => edge - start),
      ...markOf(from, to),
    };
  });
}

/**
 * Cuts texts between words that were drawn apart: the cells of narrow columns stand so close that pdf.js takes
 * them for one text. Where a program draws the words of all texts one by one, only amounts are surely cells.
 */
export function withObjectsApart(texts: readonly DrawnText[]): DrawnText[] {
  const starts = texts.map(objectStarts);
  const inWords = areDrawnInWords(texts, starts);
  return texts.flatMap((drawn, index) => {
    const cells = [...starts[index]!].filter((at) => !inWords || isBehindAmount(drawn.text, at));
    return cells.length > 0 ? cutAt(drawn, cells) : drawn;
  });
}

/** The words, but for the first, with which the program began to draw anew. */
function objectStarts(drawn: DrawnText): Set<number> {
  const { text, objects } = drawn;
  if (!objects || isRightToLeft(drawn)) return new Set();
  const words = objects.map((at) => (text[at] === " " ? at + 1 : at));
  return new Set(words.filter((at) => text[at - 1] === " " && at < text.length));
}

/** Whether the words of a text are mostly drawn apart. One with a capital, or behind a figure, may begin a cell. */
function areDrawnInWords(
  texts: readonly DrawnText[],
  starts: readonly ReadonlySet<number>[],
): boolean {
  let [apart, together] = [0, 0];
  for (const [place, { text }] of texts.entries()) {
    for (const { index } of text.matchAll(/(?<=\p{L} )\p{Ll}/gu)) {
      if (starts[place]!.has(index)) apart++;
      else together++;
    }
  }
  return apart > together;
}

/** Whether a figure follows an amount with decimals or thousands. */
function isBehindAmount(text: string, at: number): boolean {
  const before = text.slice(Math.max(0, at - 10), at);
  return /[.,]\d+\S{0,3} $/.test(before) && /^\S{0,3}\d/.test(text.slice(at, at + 4));
}
