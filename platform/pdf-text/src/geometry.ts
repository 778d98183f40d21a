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

/** The transformation that does the first, then the second. */
export function combined(first: Matrix, second: Matrix): Matrix {
  const [a, b, c, d] = second;
  const [e, f] = transformed([first[4], first[5]], second);
  const [g, h, i, j] = first;
  return [a * g + c * h, b * g + d * h, a * i + c * j, b * i + d * j, e, f];
}

/** The smallest area that contains a rectangle with these corners after a transformation. */
export function boundsOfRectangle(
  [left, bottom]: Point,
  [right, top]: Point,
  [a, b, c, d, e, f]: Matrix,
): Bounds {
  const [width, height] = [right - left, top - bottom];
  return {
    x: e + a * (a < 0 ? right : left) + c * (c < 0 ? top : bottom),
    y: f + b * (b < 0 ? right : left) + d * (d < 0 ? top : bottom),
    width: Math.abs(a) * width + Math.abs(c) * height,
    height: Math.abs(b) * width + Math.abs(d) * height,
  };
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
