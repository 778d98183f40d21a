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
  const places = (list: readonly string[]) => {
    const found = new Map<string, number>();
    for (let index = start; index < list.length - end; index++) {
      found.set(list[index]!, found.has(list[index]!) ? -1 : index);
    }
    return found;
  };
  const inNew = places(b);
  const pairs = [...places(a)].flatMap(([word, old]): Pair[] => {
    const now = inNew.get(word) ?? -1;
    return old >= 0 && now >= 0 ? [[old, now]] : [];
  });
  return longestAscending(pairs);
}

/** Of pairs in the old text's order, the most that are in the new text's order as well. */
function longestAscending(pairs: readonly Pair[]): Pair[] {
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
