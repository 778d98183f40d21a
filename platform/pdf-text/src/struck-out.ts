import type { TextContent } from "pdfjs-dist/types/src/display/api.js";
import { byDirection, type DrawnText } from "./drawn-text.ts";
import { isRightToLeft } from "./reading-order.ts";

/** The bounds of something painted, in the PDF's own space. */
type Box = [left: number, bottom: number, right: number, top: number];

/** What is painted on a page besides text. `patches/pdfjs-dist.patch` adds it to pdf.js. */
export function paintedBoxes({ items }: TextContent): Box[] {
  return items.flatMap((item) => {
    const { type, bounds } = item as { type?: string; bounds?: Box[] };
    return type === "paths" ? bounds! : [];
  });
}

/** A line and a text in the direction of the text: `start` and `end` along it, `height` across. */
interface Line {
  start: number;
  end: number;
  height: number;
}

interface PlacedText extends Line {
  drawn: DrawnText;
  /** Where each letter begins, and where the last one ends. */
  edges: readonly number[];
}

/** A page with more lines has charts on it, and hardly a redline. */
const MAX_LINES = 2000;
/** In letter sizes: how thick a line is at most, where it strikes letters out, and how exactly it fits them. */
const MAX_THICKNESS = 0.15;
const [LOWEST, HIGHEST] = [0.12, 0.5];
const TOLERANCE = 0.2;

/**
 * Cuts texts where their struck-out letters begin and end. A line strikes letters out if it crosses them in
 * their middle, and begins and ends with them: a table's border and a fraction's line don't.
 */
export function withStrikes(texts: readonly DrawnText[], boxes: readonly Box[]): DrawnText[] {
  const struck = new Map<DrawnText, [from: number, to: number][]>();
  for (const group of boxes.length > 0 ? byDirection(texts) : []) {
    const { angle, size } = group[0]!;
    const lines = withoutCopies(boxes.flatMap((box) => lineOf(box, angle, size)));
    if (lines.length > MAX_LINES) continue;
    const placed = group.map((drawn) => placedText(drawn, angle)).sort(byHeight);
    const largest = group.reduce((most, text) => Math.max(most, text.size), 0);
    for (const line of lines) {
      const lowest = firstFrom(placed, line.height - HIGHEST * largest, ({ height }) => height);
      const highest = firstFrom(placed, line.height, ({ height }) => height);
      for (const { drawn, from, to } of crossedBy(line, placed.slice(lowest, highest))) {
        const ranges = struck.get(drawn);
        if (ranges) ranges.push([from, to]);
        else struck.set(drawn, [[from, to]]);
      }
    }
  }
  if (struck.size === 0) return [...texts];
  return texts.flatMap((text) => cut(text, struck.get(text) ?? []));
}

function alongText(x: number, y: number, angle: number): [along: number, across: number] {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  return [x * cos + y * sin, y * cos - x * sin];
}

/** A box as a line in the direction of the text; nothing if it is none. */
function lineOf([left, bottom, right, top]: Box, angle: number, size: number): Line | [] {
  const [start, low] = alongText(left, bottom, angle);
  const [end, high] = alongText(right, top, angle);
  if (Math.abs(high - low) > MAX_THICKNESS * size || Math.abs(end - start) < size / 4) return [];
  return {
    start: Math.min(start, end),
    end: Math.max(start, end),
    height: (low + high) / 2,
  };
}

const byHeight = (a: Line, b: Line) => a.height - b.height;

/** The lines without those that lie on others. */
function withoutCopies(lines: readonly Line[]): Line[] {
  const visible: Line[] = [];
  for (const line of lines.toSorted((a, b) => byHeight(a, b) || a.start - b.start)) {
    const before = visible.at(-1);
    if (before?.height !== line.height || line.end > before.end) visible.push(line);
  }
  return visible;
}

/** The place of the first item whose number is not less than this. The numbers must not fall. */
function firstFrom<Item>(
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

function placedText(drawn: DrawnText, angle: number): PlacedText {
  const [start, height] = alongText(...drawn.origin, angle);
  const edges = edgesOf(drawn).map((edge) => start + edge);
  return { drawn, edges, start, end: start + drawn.length, height };
}

/** Where the letters of a text begin, from its start. Those of right-to-left scripts count as one. */
function edgesOf({ text, length, letterEnds }: DrawnText): number[] {
  if (isRightToLeft({ text })) return [0, ...Array(text.length - 1).fill(length / 2), length];
  const letters = text.trimEnd().length;
  const isExact = letterEnds && letterEnds.length >= letters && letterEnds.length <= text.length;
  return Array.from({ length: text.length + 1 }, (_, index) => {
    if (index === 0) return 0;
    if (isExact) return letterEnds[index - 1] ?? length;
    return (Math.min(index, letters) * length) / letters;
  });
}

/** The letters that a line strikes out, by their texts. */
function crossedBy(line: Line, texts: readonly PlacedText[]) {
  const crossed = texts.filter(({ drawn: { size }, start, end, height }) => {
    const rise = (line.height - height) / size;
    return (
      rise > LOWEST &&
      rise < HIGHEST &&
      Math.min(end, line.end) - Math.max(start, line.start) > TOLERANCE * size
    );
  });
  const first = crossed.reduce((least, { start }) => Math.min(least, start), Infinity);
  const last = crossed.reduce((most, { end }) => Math.max(most, end), -Infinity);
  const slack = TOLERANCE * (crossed[0]?.drawn.size ?? 0);
  if (line.start < first - slack || line.end > last + slack) return [];
  return crossed.map(({ drawn, edges }) => ({
    drawn,
    from: nearest(edges, line.start),
    to: nearest(edges, line.end),
  }));
}

function nearest(edges: readonly number[], place: number): number {
  const next = firstFrom(edges, place, (edge) => edge);
  const isBefore = place - (edges[next - 1] ?? -Infinity) < (edges[next] ?? Infinity) - place;
  return isBefore ? next - 1 : next;
}

function cut(drawn: DrawnText, strikes: readonly [from: number, to: number][]): DrawnText[] {
  const edges = edgesOf(drawn);
  const places = new Set([0, ...strikes.flat(), drawn.text.length]);
  const sorted = [...places].sort((a, b) => a - b);
  return sorted.slice(0, -1).map((from, index) => {
    const to = sorted[index + 1]!;
    const isStruck = strikes.some((strike) => strike[0] <= from && to <= strike[1]);
    const [x, y] = drawn.origin;
    const start = edges[from]!;
    return {
      ...drawn,
      text: drawn.text.slice(from, to),
      origin: [x + start * Math.cos(drawn.angle), y + start * Math.sin(drawn.angle)],
      length: edges[to]! - start,
      ...(isStruck && { isStruck }),
    };
  });
}
