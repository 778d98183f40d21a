import { PDFDocument, type PDFPage, StandardFonts } from "@cantoo/pdf-lib";
import { expect, test } from "vitest";
import { readPages } from "./document-text.ts";
import { withPdf } from "./open-pdf.ts";

type Draw = (page: PDFPage, widthOf: (text: string) => number) => void;

const [LEFT, BASE, SIZE] = [72, 700, 10];

/** What is read of "The notice period is threesix months." with something drawn over it. */
async function shownWith(draw: Draw): Promise<string[]> {
  const pdf = await PDFDocument.create();
  const font = await pdf.embedFont(StandardFonts.Helvetica);
  const page = pdf.addPage([595, 842]);
  page.drawText("The notice period is threesix months.", { x: LEFT, y: BASE, size: SIZE, font });
  draw(page, (text) => font.widthOfTextAtSize(text, SIZE));
  const [content] = await withPdf(await pdf.save(), readPages);
  return content!.blocks.map(({ text, shown = text }) => shown);
}

/** A line from the end of one stretch of the text to that of a longer one. */
const line =
  (from: string, to: string, rise: number, overhang = 0): Draw =>
  (page, widthOf) =>
    page.drawLine({
      start: { x: LEFT + widthOf(from) - overhang, y: BASE + rise },
      end: { x: LEFT + widthOf(to) + overhang, y: BASE + rise },
      thickness: 0.5,
    });

const [BEFORE, WHOLE] = ["The notice period is ", "The notice period is threesix months."];

test.each<[string, string, Draw]>([
  ["a line", "The notice period is ~~three~~six months.", line(BEFORE, `${BEFORE}three`, 3)],
  [
    "a thin bar",
    "~~The notice period is threesix months.~~",
    (page, widthOf) =>
      page.drawRectangle({ x: LEFT, y: BASE + 3, width: widthOf(WHOLE), height: 0.5 }),
  ],
  [
    "a line for each word",
    "The notice period is ~~threesix months.~~",
    (page, widthOf) => {
      line(BEFORE, `${BEFORE}threesix`, 3)(page, widthOf);
      line(`${BEFORE}threesix `, WHOLE, 3)(page, widthOf);
    },
  ],
])("%s strikes out exactly the letters that it crosses", async (_, shown, draw) => {
  expect(await shownWith(draw)).toEqual([shown]);
});

test.each<[string, Draw]>([
  ["an underline", line("", WHOLE, -1.5)],
  ["a line above the letters", line("", WHOLE, 9)],
  ["a border that goes on beside the text", line("", WHOLE, 3, 6)],
  [
    "a marker's stripe",
    (page, widthOf) =>
      page.drawRectangle({ x: LEFT, y: BASE - 2, width: widthOf(WHOLE), height: 11 }),
  ],
])("%s strikes nothing out", async (_, draw) => {
  expect(await shownWith(draw)).toEqual([WHOLE]);
});

test("a table keeps its columns where an amount is struck out beside the one in its place", async () => {
  const pdf = await PDFDocument.create();
  const font = await pdf.embedFont(StandardFonts.Helvetica);
  const page = pdf.addPage([595, 842]);
  const draw = (text: string, x: number, y: number) =>
    page.drawText(text, { x, y, size: SIZE, font });
  const rows = [
    ["Service", "Fee in EUR", "Due"],
    ["Basic fee", "1,200 1,350", "monthly"],
    ["Support", "240", "monthly"],
    ["Archive", "60", "yearly"],
  ];
  for (const [at, [service, fee, due]] of rows.entries()) {
    const y = BASE - 18 * at;
    draw(service!, LEFT, y);
    draw(fee!, 240 - font.widthOfTextAtSize(fee!, SIZE), y);
    draw(due!, 270, y);
  }
  const start = 240 - font.widthOfTextAtSize("1,200 1,350", SIZE);
  const y = BASE - 18 + 3;
  const end = start + font.widthOfTextAtSize("1,200", SIZE);
  page.drawLine({ start: { x: start, y }, end: { x: end, y }, thickness: 0.5 });
  const [content] = await withPdf(await pdf.save(), readPages);
  expect(content!.blocks.map(({ text, shown = text }) => shown)).toEqual([
    "Service | Fee in EUR | Due",
    "Basic fee | ~~1,200~~ 1,350 | monthly",
    "Support | 240 | monthly",
    "Archive | 60 | yearly",
  ]);
});
