/** The positions of the same piece in the old and in the new text. */
export type Pair = readonly [number, number];

interface Link {
  pair: Pair;
  before: Link | undefined;
}

/** The longest series, in the same order, of pieces that both texts have exactly once. */
export function uniquePieces(
  a: readonly string[],
  b: readonly string[],
  start = 0,
  end = 0,
): readonly Pair[] {
  return longestAscending(piecesOnceInBoth(a, b, start, end));
}

/** The pieces that both texts have exactly once, in the old text's order. */
export function piecesOnceInBoth(
  a: readonly string[],
  b: readonly string[],
  start = 0,
  end = 0,
): readonly Pair[] {
  const places = (list: readonly string[]) => {
    const found = new Map<string, number>();
    for (let index = start; index < list.length - end; index++) {
      found.set(list[index]!, found.has(list[index]!) ? -1 : index);
    }
    return found;
  };
  const inNew = places(b);
  return [...places(a)].flatMap(([word, old]): Pair[] => {
    const now = inNew.get(word) ?? -1;
    return old >= 0 && now >= 0 ? [[old, now]] : [];
  });
}

/** Of pairs in the old text's order, the most that are in the new text's order as well. */
export function longestAscending(pairs: readonly Pair[]): Pair[] {
  /** For each length, the series that ends earliest in the new text. */
  const ends: Link[] = [];
  for (const pair of pairs) {
    let [low, high] = [0, ends.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (ends[middle]!.pair[1] < pair[1]) low = middle + 1;
      else high = middle;
    }
    ends[low] = { pair, before: ends[low - 1] };
  }
  const series: Pair[] = [];
  for (let link = ends.at(-1); link; link = link.before) series.push(link.pair);
  return series.reverse();
}

/** Makes one common word outweigh any number of common gaps. */
export const WORD_WEIGHT = 4096;

type WeightOf = (piece: string) => number;

function usualWeightOf(piece: string): number {
  return piece.trim() === "" ? 1 : WORD_WEIGHT;
}

/** The most pairs of pieces that are compared each with each, which takes some 10 ms. */
const LARGEST_TABLE = 4_000_000;

/** How many pairs of pieces may still be compared for one answer. */
export interface Allowance {
  pairs: number;
  /** The memory for it, which takes longer to get than to fill. */
  table?: Int32Array;
}

/** What a comparison of two texts may take in all, which is some 50 ms. */
export function comparisons(): Allowance {
  return { pairs: 5 * LARGEST_TABLE };
}

/** To look once at a piece takes as long as so many comparisons. */
const COST_OF_PIECE = 50;

/**
 * The words and gaps that two texts have in common, in order. Long texts are first cut at the words that each of
 * them has only once. What is still too long between two of those counts as rewritten, and so does all that is left
 * when the allowance is used up.
 */
export function commonPieces(
  a: readonly string[],
  b: readonly string[],
  weightOf: WeightOf = usualWeightOf,
  allowance = comparisons(),
): Pair[] {
  return mayCompare(a.length * b.length, allowance)
    ? bestCommonPieces(a, b, weightOf, allowance)
    : commonInLong(a, b, weightOf, allowance);
}

function commonInLong(
  a: readonly string[],
  b: readonly string[],
  weightOf: WeightOf,
  allowance: Allowance,
): Pair[] {
  const shortest = Math.min(a.length, b.length);
  let start = 0;
  while (start < shortest && a[start] === b[start]) start++;
  let end = 0;
  while (end < shortest - start && a.at(-1 - end) === b.at(-1 - end)) end++;
  const [oldEnd, newEnd] = [a.length - end, b.length - end];
  const pairs: Pair[] = Array.from({ length: start }, (_, index) => [index, index]);
  if (mayCompare((oldEnd - start) * (newEnd - start), allowance)) {
    const between = bestCommonPieces(
      a.slice(start, oldEnd),
      b.slice(start, newEnd),
      weightOf,
      allowance,
    );
    for (const [old, now] of between) pairs.push([start + old, start + now]);
  } else if (mayLookAt(oldEnd + newEnd - 2 * start, allowance)) {
    const anchors = uniquePieces(a, b, start, end);
    let [i, j] = [start, start];
    for (const [nextI, nextJ] of anchors.length > 0
      ? [...anchors, [oldEnd, newEnd] as const]
      : []) {
      const between = commonInLong(a.slice(i, nextI), b.slice(j, nextJ), weightOf, allowance);
      for (const [old, now] of between) pairs.push([i + old, j + now]);
      if (nextI < oldEnd) pairs.push([nextI, nextJ]);
      [i, j] = [nextI + 1, nextJ + 1];
    }
  }
  for (let index = 0; index < end; index++) pairs.push([oldEnd + index, newEnd + index]);
  return pairs;
}

