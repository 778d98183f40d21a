import { commonPieces, movedUp } from "./common-pieces.ts";
import { findTogether, hasInOrder } from "./piece-search.ts";

/** A change of a text: what stands between two offsets becomes `insert`. */
export interface TextChange {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
}

/** Comparing the words of more characters than this could hold up a window for seconds. */
const MOST_COMPARED = 2_000_000;

const LINE_ENDS = /(?<=\n)/;

/** Lines, each with the empty ones around it. */
const LINES = /\s*\S.*\n*|\s+/g;

/** Chinese and Japanese are written without gaps, so that each character counts as a word. */
export const UNSPACED = String.raw`\p{Ideographic}\p{sc=Hiragana}\p{sc=Katakana}`;

/** The mark of a list item, a quotation or a heading. */
const OPENING = /^[ \t]*(?:[-*+>]|#{1,6}|\d+[.)])[ \t]+/;

/** Single gaps, and words. */
const WORDS = new RegExp(`\\s|[${UNSPACED}]|[^\\s${UNSPACED}]+`, "gu");

const HAS_LETTER = /[\p{L}\p{N}]/u;

const NEEDS_GAP = new RegExp(`[^\\s${UNSPACED}]`, "u");

/** The changes from one text to another, in order. They replace whole words and lines. */
export function changesBetween(old: string, now: string): TextChange[] {
  const start = commonStart(old, now);
  const end = commonEnd(old, now, start);
  const [rest, newRest] = [old.slice(start, old.length - end), now.slice(start, now.length - end)];
  const byLine = differences(rest.split(LINE_ENDS), newRest.split(LINE_ENDS));
  const inWords = byLine.flatMap(({ from, to, insert }) => {
    const lines = rest.slice(from, to);
    const isLong = lines.length + insert.length > MOST_COMPARED;
    const changes =
      isLong || lines === "" || insert === ""
        ? [{ from: 0, to: lines.length, insert }]
        : withoutChance(differences(wordsOf(lines), wordsOf(insert)), lines);
    const offset = start + from;
    return changes.map((each) => ({ ...each, from: offset + each.from, to: offset + each.to }));
  });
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

/** Strings are compared much faster as a whole than character by character. */
const STRIDE = 4096;

/** The length of the lines with which both texts begin. */
function commonStart(a: string, b: string): number {
  const shorter = Math.min(a.length, b.length);
  let at = 0;
  while (at + STRIDE < shorter && a.startsWith(b.slice(at, at + STRIDE), at)) at += STRIDE;
  while (at < shorter && a.charCodeAt(at) === b.charCodeAt(at)) at++;
  return a.slice(0, at).lastIndexOf("\n") + 1;
}

/** The length of the lines with which both texts end, after their common start. */
function commonEnd(a: string, b: string, start: number): number {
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
  const lineEnd = a.indexOf("\n", a.length - length);
  return lineEnd < 0 ? 0 : a.length - lineEnd - 1;
}

function wordsOf(text: string): string[] {
  return text.match(WORDS) ?? [];
}

function differences(old: readonly string[], now: readonly string[]): TextChange[] {
  const changes: TextChange[] = [];
  let [i, j, offset] = [0, 0, 0];
  for (const [nextI, nextJ] of [...commonPieces(old, now), [old.length, now.length] as const]) {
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

/**
 * Takes the change from `before` to `after` back in a text that others may have changed since. Each piece of it
 * goes where what it made still stands; where others have changed that, theirs stays. It joins no words or lines
 * that others have written. `theirs` are the changes from `after` to `now`, both with an end to the last line.
 */
export function takenBack(
  before: string,
  after: string,
  now: string,
  theirs: readonly TextChange[] = changesBetween(`${after}\n`, `${now}\n`),
): string {
  if (now === after) return before;
  // With an end to the last line, a line that was added there is a whole one, too.
  const [mine, present] = [`${after}\n`, `${now}\n`];
  const old = `${before}\n`;
  const around = othersAround(theirs);
  let grown = 0;
  const pieces = changesBetween(mine, old).map((change) => {
    const start = change.from + grown;
    grown += growthBy(change);
    const changes = changesNow(change, mine, present, around(change.from, change.to));
    return {
      start,
      end: start + change.insert.length,
      isAdded: change.from === change.to,
      changes,
    };
  });
  const changesOf = (list: typeof pieces) => list.flatMap(({ changes }) => changes);
  const removing = pieces.filter(({ isAdded }) => !isAdded);
  // What they take away, such as words that were moved, isn't there any more.
  const isStillThere =
    removing.length < pieces.length
      ? finderOfRemains(old, withChanges(present, changesOf(removing)))
      : () => false;
  const missing = pieces.filter((each) => !each.isAdded || !isStillThere(each.start, each.end));
  const text = withChanges(present, changesOf(missing));
  return text.endsWith("\n") ? text.slice(0, -1) : text;
}

function withChanges(text: string, changes: readonly TextChange[]): string {
  let [changed, end] = ["", 0];
  for (const { from, to, insert } of changes.toSorted((a, b) => a.from - b.from)) {
    changed += text.slice(end, from) + insert;
    end = Math.max(end, to);
  }
  return changed + text.slice(end);
}

/**
 * Returns a function that tells whether the present text still has the words of a stretch of the old one, maybe with
 * more between them. So it is when others' version of a file, in which those were never removed, has come in the place
 * of one's own. It is asked in the order of the text.
 */
function finderOfRemains(old: string, now: string): (start: number, end: number) => boolean {
  const changes = changesBetween(old, now);
  let next = 0;
  return (start, end) => {
    while (next < changes.length && changes[next]!.to < start) next++;
    let [present, at] = ["", start];
    for (let index = next; index < changes.length && changes[index]!.from <= end; index++) {
      const { from, to, insert } = changes[index]!;
      present += old.slice(at, from) + insert;
      at = Math.max(at, to);
    }
    present += old.slice(at, end);
    const words = old.slice(start, end);
    const counted = HAS_LETTER.test(words) ? HAS_LETTER : /^/;
    const countedIn = (text: string) => wordsOf(text).filter((word) => counted.test(word));
    return hasInOrder(countedIn(present), countedIn(words));
  };
}

/** What others have changed around a place. */
interface OthersChanges {
  /** The changes that touch it, in order. */
  readonly near: readonly TextChange[];
  /** How many characters those before them have added. */
  readonly moved: number;
}

/** Returns a function that finds what others have changed around a stretch. It is asked in the order of the text. */
function othersAround(theirs: readonly TextChange[], before = 0) {
  let [next, moved] = [0, before];
  return (from: number, to: number): OthersChanges => {
    for (; next < theirs.length && theirs[next]!.to < from; next++) {
      moved += growthBy(theirs[next]!);
    }
    let last = next;
    while (last < theirs.length && theirs[last]!.from <= to) last++;
    return { near: theirs.slice(next, last), moved };
  };
}

function growthBy({ from, to, insert }: TextChange): number {
  return insert.length - (to - from);
}

/** The change of `after`, as far as it can still be made in the present text. */
function changesNow(
  { from, to, insert }: TextChange,
  after: string,
  now: string,
  others: OthersChanges,
): TextChange[] {
  const { near, moved } = others;
  const rewritten = near.find((each) => each.from < to && each.to > from);
  if (!rewritten) {
    const isLineStart = /^\n?$/.test(after[from - 1] ?? "");
    const isInLine = isLineStart && !insert.endsWith("\n");
    // A mere place is before what was added there, but the start of a line is below new lines.
    const isBehind = (each: TextChange) =>
      from < to || each.from < from || (isInLine && each.insert.endsWith("\n"));
    const earlier = near.filter((each) => each.to <= from && isBehind(each));
    const here = earlier.reduce((at, each) => at + growthBy(each), from + moved);
    const changeNow = { from: here, to: here + to - from, insert };
    const gap = isLineStart && after[to] === "\n" ? "\n" : " ";
    return near.length > 0 ? carefully(changeNow, now, gap) : [changeNow];
  }
  if (from === to) {
    // Whole lines come back behind what others have made of those around them.
    if (after[from - 1] !== "\n" || insert.at(-1) !== "\n") return [];
    const earlier = near.slice(0, near.indexOf(rewritten) + 1);
    const end = earlier.reduce((at, each) => at + growthBy(each), rewritten.to + moved);
    const here = end === 0 ? 0 : now.indexOf("\n", end - 1) + 1;
    return [{ from: here, to: here, insert }];
  }
  const whole = placeOfWhole(from, to, after, now, others);
  if (whole !== undefined) {
    return carefully({ from: whole, to: whole + to - from, insert }, now, " ");
  }
  // Of what was replaced, a part can't come back for a part.
  if (insert !== "") return [];
  const left = remainsOf(from, to, after, now, others);
  return left.flatMap((stretch) => carefully({ ...stretch, insert }, now, ""));
}

/**
 * Where the words of `after` from one place to another still stand together, if others have only added words. Those
 * may begin or end alike, so that some were found among theirs.
 */
function placeOfWhole(
  from: number,
  to: number,
  after: string,
  now: string,
  { near, moved }: OthersChanges,
): number | undefined {
  if (near.some((each) => each.from < each.to)) return undefined;
  const start = from + moved;
  const end = near.reduce((at, each) => at + growthBy(each), to + moved);
  const words = wordsOf(now.slice(start, end));
  const at = findTogether(wordsOf(after.slice(from, to)), words);
  return at === undefined ? undefined : start + words.slice(0, at).join("").length;
}

interface Stretch {
  readonly from: number;
  to: number;
}

/**
 * Where a text still stands. Less than half of a line is in the words of others by chance, if they have written there.
 */
function remainsOf(
  from: number,
  to: number,
  after: string,
  now: string,
  others: OthersChanges,
): Stretch[] {
  const remains: Stretch[] = [];
  const around = othersAround(others.near, others.moved);
  let start = from;
  for (const line of after.slice(from, to).match(LINES) ?? []) {
    const end = start + line.length;
    const changes = around(start, end);
    const stretches = stretchesLeft(start, end, changes);
    start = end;
    const size = stretches.reduce((sum, each) => sum + sizeOf(now.slice(each.from, each.to)), 0);
    const hasTheirs = changes.near.some((each) => each.insert.trim() !== "");
    if (hasTheirs && 2 * size < sizeOf(line)) continue;
    const last = remains.at(-1);
    if (last && last.to === stretches[0]?.from) last.to = stretches.shift()!.to;
    remains.push(...stretches);
  }
  return remains;
}

/** Where the stretches from one place to another are now that others have left as they were. */
function stretchesLeft(from: number, to: number, { near, moved }: OthersChanges): Stretch[] {
  const stretches: Stretch[] = [];
  let [start, growth] = [from, moved];
  for (const change of near) {
    if (change.from >= to) break;
    if (change.from > start) stretches.push({ from: start + growth, to: change.from + growth });
    growth += growthBy(change);
    start = Math.max(start, change.to);
  }
  if (start < to) stretches.push({ from: start + growth, to: to + growth });
  return stretches;
}

/** How many characters a text has, but for gaps. */
function sizeOf(text: string): number {
  return text.replace(/\s+/g, "").length;
}

/** The change, but without joining words or lines. `gap` keeps what comes back apart from the words beside it. */
function carefully({ from, to, insert }: TextChange, now: string, gap: string): TextChange[] {
  const removed = now.slice(from, to);
  const lineBefore = now.slice(now.slice(0, from).lastIndexOf("\n") + 1, from);
  const lineAfter = now.slice(to, now.indexOf("\n", to));
  const joinsLines = removed.includes("\n") && lineBefore.trim() !== "" && lineAfter.trim() !== "";
  if (insert === "") {
    const kept = joinsLines ? "\n" : gapBetween(lineBefore, lineAfter, /\s/.exec(removed)?.[0]);
    const opensLine = lineAfter.trim() !== "" && (lineBefore === "" || removed.includes("\n"));
    const mark = opensLine ? (OPENING.exec(removed.split("\n").at(-1)!)?.[0] ?? "") : "";
    return kept === undefined ? [] : [{ from, to, insert: kept + mark }];
  }
  const start = gapBetween(lineBefore, insert, gap);
  const end = gapBetween(insert, lineAfter, gap);
  return joinsLines && !insert.includes("\n") ? [] : [{ from, to, insert: start + insert + end }];
}

/** What has to stand between two texts, so that no word of one runs into the other. */
function gapBetween<Gap extends string | undefined>(left: string, right: string, gap: Gap) {
  return NEEDS_GAP.test(left.at(-1) ?? "") && NEEDS_GAP.test(right[0] ?? "") ? gap : "";
}
