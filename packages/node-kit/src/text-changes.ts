import { type Allowance, commonPieces, comparisons, movedUp } from "./common-pieces.ts";

/** A change of a text: what stands between two offsets becomes `insert`. */
export interface TextChange {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
}

/**
 * To compare more than this would hold up a window. What is left then counts as rewritten: in lines of each text, in
 * characters of all lines whose words are compared, and in changes, which are counted together.
 */
export const MOST_LINES = 100_000;
const MOST_CHARACTERS = 400_000;
const MOST_CHANGES = 2000;

const LINE_ENDS = /(?<=\n)/;

/** Chinese and Japanese are written without gaps, so that each character counts as a word. */
export const UNSPACED = String.raw`\p{Ideographic}\p{sc=Hiragana}\p{sc=Katakana}`;

/** Single gaps, and words. */
const WORDS = new RegExp(`\\s|[${UNSPACED}]|[^\\s${UNSPACED}]+`, "gu");

/** The changes from one text to another, in order. They replace whole words and lines. */
export function changesBetween(old: string, now: string): TextChange[] {
  const start = old.slice(0, commonStart(old, now)).lastIndexOf("\n") + 1;
  const lineEnd = old.indexOf("\n", old.length - commonEnd(old, now, start));
  const end = lineEnd < 0 ? 0 : old.length - lineEnd - 1;
  const [rest, newRest] = [old.slice(start, old.length - end), now.slice(start, now.length - end)];
  const whole = { from: start, to: old.length - end, insert: newRest };
  if (rest === newRest) return [];
  if (hasManyLines(rest) || hasManyLines(newRest)) return [whole];
  const allowance = comparisons();
  let characters = MOST_CHARACTERS;
  const byLine = differences(rest.split(LINE_ENDS), newRest.split(LINE_ENDS), allowance);
  const inWords = byLine.flatMap(({ from, to, insert }) => {
    const lines = rest.slice(from, to);
    characters -= lines.length + insert.length;
    const changes =
      characters < 0 || lines === "" || insert === ""
        ? [{ from: 0, to: lines.length, insert }]
        : withoutChance(differences(wordsOf(lines), wordsOf(insert), allowance), lines);
    const offset = start + from;
    return changes.map((each) => ({ ...each, from: offset + each.from, to: offset + each.to }));
  });
  if (inWords.length > MOST_CHANGES) return [whole];
  let grown = 0;
  const places = inWords.map((change) => {
    const newFrom = change.from + grown;
    grown += growthBy(change);
    return { from: change.from, to: change.to, newFrom, newTo: change.to + grown };
  });
  const isLineStart = (at: number) => at === 0 || old[at - 1] === "\n";
  return movedUp(places, old, now, isLineStart).map(({ from, to, newFrom, newTo }) => ({
    from,
    to,
    insert: now.slice(newFrom, newTo),
  }));
}

function hasManyLines(text: string): boolean {
  let lines = 0;
  for (
    let at = text.indexOf("\n");
    at >= 0 && lines <= MOST_LINES;
    at = text.indexOf("\n", at + 1)
  ) {
    lines++;
  }
  return lines > MOST_LINES;
}

/** Strings are compared much faster as a whole than character by character. */
const STRIDE = 4096;

/** The number of characters with which both texts begin. */
export function commonStart(a: string, b: string): number {
  const shorter = Math.min(a.length, b.length);
  let at = 0;
  while (at + STRIDE < shorter && a.startsWith(b.slice(at, at + STRIDE), at)) at += STRIDE;
  while (at < shorter && a.charCodeAt(at) === b.charCodeAt(at)) at++;
  return at;
}

/** The number of characters with which both texts end, after a common start. */
export function commonEnd(a: string, b: string, start: number): number {
  const shorter = Math.min(a.length, b.length) - start;
  let length = 0;
  while (
    length + STRIDE < shorter &&
    a.endsWith(b.slice(b.length - length - STRIDE, b.length - length), a.length - length)
  )
    length += STRIDE;
  while (
    length < shorter &&
    a.charCodeAt(a.length - 1 - length) === b.charCodeAt(b.length - 1 - length)
  )
    length++;
  return length;
}

function wordsOf(text: string): string[] {
  return text.match(WORDS) ?? [];
}

function differences(
  old: readonly string[],
  now: readonly string[],
  allowance: Allowance,
): TextChange[] {
  const changes: TextChange[] = [];
  let [i, j, offset] = [0, 0, 0];
  for (const [nextI, nextJ] of [
    ...commonPieces(old, now, undefined, allowance),
    [old.length, now.length] as const,
  ]) {
    const [gone, insert] = [old.slice(i, nextI).join(""), now.slice(j, nextJ).join("")];
    if (gone !== insert) changes.push({ from: offset, to: offset + gone.length, insert });
    offset += gone.length + (old[nextI]?.length ?? 0);
    [i, j] = [nextI + 1, nextJ + 1];
  }
  return changes;
}

/** Joins changes of a line that have between them less than each has changed: that is the same by chance. */
function withoutChance(changes: readonly TextChange[], old: string): TextChange[] {
  const joined: TextChange[] = [];
  const size = ({ from, to, insert }: TextChange) => Math.max(to - from, insert.length);
  for (let change of changes) {
    for (let last = joined.at(-1); last; last = joined.at(-1)) {
      const between = old.slice(last.to, change.from);
      if (between.includes("\n") || between.length >= Math.min(size(last), size(change))) break;
      const insert = last.insert + between + change.insert;
      change = { from: last.from, to: change.to, insert };
      joined.pop();
    }
    joined.push(change);
  }
  return joined;
}

function growthBy({ from, to, insert }: TextChange): number {
  return insert.length - (to - from);
}
