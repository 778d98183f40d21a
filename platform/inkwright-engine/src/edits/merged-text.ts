import {
  commonPieces,
  type Difference,
  movedUp,
  type Pair,
  WORD_WEIGHT,
} from "@kyr/node-kit/common-pieces.ts";
import { findTogether, hasInOrder } from "@kyr/node-kit/piece-search.ts";
import { UNSPACED } from "@kyr/node-kit/take-back.ts";

/** A letter or figure of a script that has gaps between words. In others, each character counts as a word. */
export const SPACED_LETTER = String.raw`(?:(?![${UNSPACED}])[\p{L}\p{M}\p{N}])`;

/** A letter, a figure or an object. */
const IN_WORD = /[\p{L}\p{N}\ufffc]/u;

const ENDS_IN_LETTER = new RegExp(`${SPACED_LETTER}$`, "u");
const BEGINS_WITH_LETTER = new RegExp(`^${SPACED_LETTER}`, "u");

/** What is changed as a whole when two people have worked on one text: a word, a gap, an object or a table. */
export interface Token {
  /** By this it is found in other versions of the text. */
  readonly id: string;
  /** What else can change about it, such as its formatting. */
  readonly look: string;
  /** Its letters, if it is text. */
  readonly text: string;
  /** Whether it ends a paragraph, or stands between paragraphs. */
  readonly endsBlock: boolean;
  /** Whether it is a table or another block, which stands between paragraphs. */
  readonly isBlock?: boolean;
}

/** The three versions of a text, and what the merge needs to know of their tokens. */
export interface Merge<Piece extends Token> {
  /** The text before and after a change. */
  readonly before: readonly Piece[];
  readonly after: readonly Piece[];
  /** The text as it is now, in which others may have written since. */
  readonly current: readonly Piece[];
  /** Whether others have left a piece as it was. Only then it can be taken away. */
  isUntouched(before: Piece, current: Piece): boolean;
  /** Whether others have the same table or row, maybe with more words in it. */
  isSameBlock(own: Piece, theirs: Piece): boolean;
  /** Makes the change of one piece in the piece as it is now. */
  merged(before: Piece, after: Piece, current: Piece): Piece;
}

/**
 * Makes a change in a text as it is now. What others have written stays: where they have changed the same words,
 * theirs count.
 */
