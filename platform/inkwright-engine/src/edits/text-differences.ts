import { commonPieces, WORD_WEIGHT } from "@kyr/node-kit/common-pieces.ts";
import type { TextRange } from "../model/pieces.ts";

/** What begins or ends at a place of a text: only a look, or something that has to be kept, such as a link. */
export type Edge = "look" | "object";

/** A range of an old text, and its counterpart in a new one. */
export interface Counterparts {
  readonly old: TextRange;
  readonly now: TextRange;
}

/** An address of a page or a mailbox. */
const ADDRESS = String.raw`(?:https?://)?[\p{L}\p{N}][\p{L}\p{N}.@_-]{0,100}\.\p{L}{2,20}(?:/[^\s"“”<>()]{0,2000}[\p{L}\p{N}/]|/)?`;
/** Numbers and addresses are words with their inner signs, so that "2.1" is found in neither "12.1" nor "2.1.3". */
const TOKEN = new RegExp(
  String.raw`\s+|${ADDRESS}(?![\p{L}\p{N}])|[\p{L}\p{M}\p{N}]+(?:[.,:'’@][\p{L}\p{M}\p{N}]+)*|.`,
  "gsu",
);
const WHOLE_ADDRESS = new RegExp(`^${ADDRESS}$`, "u");
const WORD = /[\p{L}\p{N}\ufffc]/u;
/** Match what makes another number or date of the one that it is written to, such as the ".2" in "4.1.2". */
export const CONTINUES = /^[.,:/–-]?\p{N}|^\p{L}/u;
export const PRECEDES = /\p{N}[.,:/–-]?$|\p{L}$/u;

/** A common word outweighs common signs, and those outweigh gaps. */
const SIGN_WEIGHT = 64;

/** The most differences that are told apart only because of common words between them. */
const MOST_DIFFERENCES = 50;

/**
 * What has to be written to turn a text into a new one. A word is written anew with the signs beside it, but what begins
 * or ends at an edge of the old text stays if its words do.
 */
export function differencesBetween(
  old: string,
  now: string,
  edges: ReadonlyMap<number, Edge>,
): Counterparts[] {
  const isOuter = (common: Counterparts) =>
    (common.old.begin === 0 && common.now.begin === 0) ||
    (common.old.end === old.length && common.now.end === now.length);
  const hasObject = ({ old: { begin, end } }: Counterparts) => {
    for (let at = begin; at <= end; at++) if (edges.get(at) === "object") return true;
    return false;
  };
  const hasWord = ({ old: { begin, end } }: Counterparts) => WORD.test(old.slice(begin, end));
  let kept = commonPassages(old, now, edges).filter(
    (common) => isOuter(common) || hasWord(common) || hasObject(common),
  );
  if (kept.length > MOST_DIFFERENCES)
    kept = kept.filter((common) => isOuter(common) || hasObject(common));
  const end = { old: { begin: old.length, end: 0 }, now: { begin: now.length, end: 0 } };
  let last = { old: 0, now: 0 };
  return [...kept, end].flatMap((common) => {
    const difference = {
      old: { begin: last.old, end: common.old.begin },
      now: { begin: last.now, end: common.now.begin },
    };
    last = { old: common.old.end, now: common.now.end };
    const { old: before, now: after } = difference;
    return before.begin < before.end || after.begin < after.end
      ? cutAtEdges(trimmed(difference, old, now, edges), old, now, edges)
      : [];
  });
}

/** Whether a text is nothing but an address. */
export function isAddress(text: string): boolean {
  return WHOLE_ADDRESS.test(text);
}

/** The signs before and behind the words of a difference on their own, where an object begins or ends between them. */
function cutAtEdges(
  difference: Counterparts,
  old: string,
  now: string,
  edges: ReadonlyMap<number, Edge>,
): Counterparts[] {
  const [from, to] = [wordsIn(old, difference.old), wordsIn(now, difference.now)];
  if (from.begin === from.end || to.begin === to.end) return [difference];
  const cutsBefore = from.begin > difference.old.begin && edges.get(from.begin) === "object";
  const cutsBehind = from.end < difference.old.end && edges.get(from.end) === "object";
  const [begin, end] = [cutsBefore ? from : difference.old, cutsBehind ? from : difference.old];
  const [newBegin, newEnd] = [cutsBefore ? to : difference.now, cutsBehind ? to : difference.now];
  const cuts = [
    [difference.old.begin, difference.now.begin],
    [begin.begin, newBegin.begin],
    [end.end, newEnd.end],
    [difference.old.end, difference.now.end],
  ] as const;
  return cuts.slice(1).flatMap(([oldEnd, newEnd], at) => {
    const [oldBegin, newBegin] = cuts[at]!;
    const part = { old: { begin: oldBegin, end: oldEnd }, now: { begin: newBegin, end: newEnd } };
    return old.slice(oldBegin, oldEnd) === now.slice(newBegin, newEnd) ? [] : part;
  });
}

