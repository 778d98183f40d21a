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
    name: "headings may be distances, below those of several columns",
    rows: [
      ["", "Metres swum"],
      ["Name", "50 m", "100 m", "150 m"],
      ["Lena Hofer", "31.20", "68.44", "109.90"],
    ],
    columns: ["", "", "| Metres swum / Name | 50 m | 100 m | 150 m"],
  },
  {
    name: "headings may be ranges",
    rows: [
      ["Product", "1–9 pcs", "10–49 pcs", "50+ pcs"],
      ["T-shirt", "14.90", "12.90", "10.50"],
    ],
    columns: ["", "Product | 1–9 pcs | 10–49 pcs | 50+ pcs"],
  },
  {
    name: "headings may be limits",
    rows: [
      ["Paket", "bis 2 kg", "bis 5 kg"],
      ["Inland", "4,90 €", "6,90 €"],
    ],
    columns: ["", "Paket | bis 2 kg | bis 5 kg"],
  },
  {
    name: "headings may be days above words",
    rows: [
      ["Name", "Mon 9", "Tue 10"],
      ["Berg", "late", ""],
    ],
    columns: ["", "Name | Mon 9 | Tue 10"],
  },
  {
    name: "headings may be dates with slashes",
    rows: [
      ["Assets", "12/31/26", "12/31/25"],
      ["Cash", "900", "950"],
    ],
    columns: ["", "Assets | 12/31/26 | 12/31/25"],
  },
  {
    name: "headings may name the rate of a tax",
    rows: [
      ["Item", "Net", "VAT 20 %", "Gross"],
      ["Lamp", "100.00", "20.00", "120.00"],
    ],
    columns: ["", "Item | Net | VAT 20 % | Gross"],
  },
  {
    name: "amounts whose currency stands only in the first row are no headings",
    rows: [
      ["Rent", "CHF 900", "CHF 950"],
      ["Heating", "80", "90"],
    ],
    columns: ["", ""],
  },
  {
    name: "ranges above others are no headings",
    rows: [
      ["Delivery", "2–4", "3–5"],
      ["Repair", "8–10", "10–14"],
    ],
    columns: ["", ""],
  },
  {
    name: "the first heading may say what amounts are counted in",
    rows: [
      ["CHF 1,000", "Jan", "Q1 (3)"],
      ["Wages", "180", "540"],
    ],
    columns: ["", "CHF 1,000 | Jan | Q1 (3)"],
  },
  {
    name: "amounts in equal steps below the headings are none",
    rows: [
      ["Name", "May", "June", "July"],
      ["Rent", "100", "200", "300"],
      ["Fees", "5", "7", "8"],
    ],
    columns: ["", "Name | May | June | July", "Name | May | June | July"],
  },
  {
    name: "the title of the first section is no heading of the others",
    rows: [["Item", "2025"], ["North"], ["Flats", "900"], ["South"], ["Land", "700"]],
    columns: ["", undefined, "Item | 2025", undefined, "Item | 2025"],
  },
  {
    name: "the title of a section may have empty cells beside it",
    rows: [
      ["Item", "2025"],
      ["North", ""],
      ["Flats", "900"],
      ["South", ""],
      ["Land", "700"],
    ],
    columns: ["", "Item | 2025", "Item | 2025", "Item | 2025", "Item | 2025"],
  },
])("$name", ({ rows, columns }) => {
  expect(rowContexts(rows).map((context) => context.columns)).toEqual(columns);
});

test("the rows that a file marks as headings hold, and those of words below them are rows", () => {
  const rows = [
    ["Glucose", "Sensitive", "Usual"],
    ["Before meals", "as agreed", "as agreed"],
    ["8–10", "1", "2"],
  ];
  const headings = "Glucose | Sensitive | Usual";
  expect(rowContexts(rows, [], 1).map(({ columns }) => columns)).toEqual(["", headings, headings]);
});
