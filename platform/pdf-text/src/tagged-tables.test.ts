import { expect, test } from "vitest";
import { blocksOf } from "./blocks.ts";
import type { DrawnText } from "./drawn-text.ts";
import { withCells } from "./known-cells.ts";
import type { PaintedPath } from "./painted-paths.ts";
import { taggedTables } from "./tagged-tables.ts";

test("where a file doesn't name blank cells, the others are in the columns that are drawn", () => {
  const [edges, height] = [[50, 250, 350, 450], 20];
  const rows = [
    ["Question", "Yes", "No"],
    ["Is the roof tight?", "x", ""],
    ["Is the cellar dry?", "", "x"],
    ["Is there a lift?", "", "x"],
  ];
  const cells = rows.flatMap((row, at) =>
    row.map((text, column) => ({ text, at, column, id: `${at}.${column}` })),
  );
  const texts = cells.flatMap(({ text, at, column, id }): DrawnText | [] => {
    if (!text) return [];
    const length = 4 * text.length;
    // Only the headings are centred.
    const x = at === 0 ? (edges[column]! + edges[column + 1]! - length) / 2 : edges[column]! + 3;
    const y = 6 + at * height;
    const bounds = { x, y, width: length, height: 8 };
    return { text, contentId: id, origin: [x, -y], angle: 0, length, size: 8, bounds };
  });
  const paths = cells.map(({ at, column }): PaintedPath => {
    return [edges[column]!, -at * height - 10, edges[column + 1]!, 10 - at * height, 4, 0];
  });
  const children = rows.map((_, row) => ({
    role: "TR",
    children: cells
      .filter(({ text, at }) => text && at === row)
      .map(({ id }) => ({ role: "TD", children: [{ id }] })),
  }));
  const tables = taggedTables({ role: "Table", children });
  const blocks = blocksOf(withCells(texts, [{ paths, isStroked: true }], tables));
  expect(blocks.map(({ text, shown = text }) => shown)).toEqual([
    "Question | Yes | No",
    "Is the roof tight? | x |",
    "Is the cellar dry? | | x",
    "Is there a lift? | | x",
  ]);
});
