/*
 * Checks the arithmetic of solvePlacement on plain numbers, without a page. Each case changes a
 * few fields of PROBLEM through solve, which flattens the solution to its side, top left corner,
 * height limit and arrow. The cases go from plain placement to flipping, shifting and targets out
 * of sight.
 */
import { describe, expect, test } from "vitest";
import { type PlacementProblem, solvePlacement } from "./placement-solver.ts";

/** A button of 80 × 20 px in the middle of a window of 400 × 300, and an overlay of 100 × 50. */
const PROBLEM: PlacementProblem = {
  placement: "bottom",
  target: { x: { start: 160, end: 240 }, y: { start: 140, end: 160 } },
  overlay: { x: 100, y: 50 },
  bounds: { x: { start: 0, end: 400 }, y: { start: 0, end: 300 } },
  shouldFlip: true,
  offset: 10,
  crossOffset: 0,
  maxHeight: Number.POSITIVE_INFINITY,
  arrowSize: 10,
  arrowBoundaryOffset: 5,
};

const UNBOUNDED = { start: Number.NEGATIVE_INFINITY, end: Number.POSITIVE_INFINITY };

function solve(changes: Partial<PlacementProblem>) {
  const { side, area, maxHeight, arrow } = solvePlacement({ ...PROBLEM, ...changes });
  return { side, left: area.x.start, top: area.y.start, maxHeight, arrow };
}

describe("an overlay", () => {
  // For "bottom", the left edge is 200 − 50 = 150, the top 160 + 10 = 170, and the room 300 − 160
  // − 10 = 130. At the left, the right and the centre, the whole height of the bounds is
  // available.
  test.each([
    ["bottom", { left: 150, top: 170, maxHeight: 130, arrow: 50 }],
    ["top left", { left: 160, top: 80, maxHeight: 130, arrow: 40 }],
    ["bottom right", { left: 140, top: 170, maxHeight: 130, arrow: 60 }],
    ["left", { left: 50, top: 125, maxHeight: 300, arrow: 25 }],
    ["right top", { left: 250, top: 140, maxHeight: 300, arrow: 10 }],
    ["center", { left: 150, top: 125, maxHeight: 300, arrow: 50 }],
  ] as const)("placed at the %s", (placement, place) => {
    expect(solve({ placement })).toEqual({ side: placement.split(" ")[0], ...place });
  });

  test("takes the other side only if it doesn't fit and there is more room", () => {
    const low = { x: PROBLEM.target.x, y: { start: 220, end: 240 } };
    // The room below is 300 − 240 − 10 = 50, which just fits. With the target 20 px lower it is
    // 30, against 230 above.
    expect(solve({ target: low })).toMatchObject({ side: "bottom", top: 250 });
    const lower = { x: PROBLEM.target.x, y: { start: 240, end: 260 } };
    expect(solve({ target: lower })).toMatchObject({ side: "top", top: 180 });
    expect(solve({ target: lower, shouldFlip: false })).toMatchObject({ maxHeight: 30 });
    const tall = { x: 100, y: 900 };
    // Both sides have 130 px, and a tie keeps the preferred side.
    expect(solve({ overlay: tall })).toMatchObject({ side: "bottom", maxHeight: 130 });
  });

  test("lies over its target where neither the left nor the right has room for it", () => {
    const target = { x: { start: 20, end: 340 }, y: PROBLEM.target.y };
    // The right has 50 px and the left 10, both short of 100. Beside the target it would start at
    // 350, so it is pushed back to 400 − 100 = 300.
    expect(solve({ placement: "right", target })).toMatchObject({ side: "right", left: 300 });
    expect(solve({ placement: "left", target })).toMatchObject({ side: "right", left: 300 });
  });

  test("moves along its target to stay in bounds, while its arrow stays at the target", () => {
    const target = { x: { start: 0, end: 20 }, y: PROBLEM.target.y };
    // Centred, it would start at −40. Moved to 0, it has its arrow at 10, the target's middle and
    // also the least distance of 10 / 2 + 5 from the corner.
    expect(solve({ target })).toMatchObject({ left: 0, arrow: 10 });
    const free = { x: UNBOUNDED, y: UNBOUNDED };
    expect(solve({ target, bounds: free })).toMatchObject({
      left: -40,
      maxHeight: Number.POSITIVE_INFINITY,
    });
  });

  test("goes out of sight with its target", () => {
    const beside = { x: PROBLEM.target.x, y: { start: 500, end: 520 } };
    // The bounds alone would put the top at 250. The shift stops at 460, where the overlay's end
    // at 510 still meets the target's middle.
    expect(solve({ placement: "right", target: beside })).toMatchObject({ left: 250, top: 460 });
    const below = { x: { start: -200, end: -120 }, y: PROBLEM.target.y };
    expect(solve({ target: below })).toMatchObject({ left: -130, top: 170 });
  });
});
