import type { InlineRun } from "./edit-lines.ts";

/** One change of words. Everything but `segments` is taken from the old text. */
export interface WordHunk {
  /** The text before the change. */
  prefix: string;
  /** What the change replaces; empty for a pure insertion. */
  old: string;
  segments: InlineRun[];
  /** For a pure insertion: the word that it goes beside, and the text before that word. */
  anchor: { placement: "before" | "after"; head: string; word: string } | null;
}

/** Token positions; the ends are exclusive. */
interface Span {
  oldStart: number;
  oldEnd: number;
  newStart: number;
  newEnd: number;
}

/** Makes one common word outweigh any number of common gaps. */
const WORD_WEIGHT = 4096;

/** The changes that turn a text into a new one, so that an edit rewrites only the words that differ. */
export function wordHunks(before: string, after: readonly InlineRun[]): WordHunk[] {
  const newText = after.map(({ text }) => text).join("");
  const a = tokens(before);
  const b = tokens(newText);
  const textOf = (list: string[], from: number, to: number) => list.slice(from, to).join("");
  return differingSpans(a, b).map(({ oldStart, oldEnd, newStart, newEnd }) => {
    const prefix = textOf(a, 0, oldStart);
    const begin = textOf(b, 0, newStart).length;
    let end = textOf(b, 0, newEnd).length;
    let old = textOf(a, oldStart, oldEnd);
    while (old.length > 1 && old.endsWith(" ") && end - begin > 1 && newText[end - 1] === " ") {
      old = old.slice(0, -1);
      end--;
    }
    const segments = runsWithin(after, begin, end);
    if (old !== "") return { prefix, old, segments, anchor: null };
    const next = a[oldStart];
    const anchor: WordHunk["anchor"] =
      next === undefined
        ? { placement: "after", head: textOf(a, 0, -1), word: a.at(-1) ?? "" }
        : { placement: "before", head: prefix, word: next };
    return { prefix, old, segments, anchor };
  });
}

/** The words of a text and the gaps between them. */
function tokens(text: string): string[] {
  return text.match(/\s+|\S+/g) ?? [];
}

/** Spaces between two changed words don't end a span; any other common token does. */
function differingSpans(a: readonly string[], b: readonly string[]): Span[] {
  const common = commonWeights(a, b);
  const spans: Span[] = [];
  let open: Span | undefined;
  let i = 0;
  let j = 0;
  while (i < a.length || j < b.length) {
    if (a[i] === b[j]) {
      if (!/^ +$/.test(a[i]!)) open = undefined;
      i++;
      j++;
      continue;
    }
    if (!open) {
      open = { oldStart: i, oldEnd: i, newStart: j, newEnd: j };
      spans.push(open);
    }
    if (j < b.length && (i === a.length || common(i, j + 1) >= common(i + 1, j))) j++;
    else i++;
    open.oldEnd = i;
    open.newEnd = j;
  }
  return spans;
}

/** The weight of the best common subsequence of the tokens from a[i] and from b[j] on. */
function commonWeights(a: readonly string[], b: readonly string[]) {
  const width = b.length + 1;
  const table = new Int32Array((a.length + 1) * width);
  const common = (i: number, j: number) => table[i * width + j]!;
  for (let i = a.length - 1; i >= 0; i--) {
    const weight = a[i]!.trim() === "" ? 1 : WORD_WEIGHT;
    for (let j = b.length - 1; j >= 0; j--) {
      table[i * width + j] =
        a[i] === b[j]
          ? common(i + 1, j + 1) + weight
          : Math.max(common(i + 1, j), common(i, j + 1));
    }
  }
  return common;
}

function runsWithin(runs: readonly InlineRun[], begin: number, end: number): InlineRun[] {
  let offset = 0;
  return runs.flatMap((run) => {
    const text = run.text.slice(Math.max(0, begin - offset), Math.max(0, end - offset));
    offset += run.text.length;
    return text === "" ? [] : { ...run, text };
  });
}
