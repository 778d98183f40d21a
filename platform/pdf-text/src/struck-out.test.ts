/*
 * Builds one-page PDFs in memory, draws lines or bars over text and checks that exactly the
 * crossed letters come back between ~~ marks. The single-sentence cases share shownWith and pass
 * it a function that adds the drawing; the table and typewriter cases lay out their own pages.
 * Either way the document is saved and read back through withPdf and readPages. Positions come
 * from the widths of the embedded font, so that lines can begin and end exactly with letters.
 */
import {
  beginMarkedContent,
  endMarkedContent,
  PDFDocument,
  type PDFPage,
  StandardFonts,
} from "@cantoo/pdf-lib";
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
  // A block without a shown text of its own falls back to its plain text, so both kinds compare as
  // strings.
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

/**
 * No space parts "three" from "six", so a strike over the first has to cut inside a word.
 */
const [BEFORE, WHOLE] = ["The notice period is ", "The notice period is threesix months."];

// At size 10 a rise of 3 is 0.3 letter sizes, between the limits of 0.12 and 0.5 for a strike; the
// bar's middle is at 3.25, or 0.325.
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
      // The space between the two lines stays uncrossed, yet one pair of marks is expected around
      // both words.
      line(BEFORE, `${BEFORE}threesix`, 3)(page, widthOf);
      line(`${BEFORE}threesix `, WHOLE, 3)(page, widthOf);
    },
  ],
])("%s strikes out exactly the letters that it crosses", async (_, shown, draw) => {
  expect(await shownWith(draw)).toEqual([shown]);
});

// Each case breaks a condition at size 10: rises of -0.15 and 0.9 lie outside 0.12 to 0.5, an
// overhang of 6 exceeds the slack of 2, and a stripe 11 high exceeds the thickness limit of 1.5.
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
    // Cells of this column end at 240 whatever their width, so the two amounts together begin
    // further left than "240" or "60".
    draw(fee!, 240 - font.widthOfTextAtSize(fee!, SIZE), y);
    draw(due!, 270, y);
  }
  const start = 240 - font.widthOfTextAtSize("1,200 1,350", SIZE);
  // The second row's baseline is 700 - 18 = 682, so the line lies at 685, 0.3 letter sizes above
  // it.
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

test("an amount with words below it in its cell stays struck out, or keeps the number of its note", async () => {
  const pdf = await PDFDocument.create();
  const font = await pdf.embedFont(StandardFonts.Helvetica);
  const page = pdf.addPage([595, 842]);
  const rows = [
    ["Room", "Low season", "High season"],
    ["Single", "€90", "€120"],
    ["Double", "€130", "€170"],
  ];
  for (const [row, cells] of rows.entries()) {
    for (const [column, text] of cells.entries()) {
      // Columns begin at 72, 192 and 312; rows are 30 apart, which leaves room for "per night" 12
      // below an amount.
      const [x, y] = [LEFT + 120 * column, BASE - 30 * row];
      const end = x + font.widthOfTextAtSize(text, SIZE);
      page.drawText(text, { x, y, size: SIZE, font });
      // Smaller and raised by 4, this digit is expected back as ¹ and not as part of the amount.
      if (text === "€90") page.drawText("1", { x: end, y: y + 4, size: 6, font });
      if (text === "€120")
        page.drawLine({ start: { x, y: y + 3 }, end: { x: end, y: y + 3 }, thickness: 0.5 });
      if (text.startsWith("€")) page.drawText("per night", { x, y: y - 12, size: SIZE, font });
    }
  }
  const [content] = await withPdf(await pdf.save(), readPages);
  expect(content!.blocks.map(({ text, shown = text }) => shown)).toEqual([
    "Room | Low season | High season",
    "Single | €90¹ per night | ~~€120~~ per night",
    "Double | €130 per night | €170 per night",
  ]);
});

test("only the words that a line crosses are struck out in a typewriter's font", async () => {
  const pdf = await PDFDocument.create();
  const font = await pdf.embedFont(StandardFonts.Courier);
  const page = pdf.addPage([595, 842]);
  let x = LEFT;
  for (const text of ["The notice period is", "three weeks", "six months from today."]) {
    page.pushOperators(beginMarkedContent("Span"));
    page.drawText(text, { x, y: BASE, size: SIZE, font });
    page.pushOperators(endMarkedContent());
    const end = x + font.widthOfTextAtSize(text, SIZE);
    // Browsers round the ends of their lines.
    const [start, stop] = [x, end + 0.1].map((x) => ({ x, y: BASE + 3 }));
    if (text === "three weeks") page.drawLine({ start: start!, end: stop!, thickness: 0.5 });
    x = end + font.widthOfTextAtSize(" ", SIZE);
  }
  const [content] = await withPdf(await pdf.save(), readPages);
  expect(content!.blocks.map(({ shown }) => shown)).toEqual([
    "The notice period is ~~three weeks~~ six months from today.",
  ]);
});
