import type { Rectangle } from "@kyr/shell/window.ts";

/**
 * Converts a rectangle from the page's CSS pixels to whole window pixels. Edges are rounded, not
 * sizes, so that views that touch in the page also touch in the window.
 */
export function inWindowPixels<Rect extends Rectangle>(rect: Rect, zoomFactor: number): Rect {
  const scale = (edge: number) => Math.round(edge * zoomFactor);
  const x = scale(rect.x);
  const y = scale(rect.y);
  const width = scale(rect.x + rect.width) - x;
  const height = scale(rect.y + rect.height) - y;
  return { ...rect, x, y, width, height };
}
