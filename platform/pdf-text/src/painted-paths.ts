import type { TextContent } from "pdfjs-dist/types/src/display/api.js";

/** The bounds of something, in the PDF's own space. */
export type Box = [left: number, bottom: number, right: number, top: number];

/** The bounds of a path, the number of its level and upright edges, and that of its slanted ones. */
export type PaintedPath = readonly [...Box, straight: number, slanted: number];

/** Lines and areas that are painted at once. `patches/pdfjs-dist.patch` adds them to pdf.js. */
export interface PaintedPaths {
  paths: readonly PaintedPath[];
  isStroked: boolean;
  /** From 0 to 1; NaN for colors that can't be told, and undefined if nothing is filled. */
  fillLightness?: number;
}

/** What is painted on a page besides text, in the order in which it is. */
export function paintedPaths({ items }: TextContent): PaintedPaths[] {
  return (items as { type?: string }[]).filter(
    (item): item is PaintedPaths & { type: string } => item.type === "paths",
  );
}

/** A pen stroke with these bounds. */
export function asStroke(bounds: Box): PaintedPath {
  return [...bounds, 0, 1];
}
