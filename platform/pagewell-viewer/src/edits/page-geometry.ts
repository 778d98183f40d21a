import type { PDFPageProxy } from "pdfjs-dist";

/** In points, from the top left corner of the page as it is shown: cropped, rotated and scaled. */
export interface PageRect {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** A rectangle in the PDF's own coordinates. */
export type PdfBox = [minX: number, minY: number, maxX: number, maxY: number];

/** The smallest box around a flat list of x and y coordinates. */
export function boxAround(coordinates: readonly number[]): PdfBox {
  const xs = coordinates.filter((_, index) => index % 2 === 0);
  const ys = coordinates.filter((_, index) => index % 2 === 1);
  return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
}

export function toPageRect(page: PDFPageProxy, [minX, minY, maxX, maxY]: PdfBox): PageRect {
  const viewport = page.getViewport({ scale: 1 });
  const edges = boxAround([
    ...viewport.convertToViewportPoint(minX, minY),
    ...viewport.convertToViewportPoint(maxX, maxY),
  ]);
  return rectBetween(...edges);
}

/** The part of a rectangle that lies on the page; none when it lies beside it. */
export function clipToPage(page: PDFPageProxy, rect: PageRect): PageRect[] {
  const viewport = page.getViewport({ scale: 1 });
  const clipped = rectBetween(
    Math.max(0, rect.left),
    Math.max(0, rect.top),
    Math.min(viewport.width, rect.left + rect.width),
    Math.min(viewport.height, rect.top + rect.height),
  );
  return clipped.width > 0 && clipped.height > 0 ? [clipped] : [];
}

function rectBetween(left: number, top: number, right: number, bottom: number): PageRect {
  const round = (value: number) => Math.round(value * 100) / 100;
  return {
    left: round(left),
    top: round(top),
    width: round(right - left),
    height: round(bottom - top),
  };
}

export function toPdfBox(page: PDFPageProxy, { left, top, width, height }: PageRect): PdfBox {
  const viewport = page.getViewport({ scale: 1 });
  return boxAround([
    ...viewport.convertToPdfPoint(left, top),
    ...viewport.convertToPdfPoint(left + width, top + height),
  ]);
}

/** Covers the same area as the boxes with boxes that do not overlap. */
export function withoutOverlaps(boxes: readonly PdfBox[]): PdfBox[] {
  const pieces: PdfBox[] = [];
  for (const box of boxes) {
    const fresh = pieces.reduce((rest, taken) => rest.flatMap((part) => cut(part, taken)), [box]);
    pieces.push(...fresh);
  }
  return pieces;
}

/** The boxes that remain when a hole is cut out of a box. */
function cut(box: PdfBox, hole: PdfBox): PdfBox[] {
  const [minX, minY, maxX, maxY] = box;
  const [left, bottom] = [Math.max(minX, hole[0]), Math.max(minY, hole[1])];
  const [right, top] = [Math.min(maxX, hole[2]), Math.min(maxY, hole[3])];
  if (left >= right || bottom >= top) return [box];
  const around: PdfBox[] = [
    [minX, minY, maxX, bottom],
    [minX, top, maxX, maxY],
    [minX, bottom, left, top],
    [right, bottom, maxX, top],
  ];
  return around.filter(([x1, y1, x2, y2]) => x1 < x2 && y1 < y2);
}
