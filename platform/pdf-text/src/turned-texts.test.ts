import { degrees, PDFDocument, StandardFonts } from "@cantoo/pdf-lib";
import { expect, test } from "vitest";
import { blocksOf, type TextBlock } from "./blocks.ts";
import { readPages } from "./document-text.ts";
import type { DrawnText } from "./drawn-text.ts";
import { withCells } from "./known-cells.ts";
import { withPdf } from "./open-pdf.ts";
import { taggedTables } from "./tagged-tables.ts";

const shownOf = ({ text, shown = text, columns }: TextBlock) =>
  columns ? `${shown} (${columns})` : shown;

test.each([90, 270])(
  "headings that are turned by %i degrees belong to their columns",
  async (turn) => {
    const pdf = await PDFDocument.create();
    const font = await pdf.embedFont(StandardFonts.Helvetica);
    const bold = await pdf.embedFont(StandardFonts.HelveticaBold);
    const page = pdf.addPage([400, 300]);
    const heights = [200, 120, 104, 88];
    for (const [row, y] of heights.slice(1).entries())
      for (const [column, x] of [40, 120, 150].entries())
        page.drawRectangle({
          ...{ x, y, width: column === 0 ? 80 : 30, height: heights[row]! - y },
          borderWidth: 0.5,
        });
    const draw = (text: string, x: number, y: number, rotate = 0, size = 8, own = font) =>
      page.drawText(text, { x, y, size, font: own, rotate: degrees(rotate) });
    const isUp = turn === 90;
    draw("Name", 43, 123);
    // This one has a letter of another font, and the mark of a note.
    let end = isUp ? 123 : 197;
    for (const [text, raised, size, own] of [
      ["First a", 0, 8, font],
      ["i", 0, 8, bold],
      ["d", 0, 8, font],
      ["1", 3, 5, font],
    ] as const) {
      draw(text, isUp ? 137 - raised : 133 + raised, end, turn, size, own);
      end += own.widthOfTextAtSize(text, size) * (isUp ? 1 : -1);
    }
    // This one is wrapped, and its second line is centred.
    draw("Fire safety and", isUp ? 162 : 170, isUp ? 123 : 197, turn);
    draw("alarms", isUp ? 172 : 160, isUp ? 140 : 180, turn);
    for (const [at, cells] of [
      ["Berg", "24.50", ""],
      ["Weiss", "", "18.00"],
    ].entries())
      for (const [column, text] of cells.entries())
        draw(text, [43, 123, 153][column]!, 109 - 16 * at);
    draw("All prices are without tax.", 40, 60);
    // What runs over several cells is in none.
    draw("DRAFT", 80, 92, 90, 30);
    const [content] = await withPdf(await pdf.save(), readPages);
    const headings = "Name | First aid¹ | Fire safety and alarms";
    expect(content!.blocks.map(shownOf)).toEqual([
      headings,
      `Berg | 24.50 | (${headings})`,
      `Weiss | | 18.00 (${headings})`,
      "All prices are without tax.",
      "DRAFT",
    ]);
  },
);

test("a long turned heading at the edge of a column doesn't reach into the next one", async () => {
  const pdf = await PDFDocument.create();
  const font = await pdf.embedFont(StandardFonts.Helvetica);
  const page = pdf.addPage([400, 300]);
  const draw = (text: string, x: number, y: number, rotate = 0) =>
    page.drawText(text, { x, y, size: 8, font, rotate: degrees(rotate) });
  for (const [row, y] of [140, 124].entries())
    for (const [column, x] of [40, 160].entries())
      page.drawRectangle({
        ...{ x, y, width: column === 0 ? 120 : 20, height: row === 0 ? 155 : 16 },
        borderWidth: 0.5,
      });
  draw("Name", 43, 143);
  draw("Last check of the fire extinguishers", 173, 143, 90);
  draw("Berg", 43, 129);
  draw("24", 163, 129);
  const below = [
    "Each site has a list of those who",
    "have been trained, and of what",
    "they do again next year.",
  ];
  for (const [at, line] of below.entries()) draw(line, 40, 105 - 10 * at);
  const beside = Array.from(
    { length: 22 },
    (_, at) => `the office keeps the papers of year ${at} and`,
  );
  for (const [at, line] of beside.entries()) draw(line, 200, 290 - 10 * at);
  const [content] = await withPdf(await pdf.save(), readPages);
  expect(content!.blocks.map(({ text }) => text)).toEqual([
    "Name Last check of the fire extinguishers",
    "Berg 24",
    below.join(" "),
    beside.join(" "),
  ]);
});

test("turned headings belong to the cells that a file names, too, also above nothing", () => {
  const rows = [
    ["Name", "First aid", "Alarms", "Ladders"],
    ["Berg", "2024", "2025"],
    ["Weiss", "2023", "2024"],
  ];
  const texts = rows.flatMap((row, at) =>
    row.map((text, column): DrawnText => {
      const angle = at === 0 && column > 0 ? Math.PI / 2 : 0;
      const [x, y] = [50 + 30 * column, 20 + 40 * at];
      const length = 4 * text.length;
      const bounds = { x, y, width: length, height: 8 };
      return {
        text,
        contentId: `${at}.${column}`,
        origin: [x, -y],
        angle,
        length,
        size: 8,
        bounds,
      };
    }),
  );
  const children = rows.map((row, at) => ({
    role: "TR",
    children: row.map((_, column) => ({ role: "TD", children: [{ id: `${at}.${column}` }] })),
  }));
  const blocks = blocksOf(withCells(texts, [], taggedTables({ role: "Table", children })));
  expect(blocks.map(shownOf)).toEqual([
    "Name | First aid | Alarms | Ladders",
    "Berg | 2024 | 2025 | (Name | First aid | Alarms | Ladders)",
    "Weiss | 2023 | 2024 | (Name | First aid | Alarms | Ladders)",
  ]);
});
