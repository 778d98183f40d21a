import { compare } from "@kyr/test-kit/bench.ts";
import { samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import type { PDFDocumentProxy } from "pdfjs-dist";
import { readPages } from "./document-text.ts";
import { withPdf } from "./open-pdf.ts";

const COLUMNS = [50, 120, 330, 420, 500];

const row = (cells: readonly string[], y: number) =>
  cells.flatMap((text, at) => (text ? { text, x: COLUMNS[at]!, y, size: 9 } : []));

const ledger = await samplePdf(
  Array.from({ length: 40 }, (_, page) => [
    ...row(["Date", "Details", "Paid out", "Paid in", "Balance"], 60),
    ...Array.from({ length: 50 }, (_, at) => {
      const amount = `${1 + (at % 9)},${100 + at}.${10 + page}`;
      const [paidOut, paidIn] = at % 3 ? [amount, ""] : ["", amount];
      return row(["02/03/2026", `Supplier ${at}, invoice`, paidOut, paidIn, amount], 75 + 14 * at);
    }).flat(),
  ]),
);

const wideGrid = await samplePdf([
  Array.from({ length: 40_000 }, (_, index) => ({
    text: `w${index % 97}`,
    x: 10 + (index % 4000) * 0.145,
    y: 10 + Math.floor(index / 4000) * 80,
    size: 0.045,
  })),
]);

async function readByPdfJs(document: PDFDocumentProxy): Promise<void> {
  for (let page = 1; page <= document.numPages; page++)
    await (await document.getPage(page)).getTextContent();
}

await compare({
  name: "the columns of a ledger of 40 pages, against the text that pdf.js gives",
  limit: 2,
  rounds: 15,
  subject: () => withPdf(ledger, readPages),
  baseline: () => withPdf(ledger, readByPdfJs),
});

await compare({
  name: "a page with 4,000 texts on each line, against the text that pdf.js gives",
  limit: 3,
  subject: () => withPdf(wideGrid, readPages),
  baseline: () => withPdf(wideGrid, readByPdfJs),
});
