import type { DrawnText } from "./drawn-text.ts";
import type { GridCell } from "./grid.ts";
import { alongText } from "./text-places.ts";

/** Whether a text runs up or down on a page whose others have this angle. */
export function isTurned(text: DrawnText, angle: number): boolean {
  return Math.abs(Math.sin(text.angle - angle)) > 0.99;
}

/**
 * Finds the cells of texts that run up or down in a table, as headings above narrow columns do, and lays them as the
 * table runs: each behind those that were drawn before it in its cell. One that reaches over several cells has none.
 */
export function turnedIntoCells(
  texts: readonly DrawnText[],
  angle: number,
  cellOf: (drawn: DrawnText, x: number, y: number) => GridCell | undefined,
): Map<DrawnText, DrawnText> {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  /** Where the next text in each cell begins. */
  const ends = new Map<GridCell, [left: number, baseline: number]>();
  const laid = new Map<DrawnText, DrawnText>();
  for (const drawn of texts) {
    const { text, origin, length, size } = drawn;
    const upwards = Math.sin(drawn.angle - angle);
    const [x, y] = alongText(...origin, angle);
    const middle = x - 0.3 * size * upwards;
    const cellAt = (distance: number) => cellOf(drawn, middle, y + distance * upwards);
    const cell = cellAt(length / 2);
    // What is too long for its cell may end outside the table.
    const isIn = (distance: number) => (cellAt(distance) ?? cell) === cell;
    if (!cell || !isIn(0.3 * size) || !isIn(length - 0.3 * size)) continue;
    const first = [middle - size / 2, y + (length / 2) * upwards - 0.3 * size] as const;
    const [left, baseline] = ends.get(cell) ?? first;
    ends.set(cell, [left + size, baseline]);
    laid.set(drawn, {
      ...drawn,
      cell,
      angle,
      text: `${text.trimEnd()} `,
      origin: [left * cos - baseline * sin, left * sin + baseline * cos],
      length: size,
      letterEnds: undefined,
    });
  }
  return laid;
}
