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

/** Whether a list has all pieces of another one in the same order, maybe with more between them. */
export function hasInOrder<Piece>(
  list: readonly Piece[],
  pieces: readonly Piece[],
  isSame: (piece: Piece, other: Piece) => boolean = Object.is,
): boolean {
  let found = 0;
  for (const each of list) if (found < pieces.length && isSame(pieces[found]!, each)) found++;
  return found === pieces.length;
}

function lineOf(pieces: readonly string[]): string {
  return EDGE + pieces.map((each) => each + EDGE).join("");
}
