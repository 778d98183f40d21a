import { compare } from "@kyr/test-kit/bench.ts";
import { samplePdf } from "@kyr/test-kit/sample-pdf.ts";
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

await compare({
  name: "the columns of a ledger of 40 pages, against the text that pdf.js gives",
  limit: 2,
  subject: () => withPdf(ledger, readPages),
  baseline: () =>
    withPdf(ledger, async (document) => {
      for (let page = 1; page <= document.numPages; page++) {
        await (await document.getPage(page)).getTextContent();
      }
    }),
});
