import { MAX_LINES_LENGTH } from "./tool.ts";

/** A place in a document: a page, line or block, counted from 1, and a number of characters into it. */
export interface Place {
  from: number;
  offset: number;
}

/** A line of a result. A page has many; a line of text or a block is one. */
export interface Entry {
  /** The number of the page, line or block. */
  unit: number;
  /** The text before the tab. */
  label: string;
  text: string;
}

/** What fits into one result. */
export interface Portion {
  lines: string[];
  /** Where to read on, when not all entries fit. */
  next?: Place;
}

/**
 * Takes as many whole pages, lines or blocks as fit into a result. When the first is too large by
 * itself, takes a part of it. The entries begin at `start`; see `skipping`.
 */
export function portionOf(entries: Iterable<Entry>, start: Place): Portion {
  const taken: Entry[] = [];
  let left = MAX_LINES_LENGTH;
  for (const entry of entries) {
    left -= lineOf(entry).length + 1;
    if (left < 0) return endingBefore(entry, taken, start);
    taken.push(entry);
  }
  return { lines: taken.map(lineOf) };
}

function endingBefore(entry: Entry, taken: readonly Entry[], start: Place): Portion {
  const whole = taken.filter(({ unit }) => unit < entry.unit);
  if (whole.length > 0) return { lines: whole.map(lineOf), next: { from: entry.unit, offset: 0 } };
  const part = taken.length > 0 ? taken : [shortened(entry)];
  const skipped = entry.unit === start.from ? start.offset : 0;
  const offset = part.reduce((sum, { text }) => sum + text.length, skipped);
  return { lines: part.map(lineOf), next: { from: entry.unit, offset } };
}

function shortened(entry: Entry): Entry {
  const text = entry.text.slice(0, MAX_LINES_LENGTH - entry.label.length - 2);
  // Half of a surrogate pair is no valid text.
  return { ...entry, text: text.replace(/[\uD800-\uDBFF]$/, "") };
}

function lineOf({ label, text }: Entry): string {
  return `${label}\t${text}`;
}

/** The texts of the entries in a result, without their labels and what stands around them. */
export function textsIn(result: string): string {
  return result
    .split("\n")
    .flatMap((line) => (line.includes("\t") ? line.slice(line.indexOf("\t") + 1) : []))
    .join("\n");
}

/** The entries without the first `offset` characters of the page or block `from`. */
export function* skipping(entries: Iterable<Entry>, { from, offset }: Place): Generator<Entry> {
  let left = offset;
  for (const entry of entries) {
    if (entry.unit !== from || left <= 0) yield entry;
    else if (left < entry.text.length) yield { ...entry, text: entry.text.slice(left) };
    left -= entry.text.length;
  }
}

/** The last page, line or block of which something is shown, when `to` was asked for. */
export function lastShown({ next }: Portion, to: number): number {
  if (!next) return to;
  return next.offset > 0 ? next.from : next.from - 1;
}

/** The sentences of a heading that say how to get the rest, each with a space before it. */
export function howToReadOn({ next }: Portion, unit: "page" | "line" | "block"): string {
  if (!next) return "";
  const readOn = `Read on from ${unit} ${next.from}`;
  if (next.offset === 0) return ` ${readOn}.`;
  return ` The ${unit} is too long to be shown at once. ${readOn} with offset ${next.offset}.`;
}

/** The range that the model asked for, within the `count` that there are. Throws when it is empty. */
export function rangeWithin(
  { from = 1, to }: { from?: number; to?: number },
  count: number,
  units: string,
  name: string,
): [from: number, to: number] {
  if (from > count || (to !== undefined && to < from)) {
    throw new Error(
      `${name} has ${count} ${units}; there are none from ${from} to ${to ?? count}.`,
    );
  }
  return [from, Math.min(to ?? count, count)];
}

/** "page 3", or "pages 3 to 5". */
export function spanOf(unit: string, from: number, to: number): string {
  return from === to ? `${unit} ${from}` : `${unit}s ${from} to ${to}`;
}

/** How many runs of pages are named in one list. */
const MAX_RUNS = 30;

/** Names pages, given in order and counted from 0: "page 3", or "pages 3-5, 9". */
export function listPages(pageIndexes: readonly number[]): string {
  const runs: [first: number, last: number][] = [];
  for (const index of pageIndexes) {
    const run = runs.at(-1);
    if (run?.[1] === index) run[1]++;
    else runs.push([index + 1, index + 1]);
  }
  const named = runs.slice(0, MAX_RUNS);
  const list = named.map(([first, last]) => (first === last ? first : `${first}-${last}`));
  const others = pageIndexes.filter((index) => index >= named.at(-1)![1]).length;
  const rest = others > 0 ? ` and ${others} later ones` : "";
  return `${pageIndexes.length === 1 ? "page" : "pages"} ${list.join(", ")}${rest}`;
}
