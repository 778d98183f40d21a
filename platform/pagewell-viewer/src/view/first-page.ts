import { type OpenPdf, pageAt, withDocument } from "../edits/documents.ts";
import { pdfOpener } from "./pdfjs.ts";

/** Small text is easier to read when it is drawn larger and scaled down by the caller. */
const OVERSAMPLING = 2;

let open: OpenPdf | undefined;

/** Draws a PDF's first page for a thumbnail whose longer side has this many pixels. */
export function drawFirstPage(bytes: Uint8Array, longerSide: number): Promise<HTMLCanvasElement> {
  open ??= pdfOpener();
  return withDocument(open, bytes, async (pdf) => {
    const page = await pageAt(pdf, 0);
    const { width, height } = page.getViewport({ scale: 1 });
    const viewport = page.getViewport({
      scale: (OVERSAMPLING * longerSide) / Math.max(width, height),
    });
    const canvas = document.createElement("canvas");
    canvas.width = Math.max(1, Math.round(viewport.width));
    canvas.height = Math.max(1, Math.round(viewport.height));
    // Drawing for the screen waits for animation frames, which a hidden page never gets.
    await page.render({ canvas, viewport, intent: "print" }).promise;
    return canvas;
  });
}
