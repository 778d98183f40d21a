import { type SampleLine, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { expect, test } from "vitest";
import { readPages } from "./document-text.ts";
import { withPdf } from "./open-pdf.ts";

const COLUMNS = [60, 130, 270, 410, 480];
const LEDGER = [
  ["Date", "Supplier", "Purpose", "Paid", "Balance"],
  ["01/03/2026", "Rossi & Co.", "repair", "1,200.00", "9,100.00"],
  ["02/03/2026", "Brandt Heating and\nPlumbing Services\nGmbH, Berlin", "desk", "", "8,100.00"],
  ["03/03/2026", "Acme Ltd.", "tax", "700.00", ""],
  [
    "04/03/2026",
    "Wholesale Office\nFurniture and\nStationery",
    "upkeep of the\nheating",
    "5.00",
    "",
  ],
  ["05/03/2026", "City of Bern", "electricity in\nJanuary", "310.00", "6,900.00"],
  ["06/03/2026", "Falk", "roof of the\ngarage", "420.00", "6,480.00"],
];
const LINE_STEP = 12.5;

interface Cell {
  lines: readonly SampleLine[];
}

/** Orders in which programs draw the cells of a table. */
const DRAWN = {
  "cell by cell": (cells: Cell[]) => cells.flatMap(({ lines }) => lines),
  "with the higher cells last": (cells: Cell[]) =>
    cells
      .toSorted((a, b) => Math.min(a.lines.length, 2) - Math.min(b.lines.length, 2))
      .flatMap(({ lines }) => lines),
  "line by line": (cells: Cell[]) =>
    cells.flatMap(({ lines }) => lines).sort((a, b) => a.y - b.y || a.x - b.x),
};

/** The cells of the ledger, aligned at the top (0), the middle or the bottom (1) of their row. */
function cellsOfLedger(alignment: number, rowGap: number): Cell[] {
  let top = 80;
  return LEDGER.flatMap((row) => {
    const cells = row.map((cell) => cell.split("\n"));
    const height = Math.max(...cells.map(({ length }) => length));
    const drawn = cells.map((texts, column) => ({
      lines: texts.flatMap((text, at) => {
        const y = top + LINE_STEP * (at + alignment * (height - texts.length));
        return text ? { text, x: COLUMNS[column]!, y } : [];
      }),
    }));
    top += LINE_STEP * height + rowGap;
    return drawn;
  });
}

test.each([
  ["top", 0, "cell by cell", 0],
  ["bottom", 1, "cell by cell", 0],
  ["bottom", 1, "with the higher cells last", 0],
  // A spreadsheet's rows can be a little too low for their text.
  ["bottom", 1, "with the higher cells last", -1],
  ["middle", 0.5, "with the higher cells last", 1.5],
  ["middle", 0.5, "with the higher cells last", 0],
  ["bottom", 1, "line by line", 1.5],
  ["middle", 0.5, "line by line", 1.5],
] as const)(
  "cells aligned at the %s (%d) and drawn %s stay in their rows, which lie %d points apart",
  async (_, alignment, order, rowGap) => {
    const pdf = await samplePdf([DRAWN[order](cellsOfLedger(alignment, rowGap))]);
    const [page] = await withPdf(pdf, readPages);
    expect(page!.blocks.map(({ shown }) => shown)).toEqual(
      LEDGER.map((row) => row.join(" | ").replace(/\s+/g, " ").trim()),
    );
  },
);

test("a title above some rows isn't joined with the first of them", async () => {
  const table = [
    ["Current assets"],
    ["Cash at bank", "77.20", "47.10"],
    ["Trade debtors", "41.20", "55.50"],
    ["Stock of finished goods", "7.10", "38.80"],
    ["Creditors, due within a year"],
    ["Trade creditors", "55.60", "45.80"],
    ["Taxes", "31.60", "89.00"],
    ["Equity"],
    ["Share capital", "84.50", "54.40"],
  ];
  const pdf = await samplePdf([
    table.flatMap((row, at) =>
      row.map((text, column) => ({ text, x: [60, 270, 410][column]!, y: 80 + 16 * at })),
    ),
  ]);
  const [page] = await withPdf(pdf, readPages);
  expect(page!.blocks.map(({ text }) => text)).toEqual(table.map((row) => row.join(" ")));
});

test("a short first line of a label stays with the amounts beside its last one", async () => {
  const table = [
    ["Olsen", "desk", "310.00"],
    ["Rossi Ltd\n4 Dock Street", "repair", "1,663.40"],
    ["Hansen", "tax", "99.00"],
    ["Old Mill Catering", "roof", "870.00"],
    ["Falk\nCanal Street 14\nHull", "upkeep of\nthe pumps and\nthe heating", "42.00"],
    ["Meyer\nMill Lane 3\nYork", "cleaning of\nthe stairs and\nthe yard", "50.00"],
    ["Brandt\nPO Box 12\nBonn", "delivery of\nthe chairs and\nthe desk", "70.00"],
  ];
  let bottom = 80;
  const lines = table.flatMap((row) => {
    const cells = row.map((cell) => cell.split("\n"));
    bottom += 16 + LINE_STEP * (cells[0]!.length - 1);
    return cells.flatMap((texts, column) =>
      texts.map((text, at) => ({
        text,
        x: COLUMNS[column + 1]!,
        y: bottom - LINE_STEP * (texts.length - 1 - at),
      })),
    );
  });
  const [page] = await withPdf(await samplePdf([lines]), readPages);
  expect(page!.blocks.map(({ shown }) => shown)).toEqual(
    table.map((row) => row.join(" | ").replaceAll("\n", " ")),
  );
});

test("a year that is the second line of a date begins no row", async () => {
  const table = [
    ["01/03/\n2026", "Rossi & Co.\n4 Dock Street", "repair", "1,200.00"],
    ["02/03/\n2026", "Falk\nCanal Street 14\nHull", "roof", "420.00"],
    ["03/03/\n2026", "Olsen", "desk", "310.00"],
  ];
  let top = 80;
  const lines = table.flatMap((row) => {
    const cells = row.map((cell) => cell.split("\n"));
    const drawn = cells.flatMap((texts, column) =>
      texts.map((text, at) => ({ text, x: COLUMNS[column]!, y: top + LINE_STEP * at })),
    );
    top += 4 + LINE_STEP * Math.max(...cells.map(({ length }) => length));
    return drawn;
  });
  const [page] = await withPdf(await samplePdf([lines]), readPages);
  expect(page!.blocks.map(({ shown }) => shown)).toEqual(
    table.map((row) => row.join(" | ").replaceAll("\n", " ")),
  );
});

test("a figure that has a line to itself belongs to the words above it", async () => {
  const table = [
    ["Article", "Unit", "Price from\n1", "Price from\n10", "Price from\n50"],
    ["Paper bag", "each", "CHF\n7.35", "CHF 6.09", "CHF\n36.66"],
    ["Tape, roll of\n50 metres", "roll", "CHF 3.71", "CHF\n2.57", "CHF 29.30"],
  ];
  let top = 80;
  const lines = table.flatMap((row) => {
    const cells = row.map((cell) => cell.split("\n"));
    const drawn = cells.flatMap((texts, column) =>
      texts.map((text, at) => ({ text, x: COLUMNS[column]!, y: top + LINE_STEP * at })),
    );
    top += 4 + LINE_STEP * Math.max(...cells.map(({ length }) => length));
    return drawn;
  });
  const [page] = await withPdf(await samplePdf([lines]), readPages);
  const rows = table.map((row) => row.join(" | ").replaceAll("\n", " "));
  expect(page!.blocks.map(({ shown }) => shown)).toEqual(rows);
  expect(page!.blocks.map(({ columns }) => columns)).toEqual(["", rows[0], rows[0]]);
});

test.each([
  [
    "a text directly below a table is no part of its last row",
    [
      ["Menu", "Each", "Deposit"],
      ["Three courses, served", "58.00", "700.00"],
      ["Buffet", "24.50", "300.00"],
      ["Drinks", "19.00", "100.00"],
      ["Please call us."],
    ],
    [16, 16, 16, 13],
  ],
  [
    "a sentence directly below a table is no part of its last row, whose label is the widest",
    [
      ["Product", "1–9 pieces", "From 10"],
      ["Cap", "9.50", "8.20"],
      ["Jacket", "39.00", "35.00"],
      ["Apron with two pockets", "24.00", "21.50"],
      ["Printing costs 2.50."],
    ],
    [15, 15, 15, 13],
  ],
  [
    "a sentence below an invoice is no part of its last row, though one of its labels ends with a point",
    [
      ["Customer no.", "20417", "Invoice"],
      ["Article", "Price", "Amount"],
      ["Desk lamp", "49.90", "99.80"],
      ["Shipping", "", "6.90"],
      ["Payable within 30 days."],
    ],
    [16, 16, 16, 13],
  ],
  [
    "a total without a label is no part of the row above it",
    [
      ["Article", "Counted", "Value"],
      ["Hinge", "476", "1,190.00"],
      ["Glue", "31", "201.50"],
      ["Sundries", "", "75.00"],
      ["", "", "1,466.50"],
    ],
    [13, 13, 13, 13],
  ],
  [
    "headings near the first row are none of its cells, though the rows' numbers have none",
    [
      ["", "Team", "Played", "Points"],
      ["1", "Rovers", "14", "33"],
      ["2", "Harbour", "14", "29"],
      ["3", "Eagles", "13", "25"],
    ],
    [13, 16, 16],
  ],
])("%s", async (_, table, steps) => {
  const lines = table.flatMap((row, at) => {
    const y = steps.slice(0, at).reduce((sum, step) => sum + step, 80);
    return row.flatMap((text, column) => (text ? { text, x: COLUMNS[column + 1]!, y } : []));
  });
  const [page] = await withPdf(await samplePdf([lines]), readPages);
  expect(page!.blocks.map(({ shown, text }) => shown ?? text)).toEqual(
    table.map((row) => row.join(" | ").replace(/ +/g, " ").trim()),
  );
});

test.each(["All amounts in euros, as approved", "All amounts in euros"])(
  "a line above a table isn't part of the year below its end: %s",
  async (words) => {
    const table = [
      [words],
      ["", "2025", "", "2026"],
      ["Department", "Planned", "Spent", "Planned", "Spent"],
      ["Purchasing", "12,400", "11,950", "13,000", "13,310"],
      ["Sales", "8,800", "9,120", "9,000", "8,740"],
    ];
    const lines = table.flatMap((row, at) =>
      row.flatMap((text, column) =>
        text ? { text, x: [60, 150, 200, 250, 300][column]!, y: 80 + 12.8 * at } : [],
      ),
    );
    const [page] = await withPdf(await samplePdf([lines]), readPages);
    expect(page!.blocks[0]!.text).toBe(words);
    expect(page!.blocks.at(-1)!.columns).toBe(
      "Department | 2025 Planned | 2025 Spent | 2026 Planned | 2026 Spent",
    );
  },
);

test("the dates above an invoice's items are rows of their own, also where rows lie as near as lines do", async () => {
  const table = [
    ["Invoice no.", "20261104"],
    ["Date", "4 November"],
    ["Due", "4 December"],
    ["Article", "Price", "Amount"],
    ["Desk lamp", "49.90", "99.80"],
    ["Notebook", "3.20", "32.00"],
  ];
  const steps = [80, 17.2, 17.2, 36, 17.7, 17.7];
  const lines = table.flatMap((row, at) => {
    const y = steps.slice(0, at + 1).reduce((sum, step) => sum + step);
    return row.map((text, column) => ({ text, x: COLUMNS[column + 1]!, y }));
  });
  const [page] = await withPdf(await samplePdf([lines]), readPages);
  expect(page!.blocks.map(({ text }) => text)).toEqual(table.map((row) => row.join(" ")));
});
