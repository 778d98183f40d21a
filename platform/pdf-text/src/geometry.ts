/** An area of a page in points, from its top left corner as the page is shown. */
export interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** An affine transformation, in the order of a PDF's `cm` operator. */
export type Matrix = [number, number, number, number, number, number];

/** A position, or a direction. */
export type Point = [x: number, y: number];

/** Applies a transformation to a position. */
export function transformed([x, y]: Point, [a, b, c, d, e, f]: Matrix): Point {
  return [a * x + c * y + e, b * x + d * y + f];
}

/** The smallest area that contains the points. */
export function boundsOfPoints(points: readonly Point[]): Bounds {
  const xs = points.map((point) => point[0]);
  const ys = points.map((point) => point[1]);
  const x = Math.min(...xs);
  const y = Math.min(...ys);
  return { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y };
}

/** The smallest area that contains both. */
export function around(a: Bounds, b: Bounds): Bounds {
  const x = Math.min(a.x, b.x);
  const y = Math.min(a.y, b.y);
  return {
    x,
    y,
    width: Math.max(a.x + a.width, b.x + b.width) - x,
    height: Math.max(a.y + a.height, b.y + b.height) - y,
  };
}

/** The area to a hundredth of a point. */
export function rounded({ x, y, width, height }: Bounds): Bounds {
  const round = (value: number) => Math.round(value * 100) / 100;
  return { x: round(x), y: round(y), width: round(width), height: round(height) };
}