export function mergedText<Piece extends Token>(merge: Merge<Piece>): Piece[] {
  const { current } = merge;
  const [markersBefore, markersNow] = [markersIn(merge.before), markersIn(current)];
  const [before, after] = [merge.before, merge.after].map((pieces) =>
    // What others have removed is no place that words could stand at.
    pieces.filter(({ id }) => !markersBefore.has(id) || markersNow.has(id)),
  ) as [Piece[], Piece[]];
  const places = new Map(withoutChance(commonIn(before, current), before, current));
  const kept = withoutEnclosedMarkers(commonIn(before, after), before, after);
  const common = new Set(places.values());
  for (const index of straysAmong(before, places, new Map(kept), hasTheirs)) places.delete(index);
  const markerPlaces = placesOfMarkers(current);
  const removed = new Set<number>();
  const added = new Map<number, Piece[]>();
  const changed = new Map<number, Piece>();
  /** What goes anyway, so that no word would run into it. */
  let leaving: ReadonlySet<number> = new Set();
  /** Where the pieces of the new text stand in what stays. */
  let remains: ReadonlyMap<number, number> | undefined;

  function add(at: number, pieces: readonly Piece[]): void {
    added.set(at, [...(added.get(at) ?? []), ...pieces]);
  }

  /** Puts `fresh` in the place of the pieces of the old text from `start` to `end`. */
  function replace(start: number, end: number, fresh: readonly Piece[]): void {
    const whole = placeOfWhole(start, end);
    const found = new Map<number, number>();
    /** Markers that other programs have written in another order. */
    const moved: number[] = [];
    let isMissing = false;
    for (let index = start; index < end; index++) {
      const each = before[index]!;
      const inOrder = whole === undefined ? places.get(index) : whole + index - start;
      const at = inOrder ?? markerPlaces.get(each.id);
      if (at !== undefined && merge.isUntouched(each, current[at]!)) {
        if (inOrder === undefined) moved.push(at);
        else found.set(index, at);
      }
      // Some programs leave out a gap at the end of a paragraph.
      else isMissing ||= at !== undefined || !isGap(each);
    }
    if (fresh.length === 0) for (const at of moved) removed.add(at);
    const standing = [...found.values()];
    // The gaps and signs between words that have gone aren't worth anything.
    const isGone = before.slice(start, end).some((each) => !isBetweenWords(each));
    if (standing.every((at) => isGone && isBetweenWords(current[at]!))) return;
    const [first, last] = [standing[0]!, standing.at(-1)!];
    const goes = new Set(standing);
    const isWhole =
      !isMissing &&
      current.slice(first, last).every((each, at) => goes.has(first + at) || isBare(each));
    if (!isWhole) {
      if (fresh.length === 0) removeRemains(withoutStrays(found, start, end));
      return;
    }
    if (wouldGlue(neighbour(first, -1), fresh, neighbour(last, 1))) return;
    // Others have written before it in its paragraph, which would run into the next one.
    const wasWhole = isStart(before, start) && before[end - 1]!.endsBlock;
    if (wasWhole && !isStart(current, first) && !fresh.at(-1)?.endsBlock) goes.delete(last);
    for (const at of [...goes, ...moved]) removed.add(at);
    add(first, fresh);
  }

  /**
   * Where the pieces of the old text from `start` to `end` still stand together, if others have only added pieces.
   * Those may begin or end alike, so that some were found among theirs.
   */
  function placeOfWhole(start: number, end: number): number | undefined {
    for (let index = start; index < end; index++) if (!places.has(index)) return undefined;
    const [from, around] = standingAt(places, start, end);
    const at = findTogether(idsOf(before.slice(start, end)), idsOf(around));
    return at === undefined ? undefined : from + at;
  }

  /**
   * Where a text still stands. Less than half of a paragraph is in the words of others by chance, if they have written
   * there.
   */
  function withoutStrays(found: ReadonlyMap<number, number>, start: number, end: number) {
    let from = start;
    return paragraphEnds(before, start, end).flatMap((to) => {
      const own = before.slice(from, to);
      const standing = own.flatMap((_, at) => found.get(from + at) ?? []);
      const isLittle = 2 * sizeOf(standing.map((at) => current[at]!)) < sizeOf(own);
      const isChance = standing.length > 0 && isLittle && hasTheirs(from, to);
      from = to;
      return isChance ? [] : standing;
    });
  }

  /** Whether others have written where the old text has its pieces from `start` to `end`. */
  function hasTheirs(start: number, end: number): boolean {
    const [from, around] = standingAt(places, start, end);
    return around.some((each, at) => isContent(each) && !common.has(from + at));
  }

  /** Removes what is left of text in which others have written, but no paragraph that has words of theirs. */
  function removeRemains(standing: readonly number[]): void {
    const goes = new Set(standing);
    for (const at of standing) {
      if (!current[at]!.endsBlock) continue;
      let start = at;
      while (start > 0 && goes.has(start - 1) && !current[start - 1]!.endsBlock) start--;
      if (!isStart(current, start)) goes.delete(at);
    }
    const runs: number[][] = [];
    for (const at of goes) {
      const last = runs.at(-1);
      if (isBare(current[at]!)) removed.add(at);
      else if (last && current.slice(last.at(-1)! + 1, at).every(isBare)) last.push(at);
      else runs.push([at]);
    }
    for (const run of runs) {
      const needsGap = wouldGlue(neighbour(run[0]!, -1), [], neighbour(run.at(-1)!, 1));
      for (const at of run) if (!needsGap || !isGap(current[at]!)) removed.add(at);
    }
  }

  /** The pieces that stand now where the old text has its pieces from `start` to `end`, and how many are before them. */
  function standingAt(
    kept: ReadonlyMap<number, number>,
    start: number,
    end: number,
  ): [from: number, pieces: readonly Piece[]] {
    const last = Math.max(before.length, after.length);
    let [left, right] = [start - 1, end];
    while (left >= 0 && !kept.has(left)) left--;
    while (right < last && !kept.has(right)) right++;
    const from = (kept.get(left) ?? -1) + 1;
    return [from, current.slice(from, kept.get(right))];
  }

  /**
   * Whether the pieces of the new text from `from` to `to` still stand in the present one, maybe with more between them.
   * So it is when others' version of the file, in which they were never removed, has come in the place of one's own.
   */
  function isStillThere(from: number, to: number): boolean {
    const pieces = after.slice(from, to);
    remains ??= placesOfRemains();
    const [first, around] = standingAt(remains, from, to);
    const standing = around.filter((_, at) => !leaving.has(first + at));
    // The next paragraph may end where the one that was removed does.
    const counted = pieces.some(isContent) ? isContent : isParagraphEnd;
    const own = pieces.filter(counted);
    const isSame = (a: Piece, b: Piece) =>
      a.isBlock && b.isBlock
        ? merge.isSameBlock(a, b)
        : a.id === b.id || counted === isParagraphEnd;
    return own.length > 0 && hasInOrder(standing.filter(counted), own, isSame);
  }

  function placesOfRemains(): ReadonlyMap<number, number> {
    const staying = [...current.keys()].filter((at) => !leaving.has(at));
    const pieces = staying.map((at) => current[at]!);
    return new Map(commonIn(after, pieces).map(([own, at]) => [own, staying[at]!]));
  }

  /** Adds the pieces of the new text from `from` to `to` where the old one had `index`. */
  function insert(index: number, from: number, to: number): void {
    const fresh = after.slice(from, to);
    const [left, right] = [places.get(index - 1), places.get(index)];
    if (isStillThere(from, to)) return;
    const behind = index === 0 ? 0 : left === undefined ? undefined : left + 1;
    const inFront = index === before.length ? current.length : right;
    const isBlock = isStart(before, index) && fresh.at(-1)!.endsBlock;
    const choices = isBlock
      ? [behind, startAround(current, nextStanding(index))]
      : isStart(before, index)
        ? [inFront, startOfSameParagraph(index)]
        : [behind, inFront];
    const isLost = (old: number, piece: Piece | undefined) =>
      piece !== undefined && isGap(piece) && !places.has(old);
    const withGaps = after.slice(
      isLost(index - 1, after[from - 1]) ? from - 1 : from,
      isLost(index, after[to]) ? to + 1 : to,
    );
    for (const pieces of [fresh, withGaps]) {
      const at = choices.find(
        (each) =>
          each !== undefined && !wouldGlue(neighbour(each, -1), pieces, neighbour(each - 1, 1)),
      );
      if (at === undefined) continue;
      add(at, pieces);
      return;
    }
  }

  /** Where the next piece stands that others have left. */
  function nextStanding(index: number): number {
    let next = index;
    while (next < before.length && !places.has(next)) next++;
    return places.get(next) ?? current.length;
  }

  /** Where the paragraph begins now that `index` was the start of. */
  function startOfSameParagraph(index: number): number | undefined {
    const end = before.findIndex((each, at) => at >= index && each.endsBlock);
    const at = places.get(end);
    return at === undefined ? undefined : startAround(current, at);
  }

  /** The nearest piece that can be seen and stays, on one side of a place. */
  function neighbour(at: number, step: 1 | -1): Piece | undefined {
    let next = at + step;
    while (current[next] && (isBare(current[next]!) || leaving.has(next))) next += step;
    return current[next];
  }

  function change(): void {
    removed.clear();
    added.clear();
    let [index, next] = [0, 0];
    for (const [old, fresh] of [...kept, [before.length, after.length] as const]) {
      if (old > index) replace(index, old, after.slice(next, fresh));
      else if (fresh > next) insert(index, next, fresh);
      [index, next] = [old + 1, fresh + 1];
    }
  }

  change();
  if (removed.size > 0) {
    leaving = new Set(removed);
    remains = undefined;
    change();
  }
  for (const [old, fresh] of kept) {
    const at = places.get(old);
    if (at !== undefined) changed.set(at, merge.merged(before[old]!, after[fresh]!, current[at]!));
  }
  const standing = markersIn(current.filter((_, at) => !removed.has(at)));
  const addedAt = (at: number) => (added.get(at) ?? []).filter(({ id }) => !standing.has(id));
  const result = current.flatMap((each, at) => [
    ...addedAt(at),
    ...(removed.has(at) ? [] : [changed.get(at) ?? each]),
  ]);
  return [...result, ...addedAt(current.length)];
}

