/*
 * Draws a sentence in two passes from the same starting point, first the Latin letters with gaps,
 * then the symbols from another font into those gaps, and checks that it is read back in order.
 */
import { PDFDocument, type PDFFont, PDFOperator, StandardFonts } from "@cantoo/pdf-lib";
import { expect, test } from "vitest";
import { readPages } from "./document-text.ts";
import { withPdf } from "./open-pdf.ts";

const SIZE = 12;
const LEFT = 50;

test("letters that a font lacks, which are drawn into gaps of the line afterwards, are read in their words", async () => {
  const pdf = await PDFDocument.create();
  const page = pdf.addPage();
  const sentence = "At most 5μg of α-carotene and 3μg of T≤3 are in 10 ml.";
  const latin = await pdf.embedFont(StandardFonts.TimesRoman);
  const greek = await pdf.embedFont(StandardFonts.Symbol);
  // The capturing group keeps the separators, which land at odd indexes and so get the symbol
  // font.
  const runs = sentence
    .split(/([μα≤])/)
    .map((text, index) => ({ text, font: index % 2 ? greek : latin }));

  /** The operators that draw the letters of a font in one go, with gaps for the others. */
  const drawn = (font: PDFFont) => {
    // Numbers in a TJ array count in thousandths of the letter size, and negative ones move right:
    // a run 6 wide gives -500 at size 12.
    const parts = runs.map((run) =>
      run.font === font
        ? font.encodeText(run.text)
        : (-1000 * run.font.widthOfTextAtSize(run.text, SIZE)) / SIZE,
    );
    const name = page.node.newFontDictionary("Font", font.ref);
    return `${name} ${SIZE} Tf 1 0 0 1 ${LEFT} 700 Tm [${parts.join(" ")}] TJ`;
  };
  page.pushOperators(PDFOperator.of(`BT ${drawn(latin)} ${drawn(greek)} ET` as never));

  const [read] = await withPdf(await pdf.save(), readPages);
  expect(read!.blocks.map(({ text }) => text)).toEqual([sentence]);
});
