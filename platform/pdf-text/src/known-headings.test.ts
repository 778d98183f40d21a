import { expect, test } from "vitest";
import type { Grid } from "./grid.ts";
import { type Filled, headingCount } from "./known-headings.ts";

const GRID: Grid = { edges: [], tops: [], isForm: false };

/** The rows of a table. Those that begin with a "*" are bold, and a cell reaches over the empty ones behind it. */
function rowsOf(lines: readonly string[]): Filled[][] {
  return lines.map((line, row) => {
    const font = line.startsWith("*") ? "bold" : "plain";
    const texts = line.replace("*", "").split(" | ");
    return texts.flatMap((text, column) => {
      if (!text) return [];
      const next = texts.findIndex((other, at) => other && at > column);
      const columnEnd = next < 0 ? texts.length : next;
      const cell = { grid: GRID, row, rowEnd: row + 1, column, columnEnd };
      const [left, baseline] = [80 * column, 16 * row];
      const bounds = { x: left, y: baseline, width: 40, height: 8 };
      const place = { left, right: left + 40, baseline, size: 8, first: 0, last: 0, bounds };
      return { cell, pieces: [{ text, font, ...place }] };
    });
  });
}

test.each([
  [
    "a bold total below plain headings is a row",
    ["Article | Pieces | Price", "Lamp | 2 | 58.00", "Chair | 4 | 316.00", "*Total | 6 | 374.00"],
    1,
  ],
  [
    "so are the sums below a single item",
    ["Article | Price", "Lamp | 58.00", "*Net | 58.00", "*VAT | 11.02", "*Total | 69.02"],
    1,
  ],
  ["so is the total on an invoice's last page", ["Lamp | 2 | 58.00", "*Total | 6 | 374.00"], 0],
  [
    "bold figures are headings",
    ["*Pieces | 10 | 50", "Lamp | 29.00 | 27.00", "Chair | 79.00 | 75.00"],
    1,
  ],
  [
    "so are bold figures below a merged heading",
    [
      "*Article | Price for pieces | ",
      "*from | 1 | 50",
      "Lamp | 29.00 | 27.00",
      "Chair | 79.00 | 75.00",
    ],
    2,
  ],
  [
    "so are dates below others",
    ["*Assets | Group | Company", "*in EUR | 31 Dec 2025 | 31 Dec 2025", "Cash | 900 | 950"],
    2,
  ],
])("%s", (_, lines, count) => {
  expect(headingCount(rowsOf(lines), 3, false)).toBe(count);
});