/** To look at each piece once takes as long as some comparisons of it. */
function mayLookAt(pieces: number, allowance: Allowance): boolean {
  allowance.pairs -= COST_OF_PIECE * pieces;
  return allowance.pairs > 0;
}

function mayCompare(pairs: number, allowance: Allowance): boolean {
  if (pairs > Math.min(LARGEST_TABLE, allowance.pairs)) return false;
  allowance.pairs -= pairs;
  return true;
}

/** The common subsequence with the greatest weight: by default the most words, and among those the most gaps. */
function bestCommonPieces(
  a: readonly string[],
  b: readonly string[],
  weightOf: WeightOf,
  allowance: Allowance,
): Pair[] {
  // Numbers are compared much faster than strings that are almost the same.
  const numbers = new Map<string, number>();
  const [old, now] = [a, b].map((list) =>
    Int32Array.from(list, (piece) => {
      const number = numbers.get(piece) ?? numbers.size;
      numbers.set(piece, number);
      return number;
    }),
  ) as [Int32Array, Int32Array];
  const weights = Int32Array.from(numbers.keys(), weightOf);
  const common = commonWeights(old, now, weights, allowance);
  const pairs: Pair[] = [];
  let [i, j] = [0, 0];
  while (i < a.length && j < b.length) {
    if (old[i] === now[j]) pairs.push([i++, j++]);
    else if (common(i, j + 1) >= common(i + 1, j)) j++;
    else i++;
  }
  return pairs;
}

/** The weight of the best common subsequence of the pieces from a[i] and from b[j] on. */
function commonWeights(
  a: Int32Array,
  b: Int32Array,
  weights: Int32Array,
  allowance: Allowance,
): (i: number, j: number) => number {
  const width = b.length + 1;
  const size = (a.length + 1) * width;
  if (!allowance.table || allowance.table.length < size) allowance.table = new Int32Array(size);
  const { table } = allowance;
  table.fill(0, size - width, size);
  for (let i = a.length - 1; i >= 0; i--) {
    const piece = a[i]!;
    const weight = weights[piece]!;
    let [at, below] = [(i + 1) * width - 1, (i + 2) * width - 1];
    table[at] = 0;
    for (let j = b.length - 1; j >= 0; j--) {
      at--;
      below--;
      table[at] =
        piece === b[j] ? table[below + 1]! + weight : Math.max(table[below]!, table[at + 1]!);
    }
  }
  return (i: number, j: number) => table[i * width + j]!;
}

/** What stands between two places of the old text, and what stands there in the new one. */
export interface Difference {
  readonly from: number;
  readonly to: number;
  readonly newFrom: number;
  readonly newTo: number;
}

/** A text, or a list of its pieces. */
interface Pieces {
  at(index: number): string | undefined;
}

/**
 * The same differences, but what was only added or removed begins as far up as it can: with a line, or where the
 * difference before it ends, which it is joined with. Which of two like lines it was would otherwise depend on what else
 * has changed around them.
 */
export function movedUp(
  differences: readonly Difference[],
  old: Pieces,
  now: Pieces,
  isLineStart: (at: number) => boolean,
): Difference[] {
  const moved: Difference[] = [];
  for (let each of differences) {
    let last = moved.at(-1);
    let up = roomAbove(each, last?.to ?? 0, old, now);
    while (last && each.from - up === last.to) {
      const { from, newFrom } = last;
      each = { from, to: each.to - up, newFrom, newTo: each.newTo - up };
      moved.pop();
      last = moved.at(-1);
      up = roomAbove(each, last?.to ?? 0, old, now);
    }
    while (up > 0 && !isLineStart(each.from - up)) up--;
    const { from, to, newFrom, newTo } = each;
    moved.push({ from: from - up, to: to - up, newFrom: newFrom - up, newTo: newTo - up });
  }
  return moved;
}

/** How many places further up, but not above `least`, the same would have been added or removed. */
function roomAbove(
  { from, to, newFrom, newTo }: Difference,
  least: number,
  old: Pieces,
  now: Pieces,
): number {
  if (from < to && newFrom < newTo) return 0;
  const [side, end] = from === to ? [now, newTo] : [old, to];
  let up = 0;
  while (from - up > least && old.at(from - up - 1) === side.at(end - up - 1)) up++;
  return up;
}
