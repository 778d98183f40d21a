/** Stands around each piece of a line, and in none. */
const EDGE = "\0";

/**
 * The place at which all pieces of one list stand in another, one after the other. Where they do so more than once,
 * that is at its start or its end rather than in the middle.
 */
export function findTogether(
  pieces: readonly string[],
  list: readonly string[],
): number | undefined {
  const [part, whole] = [lineOf(pieces), lineOf(list)];
  if (whole.startsWith(part)) return 0;
  if (whole.endsWith(part)) return list.length - pieces.length;
  const at = whole.indexOf(part);
  return at < 0 ? undefined : whole.slice(0, at).split(EDGE).length - 1;
}

/**
 * Whether a list has all pieces of another one in the same order, with no more others between them than there are of
 * them. Otherwise that is chance, as with the words of a short text in a long one.
 */
export function hasInOrder<Piece>(
  list: readonly Piece[],
  pieces: readonly Piece[],
  isSame: (piece: Piece, other: Piece) => boolean = Object.is,
): boolean {
  if (pieces.length === 0) return true;
  let found = 0;
  const last = list.findIndex((each) => isSame(pieces[found]!, each) && ++found === pieces.length);
  if (last < 0) return false;
  let first = last + 1;
  while (found > 0) if (isSame(pieces[found - 1]!, list[--first]!)) found--;
  return last + 1 - first <= 2 * pieces.length;
}

function lineOf(pieces: readonly string[]): string {
  return EDGE + pieces.map((each) => each + EDGE).join("");
}
