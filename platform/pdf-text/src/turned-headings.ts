import type { Piece } from "./pieces.ts";
import type { Cells } from "./table-columns.ts";

/** In letter sizes: how far headings end above the first row at most. */
const MAX_STEP = 2;

/**
 * The headings of a table together with those that are turned to fit narrow columns. These stand anywhere between
 * the amounts of the column before and the end of their own. None is taken if one has no column to itself.
 */
export function withTurnedHeadings(
  headings: Cells,
  rows: readonly (Cells | undefined)[],
  turned: readonly Piece[],
): Cells {
  if (turned.length === 0) return headings;
  const bounds = headings.map((_, place) =>
    rows.flatMap((cells) => cells?.[place] ?? []).map((piece) => piece.bounds),
  );
  const top = bounds.flat().reduce((least, { y }) => Math.min(least, y), Infinity);
  const ends = bounds.map((cells) =>
    cells.reduce((most, { x, width }) => Math.max(most, x + width), 0),
  );
  const above = turned.filter(
    ({ bounds: { y, height }, size }) => Math.abs(top - y - height) < MAX_STEP * size,
  );
  const places = above.map(({ bounds: { x, width } }) =>
    ends.findIndex((end) => end > x + width / 2),
  );
  const isClear =
    new Set(places).size === places.length &&
    places.every((place) => headings[place]?.length === 0);
  if (!isClear) return headings;
  return headings.map((cell, place) => {
    const heading = above[places.indexOf(place)];
    return heading ? [heading] : cell;
  });
}