/**
 * A marker outweighs gaps, but no word. Nor does the end of a paragraph: the words of two that are joined stay where
 * they are, whichever of the ends is left.
 */
const TEXTLESS_WEIGHT = 64;

/** The places of the pieces that two versions of a text have in common. */
function commonIn(a: readonly Token[], b: readonly Token[]) {
  const textless = new Set(a.flatMap(({ id, text }) => (text === "" ? id : [])));
  const weightOf = (id: string) =>
    textless.has(id) ? TEXTLESS_WEIGHT : id.trim() === "" ? 1 : WORD_WEIGHT;
  return fromLineStarts(commonPieces(idsOf(a), idsOf(b), weightOf), a, b);
}

/** Paragraphs may begin alike: what was only added or removed begins with one if it can. */
function fromLineStarts(common: readonly Pair[], a: readonly Token[], b: readonly Token[]): Pair[] {
  const differences: Difference[] = [];
  let [from, newFrom] = [0, 0];
  for (const [to, newTo] of [...common, [a.length, b.length] as const]) {
    if (to > from || newTo > newFrom) differences.push({ from, to, newFrom, newTo });
    [from, newFrom] = [to + 1, newTo + 1];
  }
  const isLineStart = (at: number) => at === 0 || a[at - 1]!.endsBlock;
  const pairs: Pair[] = [];
  let [i, j] = [0, 0];
  for (const each of movedUp(differences, idsOf(a), idsOf(b), isLineStart)) {
    while (i < each.from) pairs.push([i++, j++]);
    [i, j] = [each.to, each.newTo];
  }
  while (i < a.length) pairs.push([i++, j++]);
  return pairs;
}

