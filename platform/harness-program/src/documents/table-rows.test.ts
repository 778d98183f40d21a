import { expect, test } from "vitest";
import { rowContexts } from "./table-rows.ts";

test.each([
  {
    name: "headings may begin with an ordinal number",
    rows: [
      ["Name", "1st run", "2nd run"],
      ["Eva Nowak", "19.0", "88.5"],
    ],
    columns: ["", "Name | 1st run | 2nd run"],
  },
  {
    name: "headings may be the numbers of trains",
    rows: [
      ["", "IC 708", "S 6858"],
      ["Bern", "12:01", "12:09"],
    ],
    columns: ["", "| IC 708 | S 6858"],
  },
  {
    name: "the title of the first section is no heading of the others",
    rows: [["Item", "2025"], ["North"], ["Flats", "900"], ["South"], ["Land", "700"]],
    columns: ["", undefined, "Item | 2025", undefined, "Item | 2025"],
  },
])("$name", ({ rows, columns }) => {
  expect(rowContexts(rows).map((context) => context.columns)).toEqual(columns);
});
