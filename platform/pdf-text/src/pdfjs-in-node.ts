/**
 * Loads pdf.js for the calling thread, with the same worker as in the app's pages. The rest is the edition for older
 * browsers, which brings what Node lacks, such as `Math.sumPrecise`.
 */
export async function loadPdfjs() {
  // @ts-expect-error The worker has no types. Once it is loaded, pdf.js runs it in this thread.
  await import("pdfjs-dist/build/pdf.worker.mjs");
  return import("pdfjs-dist/legacy/build/pdf.mjs");
}
