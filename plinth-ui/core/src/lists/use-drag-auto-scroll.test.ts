/*
 * Checks the speeds `edgeSpeed` gives along a 300 px side: at both ends, halfway into each edge
 * zone, and where scrolling stops.
 */
import { expect, test } from "vitest";
import { edgeSpeed } from "./use-drag-auto-scroll.ts";

test.each([
  [0, -12],
  [24, -6],
  [48, 0],
  [150, 0],
  [252, 0],
  [276, 6],
  [300, 12],
])("with the pointer at %d of 300 px a list scrolls by %d px a frame", (position, speed) => {
  expect(edgeSpeed(position, 300)).toBeCloseTo(speed);
});
