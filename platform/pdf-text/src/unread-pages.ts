import type { PDFPageProxy } from "pdfjs-dist";
import type { TextBlock } from "./blocks.ts";
import type { Matrix } from "./geometry.ts";

/** A scan may carry this much typed text, in characters: a page number, a stamp, a footer. */
const MAX_STAMP_LENGTH = 200;

/** Control, private-use and replacement characters stand for letters that a font doesn't name. */
const UNDECODED = /[\p{Cc}\p{Co}\uFFFD]/gu;

/** Whether a fifth of the characters or more can't be decoded, so that the text is of no use. */
export function isGarbled(blocks: readonly TextBlock[]): boolean {
  const text = blocks.map((block) => block.text).join("");
  return text.length > 0 && (text.match(UNDECODED)?.length ?? 0) >= text.length / 5;
}

/**
 * Whether a page's content can't be read: it has no text though something is drawn on it, or only a
 * few words on a large picture. Without `mayBeBlank`, a page without text counts as drawn on.
 */
export async function lacksText(
  page: PDFPageProxy,
  blocks: readonly TextBlock[],
  mayBeBlank: boolean,
): Promise<boolean> {
  const length = blocks.reduce((sum, { text }) => sum + text.length, 0);
  if (length > MAX_STAMP_LENGTH) return false;
  if (length === 0 && !mayBeBlank) return true;
  const { hasDrawing, largestPicture } = await drawnOn(page);
  return length === 0 ? hasDrawing || largestPicture > 0.01 : largestPicture > 0.5;
}

/**
 * Whether letters or lines are drawn on a page, and the part of the page that the largest picture
 * takes. Pictures are not decoded (see `openPdf`), so they are missing from the operators. The
 * transformation that stretches a picture's unit square over its place is still there.
 */
async function drawnOn(
  page: PDFPageProxy,
): Promise<{ hasDrawing: boolean; largestPicture: number }> {
  const { AnnotationMode, OPS } = await import("pdfjs-dist/legacy/build/pdf.mjs");
  // Handwriting and stamps are annotations. A form's fields are left out, as they are read.
  const operators = await page.getOperatorList({ annotationMode: AnnotationMode.ENABLE_FORMS });
  const drawing = new Set([OPS.constructPath, OPS.showText, OPS.shadingFill]);
  // A path that isn't painted only bounds what is drawn after it. LibreOffice begins each page with one.
  const isDrawn = (operator: number, index: number) =>
    drawing.has(operator) && operators.argsArray[index]?.[0] !== OPS.endPath;
  const saved: number[] = [];
  let area = 1;
  let largest = 0;
  for (const [index, operator] of operators.fnArray.entries()) {
    const values = operators.argsArray[index];
    if (operator === OPS.save || operator === OPS.paintFormXObjectBegin) saved.push(area);
    if (operator === OPS.restore || operator === OPS.paintFormXObjectEnd) area = saved.pop() ?? 1;
    if (operator === OPS.transform) area *= areaScale(values);
    if (operator === OPS.paintFormXObjectBegin && values[0]) area *= areaScale(values[0]);
    largest = Math.max(largest, area);
  }
  const [left = 0, bottom = 0, right = 0, top = 0] = page.view;
  return {
    hasDrawing: operators.fnArray.some(isDrawn),
    largestPicture: largest / ((right - left) * (top - bottom)),
  };
}

function areaScale([a, b, c, d]: Matrix): number {
  return Math.abs(a * d - b * c);
}
