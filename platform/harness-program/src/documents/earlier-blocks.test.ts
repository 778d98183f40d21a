/*
 * Merges small hand-made indexes and checks which blocks and cells of the earlier one survive, and
 * under which marks. The indexes go through `withEarlierBlocks` as encoded JSON, and some results
 * are fed in again as the earlier index of a further merge.
 */
import { expect, test } from "vitest";
import { withEarlierBlocks } from "./earlier-blocks.ts";

const bytesOf = (index: object) => new TextEncoder().encode(JSON.stringify(index));
/**
 * With the default, ids count as unmoved and no kept block is marked as outdated.
 */
const merged = (earlier: object, next: object, isOfSameBytes = true) =>
  JSON.parse(
    new TextDecoder().decode(withEarlierBlocks(bytesOf(earlier), bytesOf(next), isOfSameBytes)),
  );

test("an index keeps the blocks that only earlier ones had, each once, and not without end", () => {
  const page = { pageIndex: 3 };
  const first = {
    elements: [{ id: "a" }, { id: "table", page, cells: [{ id: "b" }, { id: "c" }] }],
  };
  const second = { elements: [{ id: "a" }, { id: "table 2", cells: [{ id: "c" }, { id: "d" }] }] };
  const afterSecond = merged(first, second);
  // "a" and "c" are in both. The cell "b" has no page of its own, so it is kept with its table's
  // page 3.
  expect(afterSecond).toEqual({
    ...second,
    earlier: [
      { id: "table", page },
      { id: "b", page },
    ],
  });
  // The reader has taken back a part of its change.
  const third = { elements: [{ id: "a" }, { id: "b" }] };
  // "b" is back among the elements and leaves `earlier`; what was lost last comes first.
  expect(merged(afterSecond, third)).toEqual({
    ...third,
    earlier: [{ id: "table 2" }, { id: "c" }, { id: "d" }, { id: "table", page }],
  });
  // One replaced block leaves room for 2 × 1 earlier ones, which "x" and "b" fill.
  expect(merged({ elements: [{ id: "x" }], earlier: third.elements }, second).earlier).toEqual([
    { id: "x" },
    { id: "b" },
  ]);
  expect(merged(first, first)).toEqual(first);
});

test("an index keeps every cell of an earlier table", () => {
  const cells = [..."abcdef"].map((id) => ({ id }));
  // The limit counts cells too: 1 table and 6 cells allow 14 blocks, where the table alone would
  // allow 2.
  const { earlier } = merged({ elements: [{ id: "table", cells }] }, { elements: [] });
  expect(earlier).toEqual([{ id: "table" }, ...cells]);
});

test("a cell that was changed doesn't leave its citations to the next one with the same text", () => {
  const tableOf = (...rows: [id: string, row: string][]) => ({
    elements: [{ id: "table", cells: rows.map(([id, row]) => ({ id, text: "5 mg", row })) }],
  });
  const before = tableOf(["id0", "Ramipril | 5 mg"], ["id1", "Bisoprolol | 5 mg"]);
  const changed = merged(before, tableOf(["id0", "Bisoprolol | 5 mg"]), false);
  // The cell now at "id0" has the row that "id1" had, so it is another cell: it is cited from 8 +
  // 1 = 9 characters on, and shorter citations stay with the Ramipril row.
  expect(changed.elements[0].cells).toMatchObject([{ id: "id0", citedFrom: 9 }]);
  expect(changed.earlier).toContainEqual(
    expect.objectContaining({ id: "id0", row: "Ramipril | 5 mg", citedUntil: 9 }),
  );
  // Another cell of its row was changed.
  const same = merged(
    before,
    tableOf(["id0", "Ramipril* | 5 mg"], ["id1", "Bisoprolol | 5 mg"]),
    false,
  );
  // Neither the old row is in the new table nor the new one in the old, so "id0" counts as the
  // same cell.
  expect(same.earlier).toBeUndefined();
});

test("an id that has gone to another cell is still told apart when the document is read in a new way", () => {
  const tableOf = (...rows: string[]) => ({
    elements: [{ id: "table", cells: rows.map((row, at) => ({ id: `id${at}`, text: "5", row })) }],
  });
  const before = tableOf("Selby | 5");
  const now = tableOf("Goole | 5", "Selby | 5");
  const changed = merged(before, now, false);
  expect(changed.elements[0].cells).toMatchObject([{ citedFrom: 9 }, { id: "id1" }]);
  expect(changed.earlier).toMatchObject([{ id: "id0", row: "Selby | 5", citedUntil: 9 }]);
  // The same bytes move nothing, but `citedFrom` 9 must pass to the new cell, and the old "id0"
  // must not count as present because of its namesake.
  expect(merged(changed, now)).toEqual(changed);
});