function idsOf(pieces: readonly Token[]): string[] {
  return pieces.map(({ id }) => id);
}

/** How many characters pieces have, but for gaps. */
function sizeOf(pieces: readonly Token[]): number {
  return pieces.reduce((sum, { text }) => sum + text.trim().length, 0);
}

/**
 * Leaves out what a rewritten sentence has in common with the old one by chance: less than others have written on
 * each side of it.
 */
function withoutChance(
  common: readonly Pair[],
  old: readonly Token[],
  now: readonly Token[],
): Pair[] {
  const kept: Pair[] = [];
  let run: Pair[] = [];
  let [i, j] = [0, 0];
  let last = { added: 0, isRewritten: false };
  for (const pair of [...common, [old.length, now.length] as const]) {
    if (pair[0] > i || pair[1] > j) {
      const added = sizeOf(now.slice(j, pair[1]));
      const isRewritten = added > 0 && sizeOf(old.slice(i, pair[0])) > 0;
      const size = sizeOf(run.map(([at]) => old[at]!));
      const isChance =
        (isRewritten || last.isRewritten) &&
        size < Math.min(last.added, added) &&
        !run.some(([at]) => old[at]!.endsBlock);
      if (!isChance) kept.push(...run);
      last = isChance
        ? { added: last.added + size + added, isRewritten: true }
        : { added, isRewritten };
      run = [];
    }
    run.push(pair);
    [i, j] = [pair[0] + 1, pair[1] + 1];
  }
  return [...kept, ...run.slice(0, -1)];
}

/**
 * The words that others have left of paragraphs that were rewritten, by them and by the change: of these, each has
 * less than half. They are in the words of others by chance.
 */