/** A range without the signs and gaps around its words. */
function wordsIn(text: string, { begin, end }: TextRange): TextRange {
  let [from, to] = [begin, end];
  while (from < to && !WORD.test(text[from]!)) from++;
  while (to > from && !WORD.test(text[to - 1]!)) to--;
  return { begin: from, end: to };
}

/** What both texts have, as far as it begins and ends between words or at an edge. */
function commonPassages(
  old: string,
  now: string,
  edges: ReadonlyMap<number, Edge>,
): Counterparts[] {
  const [a, b] = [tokensOf(old), tokensOf(now)];
  const [oldStarts, newStarts] = [startsOf(a), startsOf(b)];
  const pairs = commonPieces(a, b, weightOf);
  const canCut = (i: number, j: number, isTorn: typeof isTornBehind) =>
    (isBetweenWords(a, i) && isBetweenWords(b, j)) ||
    (edges.has(oldStarts[i]!) && !isTorn(old, oldStarts[i]!, now, newStarts[j]!));
  const passages: Counterparts[] = [];
  for (let first = 0, next = 1; first < pairs.length; first = next++) {
    let [i, j] = pairs[first]!;
    while (pairs[next]?.[0] === i + next - first && pairs[next]?.[1] === j + next - first) next++;
    let [endI, endJ] = [i + next - first, j + next - first];
    while (i < endI && !canCut(i, j, isTornBefore)) [i, j] = [i + 1, j + 1];
    while (i < endI && !canCut(endI, endJ, isTornBehind)) [endI, endJ] = [endI - 1, endJ - 1];
    if (i === endI) continue;
    passages.push({
      old: { begin: oldStarts[i]!, end: oldStarts[endI]! },
      now: { begin: newStarts[j]!, end: newStarts[endJ]! },
    });
  }
  return passages;
}

/** The words of a text, numbers and addresses as one each, and the gaps and signs between them. */
export function tokensOf(text: string): string[] {
  return text.match(TOKEN) ?? [];
}

function isBetweenWords(tokens: readonly string[], at: number): boolean {
  return [tokens[at - 1], tokens[at]].some((token) => token === undefined || token.trim() === "");
}

function weightOf(token: string): number {
  if (WORD.test(token)) return WORD_WEIGHT;
  return token.trim() === "" ? 1 : SIGN_WEIGHT;
}

/** Where each token starts, and where the last one ends. */
function startsOf(tokens: readonly string[]): number[] {
  const starts = [0];
  for (const token of tokens) starts.push(starts.at(-1)! + token.length);
  return starts;
}

/** Whether a word or number that ends at these places goes on in the new text only. */
function isTornBehind(old: string, at: number, now: string, newAt: number): boolean {
  return CONTINUES.test(now.slice(newAt, newAt + 2)) && !CONTINUES.test(old.slice(at, at + 2));
}

function isTornBefore(old: string, at: number, now: string, newAt: number): boolean {
  const before = (text: string, end: number) => text.slice(Math.max(0, end - 2), end);
  return PRECEDES.test(before(now, newAt)) && !PRECEDES.test(before(old, at));
}

/** A difference without the letters at either end that both texts have up to the edge of an object. */
function trimmed(
  { old: { ...from }, now: { ...to } }: Counterparts,
  old: string,
  now: string,
  edges: ReadonlyMap<number, Edge>,
): Counterparts {
  const room = () => Math.min(from.end - from.begin, to.end - to.begin);
  const isEdge = (at: number) => edges.get(at) === "object";
  let [start, end] = [0, 0];
  for (let at = 1; at <= room() && old[from.begin + at - 1] === now[to.begin + at - 1]; at++) {
    const [place, newPlace] = [from.begin + at, to.begin + at];
    if (isEdge(place) && !isTornBehind(old, place, now, newPlace)) start = at;
  }
  from.begin += start;
  to.begin += start;
  for (let at = 1; at <= room() && old[from.end - at] === now[to.end - at]; at++) {
    const [place, newPlace] = [from.end - at, to.end - at];
    if (isEdge(place) && !isTornBefore(old, place, now, newPlace)) end = at;
  }
  from.end -= end;
  to.end -= end;
  return { old: from, now: to };
}
