import type { TextItem, TextStyle } from "pdfjs-dist/types/src/display/api.js";
import { boxAround, type PdfBox } from "./page-geometry.ts";

/** A piece of text in one line and font. */
export interface Run extends Pick<TextItem, "str" | "dir" | "transform" | "width" | "hasEOL"> {
  style?: TextStyle | undefined;
}

/** The width of a text in a common proportional font, in multiples of the font size. */
export function estimatedWidth(text: string): number {
  let width = 0;
  for (const character of text) {
    if (/[ijlI\s.,:;'’!|]/.test(character)) width += 0.26;
    else if (/[ftr()[\]/-]/.test(character)) width += 0.32;
    else if (/[mwMW@%—]/.test(character)) width += 0.82;
    else if (/\p{Lu}/u.test(character)) width += 0.68;
    else width += character >= "\u2e80" ? 1 : 0.52;
  }
  return width;
}

/**
 * The box around a part of a run. pdf.js gives no positions inside a run, so they are estimated from
 * its letters.
 */
export function boxOf(
  { str, transform, width, dir, style }: Run,
  start: number,
  end: number,
): PdfBox {
  const measure = (text: string) =>
    style?.fontFamily === "monospace" ? text.length : estimatedWidth(text);
  const [a, b, c, d, x, y] = transform as [number, number, number, number, number, number];
  const corners = [start, end].flatMap((offset) => {
    const share = measure(str.slice(0, offset)) / measure(str);
    const along = ((dir === "rtl" ? 1 - share : share) * width) / Math.hypot(a, b);
    return [-0.22, 0.88].flatMap((up) => [x + a * along + c * up, y + b * along + d * up]);
  });
  return boxAround(corners);
}