function straysAmong(
  pieces: readonly Token[],
  places: ReadonlyMap<number, number>,
  kept: ReadonlyMap<number, number>,
  hasTheirs: (start: number, end: number) => boolean,
): number[] {
  let from = 0;
  return paragraphEnds(pieces, 0, pieces.length).flatMap((to) => {
    const own = pieces.slice(from, to);
    const [left, same] = [places, kept].map((each) =>
      own.flatMap(({ text }, at) => (each.has(from + at) && text !== "" ? from + at : [])),
    ) as [number[], number[]];
    const isRewritten = [left, same].every(
      (each) => 2 * sizeOf(each.map((at) => pieces[at]!)) < sizeOf(own),
    );
    const isChance = left.length > 0 && isRewritten && hasTheirs(from, to);
    from = to;
    return isChance ? left : [];
  });
}

/** Leaves out the markers within what was added. They come with it, or not at all. */
function withoutEnclosedMarkers(
  kept: readonly Pair[],
  before: readonly Token[],
  after: readonly Token[],
): readonly Pair[] {
  const isKeptBeside = (pieces: readonly Token[], side: 0 | 1) => {
    const known = new Set(kept.map((pair) => pair[side]));
    return (at: number, step: 1 | -1) => {
      let next = at + step;
      while (pieces[next] && isBare(pieces[next]!)) next += step;
      return !pieces[next] || known.has(next);
    };
  };
  const [isOld, isStill] = [isKeptBeside(before, 0), isKeptBeside(after, 1)];
  const isEnclosed = ([old, fresh]: Pair) =>
    ([1, -1] as const).every((step) => isOld(old, step) && !isStill(fresh, step));
  return kept.filter((pair) => !isBare(before[pair[0]]!) || !isEnclosed(pair));
}

/** Where the markers stand of which there is only one. */
function placesOfMarkers(pieces: readonly Token[]): Map<string, number> {
  const places = new Map<string, number>();
  const repeated = new Set<string>();
  for (const [at, each] of pieces.entries()) {
    if (!isBare(each)) continue;
    if (places.has(each.id)) repeated.add(each.id);
    places.set(each.id, at);
  }
  for (const id of repeated) places.delete(id);
  return places;
}

function markersIn(pieces: readonly Token[]): Set<string> {
  return new Set(pieces.flatMap((each) => (isBare(each) ? each.id : [])));
}

/** Whether a piece is only a marker, such as the start of a comment. */
function isBare({ text, endsBlock }: Token): boolean {
  return text === "" && !endsBlock;
}

function isParagraphEnd({ endsBlock, isBlock }: Token): boolean {
  return endsBlock && !isBlock;
}

function isContent(piece: Token): boolean {
  return !isGap(piece) && !isParagraphEnd(piece);
}

function isBetweenWords({ text }: Token): boolean {
  return text !== "" && !IN_WORD.test(text);
}

function isGap({ text }: Token): boolean {
  return text !== "" && text.trim() === "";
}

/** Where the paragraphs end that begin in a stretch, of which the last one may go on. */
function paragraphEnds(pieces: readonly Token[], start: number, end: number): number[] {
  const ends = pieces
    .slice(start, end - 1)
    .flatMap((each, at) => (each.endsBlock ? start + at + 1 : []));
  return [...ends, end];
}

/** Whether a place is at the start of a paragraph. */
function isStart(pieces: readonly Token[], at: number): boolean {
  return startAround(pieces, at) === at;
}

/** The start of the paragraph that a place is in. */
function startAround(pieces: readonly Token[], at: number): number {
  let start = at;
  while (start > 0 && isBare(pieces[start - 1]!)) start--;
  if (start === 0 || pieces[start - 1]!.endsBlock) return at;
  while (start > 0 && !pieces[start - 1]!.endsBlock) start--;
  return start;
}

/** Whether two words would run into each other if these pieces stood between two others. */
function wouldGlue(
  left: Token | undefined,
  pieces: readonly Token[],
  right: Token | undefined,
): boolean {
  const [first, last] = [pieces.find(isSeen) ?? right, pieces.findLast(isSeen) ?? left];
  return isGlued(left, first) || isGlued(last, right);
}

function isSeen(piece: Token): boolean {
  return !isBare(piece);
}

function isGlued(left: Token | undefined, right: Token | undefined): boolean {
  return ENDS_IN_LETTER.test(left?.text ?? "") && BEGINS_WITH_LETTER.test(right?.text ?? "");
}
