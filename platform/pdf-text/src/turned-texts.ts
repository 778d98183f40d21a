import type { DrawnText } from "./drawn-text.ts";
import type { GridCell } from "./grid.ts";
import { alongText } from "./text-places.ts";

/** Whether a text runs up or down on a page whose others have this angle. */
export function isTurned(text: DrawnText, angle: number): boolean {
  return Math.abs(Math.sin(text.angle - angle)) > 0.99;
}

/** Turned texts are longer than their columns are wide, and must not reach into what stands beside these. */
const SQUEEZED = 0.1;

/**
 * Finds the cells of texts that run up or down in a table, as headings above narrow columns do, and turns what stands in
 * each cell as the table runs. A text that reaches over several cells has none.
 */
export function turnedIntoCells(
  texts: readonly DrawnText[],
  angle: number,
  cellOf: (drawn: DrawnText, x: number, y: number) => GridCell | undefined,
): Map<DrawnText, DrawnText> {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const placed = texts.flatMap((drawn) => {
    const { origin, length, size } = drawn;
    const upwards = Math.sin(drawn.angle - angle);
    const [x, y] = alongText(...origin, angle);
    const middle = x - 0.3 * size * upwards;
    const cellAt = (distance: number) => cellOf(drawn, middle, y + distance * upwards);
    const cell = cellAt(length / 2);
    // What is too long for its cell may end outside the table.
    const isIn = (distance: number) => (cellAt(distance) ?? cell) === cell;
    if (!cell || !isIn(0.3 * size) || !isIn(length - 0.3 * size)) return [];
    return { drawn, cell, x, y, upwards };
  });
  const laid = new Map<DrawnText, DrawnText>();
  for (const own of Map.groupBy(placed, ({ cell }) => cell).values()) {
    const [first, last] = [own[0]!, own.at(-1)!];
    const height = first.y + (first.drawn.length / 2) * first.upwards;
    for (const { drawn, cell, x, y, upwards } of own) {
      const left = first.x + SQUEEZED * (y - first.y) * upwards;
      const baseline = height - (x - first.x) * upwards;
      laid.set(drawn, {
        ...drawn,
        cell,
        angle,
        // The cell may also have texts that aren't turned.
        text: drawn === last.drawn ? `${drawn.text} ` : drawn.text,
        origin: [left * cos - baseline * sin, left * sin + baseline * cos],
        length: SQUEEZED * drawn.length,
        letterEnds: undefined,
      });
    }
  }
  return laid;
}
