export type Axis = "x" | "y";

export interface Span {
  readonly start: number;
  readonly end: number;
}

/** A rectangle, by axis, so that one rule serves all four sides. */
export type Area = { readonly [A in Axis]: Span };

export type Side = "top" | "bottom" | "left" | "right";

/** The side of the target, and the edges that the two have in common; centred without any. */
export type PhysicalPlacement = Side | `${Side} ${Side}`;

export interface PlacementProblem {
  readonly placement: PhysicalPlacement;
  readonly target: Area;
  readonly overlay: { readonly [A in Axis]: number };
  /** Where the overlay may be. An axis without bounds runs from minus infinity to infinity. */
  readonly bounds: Area;
  readonly shouldFlip: boolean;
  readonly offset: number;
  readonly crossOffset: number;
  readonly maxHeight: number;
  readonly arrowSize: number;
  readonly arrowBoundaryOffset: number;
}

export interface PlacementSolution {
  readonly side: Side;
  readonly area: Area;
  /** All the room there is on that side; infinite without bounds. */
  readonly maxHeight: number;
  /** The middle of the arrow, from the start of the overlay's edge that faces the target. */
  readonly arrow: number;
  /** Where the overlay seems to come from, from its own top left corner. */
  readonly anchorPoint: { readonly [A in Axis]: number };
}

const MAIN_AXIS = { top: "y", bottom: "y", left: "x", right: "x" } as const;
const OPPOSITE = { top: "bottom", bottom: "top", left: "right", right: "left" } as const;

/**
 * Puts an overlay beside its target: on the other side where there is more room for one that does not
 * fit, and moved along the target where it would leave the bounds.
 */
export function solvePlacement(problem: PlacementProblem): PlacementSolution {
  const { target, bounds, arrowSize } = problem;
  const side = chooseSide(problem);
  const main = MAIN_AXIS[side];
  const cross = main === "x" ? "y" : "x";

  const room = main === "y" ? roomOn(side, problem) : lengthOf(bounds.y);
  const maxHeight = Math.max(0, Math.min(room, problem.maxHeight));
  const size = { ...problem.overlay, y: Math.min(problem.overlay.y, maxHeight) };

  const crossSpan = shiftInto(bounds[cross], alignedSpan(problem, cross, size[cross]));
  const area = {
    [main]: besideTarget(problem, side, size[main]),
    [cross]: crossSpan,
  } as Record<Axis, Span>;

  const arrowMargin = arrowSize / 2 + problem.arrowBoundaryOffset;
  const middle = (target[cross].start + target[cross].end) / 2 - crossSpan.start;
  const arrow = clamp(middle, arrowMargin, size[cross] - arrowMargin);
  const anchorPoint = { [main]: isBefore(side) ? size[main] : 0, [cross]: arrow } as Record<
    Axis,
    number
  >;
  return { side, area, maxHeight, arrow, anchorPoint };
}

export function clamp(value: number, min: number, max: number): number {
  return Math.max(min, Math.min(value, max));
}

/** Whether the overlay ends where the target starts. */
export function isBefore(side: Side): boolean {
  return side === "top" || side === "left";
}

function chooseSide(problem: PlacementProblem): Side {
  const preferred = problem.placement.split(" ")[0] as Side;
  const room = roomOn(preferred, problem);
  const fits = problem.overlay[MAIN_AXIS[preferred]] <= room;
  if (!problem.shouldFlip || fits) return preferred;
  const opposite = OPPOSITE[preferred];
  return roomOn(opposite, problem) > room ? opposite : preferred;
}

function roomOn(side: Side, { target, bounds, offset }: PlacementProblem): number {
  const axis = MAIN_AXIS[side];
  const room = isBefore(side)
    ? target[axis].start - bounds[axis].start
    : bounds[axis].end - target[axis].end;
  return room - offset;
}

function besideTarget({ target, offset }: PlacementProblem, side: Side, size: number): Span {
  const span = target[MAIN_AXIS[side]];
  const start = isBefore(side) ? span.start - offset - size : span.end + offset;
  return { start, end: start + size };
}

function alignedSpan(problem: PlacementProblem, axis: Axis, size: number): Span {
  const { start, end } = problem.target[axis];
  const alignment = problem.placement.split(" ")[1] as Side | undefined;
  const aligned =
    alignment === undefined ? (start + end - size) / 2 : isBefore(alignment) ? start : end - size;
  return { start: aligned + problem.crossOffset, end: aligned + problem.crossOffset + size };
}

function shiftInto(bounds: Span, span: Span): Span {
  const size = lengthOf(span);
  const start = clamp(span.start, bounds.start, bounds.end - size);
  return { start, end: start + size };
}

function lengthOf(span: Span): number {
  return span.end - span.start;
}
