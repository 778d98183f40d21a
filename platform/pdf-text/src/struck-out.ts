import { byDirection, type DrawnText } from "./drawn-text.ts";
import type { PaintedPath } from "./painted-paths.ts";
import { alongText, cutAt, edgesOf, firstFrom } from "./text-places.ts";

/** A line and a text in the direction of the text: `start` and `end` along it, `height` across. */
interface Line {
  start: number;
  end: number;
  height: number;
}

interface PlacedText extends Line {
  drawn: DrawnText;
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
export function withStrikes(
  texts: readonly DrawnText[],
  paths: readonly PaintedPath[],
): DrawnText[] {
  const struck = new Map<DrawnText, [from: number, to: number][]>();
  for (const group of paths.length > 0 ? byDirection(texts) : []) {
    const { angle, size } = group[0]!;
    const lines = withoutCopies(paths.flatMap((path) => lineOf(path, angle, size)));
    if (lines.length === 0 || lines.length > MAX_LINES) continue;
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
  return texts.flatMap((text) => {
    const strikes = struck.get(text) ?? [];
    const isStruck = (from: number, to: number) =>
      strikes.some((strike) => strike[0] <= from && to <= strike[1]);
    return cutAt(text, strikes.flat(), (from, to) =>
      isStruck(from, to) ? { isStruck: true } : {},
    );
  });
}

/** A path as a line in the direction of the text; nothing if it is none. */
function lineOf([left, bottom, right, top]: PaintedPath, angle: number, size: number): Line | [] {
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

function placedText(drawn: DrawnText, angle: number): PlacedText {
  const [start, height] = alongText(...drawn.origin, angle);
  return { drawn, start, end: start + drawn.length, height };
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
  return crossed.map(({ drawn, start }) => {
    const edges = edgesOf(drawn);
    return {
      drawn,
      from: nearest(edges, line.start - start),
      to: nearest(edges, line.end - start),
    };
  });
}

function nearest(edges: readonly number[], place: number): number {
  const next = firstFrom(edges, place, (edge) => edge);
  const isBefore = place - (edges[next - 1] ?? -Infinity) < (edges[next] ?? Infinity) - place;
  return isBefore ? next - 1 : next;
}
