import { randomBytes } from "node:crypto";
import { PDFDocument } from "@cantoo/pdf-lib";
import { longPdf } from "@kyr/test-kit/sample-pdf.ts";
import type { Frame, Page } from "playwright-core";

/** What the benches of the first drawn page share. */

/** A contract of 36 pages, filled up to about this size with data that no page needs. */
export async function pdfOfSize(megabytes: number): Promise<Uint8Array> {
  const pdf = await PDFDocument.load(await longPdf(36));
  pdf.context.register(pdf.context.stream(randomBytes(megabytes * 2 ** 20)));
  return pdf.save();
}

/** Has a page of the viewer's test browser fetch its PDF and draw the first page with pdf.js alone. */
export async function drawWithPdfjsAlone(page: Page, host: string): Promise<void> {
  await page.evaluate(`(async () => {
    const [pdfjs, data] = await Promise.all([
      import("${host}/pdf.js"),
      fetch(location.hash.slice(1)).then((response) => response.arrayBuffer()),
    ]);
    pdfjs.GlobalWorkerOptions.workerSrc = "${host}/pdf.worker.js";
    const first = await (await pdfjs.getDocument({ data }).promise).getPage(1);
    const viewport = first.getViewport({ scale: 1.4 });
    const canvas = document.body.appendChild(document.createElement("canvas"));
    Object.assign(canvas, { width: viewport.width, height: viewport.height });
    await first.render({ canvas, viewport }).promise;
  })()`);
}

/** Waits until the viewer in a page has drawn the page with this number. */
export async function untilDrawn(embedder: Page | Frame, pageNumber = 1): Promise<void> {
  await embedder.evaluate(async (pageNumber) => {
    const drawn = `.page[data-page-number="${pageNumber}"][data-loaded]:not(.loadingIcon)`;
    while (!document.querySelector("iframe")?.contentDocument?.querySelector(drawn)) {
      await new Promise((resolve) => setTimeout(resolve, 4));
    }
  }, pageNumber);
}
