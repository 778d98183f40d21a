/*
 * Times the first page of a short and a long PDF against pdf.js alone, then measures exports and
 * memory. The results are ratios with a limit, which depend less on the speed of the machine than
 * times do. The measurements share one browser and run one after the other, so that they don't
 * disturb each other.
 */
import { compare, reportRatio } from "@kyr/test-kit/bench.ts";
import { longPdf } from "@kyr/test-kit/sample-pdf.ts";
import type { Page } from "playwright-core";
import { drawWithPdfjsAlone, untilDrawn } from "./testing/first-page.ts";
import {
  dragAcross,
  driveViewer,
  loadViewer,
  startViewerBrowser,
} from "./testing/viewer-browser.ts";

const ROUNDS = 7;

const browser = await startViewerBrowser();
const [short, long] = [await longPdf(36), await longPdf(397)];

for (const [pdf, pageCount, limit] of [
  [short, 36, 1.5],
  [long, 397, 1.8],
] as const) {
  // 2 * (7 + 1) = 16 pages: a pair for each of the 7 rounds, and one pair more. `take` hands out a
  // page only once, as a used one has already loaded the viewer.
  const pages = await freshPages(pdf, 2 * (ROUNDS + 1));
  await compare({
    name: `the first of ${pageCount} pages against pdf.js alone on a canvas`,
    limit,
    rounds: ROUNDS,
    subject: () => showFirstPage(pages.take()),
    baseline: () => drawWithPdfjsAlone(pages.take(), browser.origin),
  });
  await pages.close();
}
await measureExports();
await measureMemory();
await browser.close();

/** Pages that are opened beforehand, so that only the work in them is timed. */
async function freshPages(pdf: Uint8Array, count: number) {
  const pages: Page[] = [];
  while (pages.length < count) pages.push(await browser.newPage(pdf));
  const unused = [...pages];
  return { take: () => unused.pop()!, close: () => Promise.all(pages.map((page) => page.close())) };
}

async function showFirstPage(page: Page): Promise<void> {
  await loadViewer(page);
  await untilDrawn(page);
}

/** Saves 80 highlights, one at a time. */
async function measureExports(): Promise<void> {
  const page = await browser.newPage(short);
  const start = performance.now();
  await showFirstPage(page);
  const firstPageMs = performance.now() - start;
  const viewer = driveViewer(page);
  await viewer.button("Highlight").click();
  const saves: { ms: number; size: number }[] = [];
  for (let index = 0; index < 80; index++) {
    // Five highlights go on a page: indexes 0 to 4 on page 1, and 79 on page 16.
    const pdfPage = viewer.pdfPage(1 + Math.floor(index / 5));
    await pdfPage.scrollIntoViewIfNeeded();
    await pdfPage.locator(".highlightEditing").waitFor();
    await dragAcross(page, pdfPage.getByText(/.{50}/).nth(5 * (index % 5)));
    saves.push(
      await viewer.run(async ({ instance }) => {
        // Timed inside the page, so that the way to the browser and back isn't counted.
        const began = performance.now();
        const size = (await instance.exportPDF()).byteLength;
        return { ms: performance.now() - began, size };
      }),
    );
  }
  // Index 40 of 80 sorted times is the upper of the two in the middle, so a few slow saves hardly
  // matter.
  const typicalMs = saves.map(({ ms }) => ms).sort((a, b) => a - b)[40]!;
  reportRatio("one export against the first page", typicalMs / firstPageMs, 0.5);
  // Saves that add equally much give a ratio of 2.
  const added = (count: number) => saves[count - 1]!.size - short.length;
  reportRatio("bytes added by 80 saved highlights against 40", added(80) / added(40), 2.2);
  await page.close();
}

/** Counts the page's script heap, its elements and the pixels of its canvases. */
async function measureMemory(): Promise<void> {
  const page = await browser.newPage(long);
  await showFirstPage(page);
  const devTools = await page.context().newCDPSession(page);
  let pageNumber = 1;
  // `pageNumber` outlives the call, so the second call goes on from page 40. As an index from zero
  // it names the page after it: 1 shows page 2.
  async function bytesAfterPage(last: number): Promise<number> {
    for (; pageNumber < last; pageNumber++) {
      await page.evaluate(`instance.setViewState((s) => s.set("currentPageIndex", ${pageNumber}))`);
      await untilDrawn(page, pageNumber + 1);
    }
    await devTools.send("HeapProfiler.collectGarbage");
    const { usedSize, embedderHeapUsedSize } = await devTools.send("Runtime.getHeapUsage");
    const pixels = await driveViewer(page)
      .frame.locator("canvas")
      .evaluateAll((all: HTMLCanvasElement[]) => all.map(({ width, height }) => width * height));
    // A canvas pixel takes four bytes.
    return usedSize + embedderHeapUsedSize + 4 * pixels.reduce((sum, count) => sum + count);
  }
  const early = await bytesAfterPage(40);
  reportRatio("memory after 390 pages against 40", (await bytesAfterPage(390)) / early, 1.2);
}
