export type Axis = "x" | "y";

export interface Span {
  readonly start: number;
  readonly end: number;
}

/** A rectangle, by axis, so that one rule serves all four sides. */
export type Area = { readonly [A in Axis]: Span };

export type Side = "top" | "bottom" | "left" | "right";

/** Where an overlay is: beside its target, or over the middle of it. */
export type PlacementAxis = Side | "center";

/** The side of the target, and the edges that the two have in common; centred without any. */
export type PhysicalPlacement = PlacementAxis | `${Side} ${Side}`;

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
  readonly side: PlacementAxis;
  readonly area: Area;
  /** The space available on that side; infinite without bounds. */
  readonly maxHeight: number;
  /** The middle of the arrow, from the start of the overlay's edge that faces the target. */
  readonly arrow: number;
  /** The transform origin for animations, measured from the overlay's top left corner. */
  readonly anchorPoint: { readonly [A in Axis]: number };
}

const MAIN_AXIS = { top: "y", bottom: "y", left: "x", right: "x", center: "y" } as const;
const OPPOSITE = { top: "bottom", bottom: "top", left: "right", right: "left" } as const;

/**
 * Places an overlay beside its target. It flips when it doesn't fit and the other side has more
 * room, and shifts along the target when it would leave the bounds.
 */
export function solvePlacement(problem: PlacementProblem): PlacementSolution {
  const { target, bounds, arrowSize } = problem;
  const side = chooseSide(problem);
  const main = MAIN_AXIS[side];
  const cross = main === "x" ? "y" : "x";

  const room = main === "y" ? roomOn(side, problem) : lengthOf(bounds.y);
  const maxHeight = Math.max(0, Math.min(room, problem.maxHeight));
  const size = { ...problem.overlay, y: Math.min(problem.overlay.y, maxHeight) };

  const arrowMargin = arrowSize / 2 + problem.arrowBoundaryOffset;
  const crossSpan = shiftInto(
    bounds[cross],
    alignedSpan(problem, cross, size[cross]),
    shrink(target[cross], arrowMargin),
  );
  const mainSpan = besideTarget(problem, side, size[main]);
  const area = {
    // Without room on either side, it covers its target rather than leave the viewport.
    [main]: main === "x" ? shiftInto(bounds.x, mainSpan, target.x) : mainSpan,
    [cross]: crossSpan,
  } as Record<Axis, Span>;

  const middle = (target[cross].start + target[cross].end) / 2 - crossSpan.start;
  const arrow = clamp(middle, arrowMargin, size[cross] - arrowMargin);
  const anchorPoint = { [main]: isBefore(side) ? size[main] : 0, [cross]: arrow } as Record<
    Axis,
    number
  >;
  return { side, area, maxHeight, arrow, anchorPoint };
}

function clamp(value: number, min: number, max: number): number {
  return Math.max(min, Math.min(value, max));
}

/** Whether the overlay ends where the target starts. */
function isBefore(side: PlacementAxis): boolean {
  return side === "top" || side === "left";
}

function chooseSide(problem: PlacementProblem): PlacementAxis {
  const preferred = problem.placement.split(" ")[0] as PlacementAxis;
  if (preferred === "center") return preferred;
  const room = roomOn(preferred, problem);
  const fits = problem.overlay[MAIN_AXIS[preferred]] <= room;
  if (!problem.shouldFlip || fits) return preferred;
  const opposite = OPPOSITE[preferred];
  return roomOn(opposite, problem) > room ? opposite : preferred;
}

function roomOn(side: PlacementAxis, { target, bounds, offset }: PlacementProblem): number {
  if (side === "center") return lengthOf(bounds.y);
  const axis = MAIN_AXIS[side];
  const room = isBefore(side)
    ? target[axis].start - bounds[axis].start
    : bounds[axis].end - target[axis].end;
  return room - offset;
}

function besideTarget(
  { target, offset }: PlacementProblem,
  side: PlacementAxis,
  size: number,
): Span {
  const span = target[MAIN_AXIS[side]];
  if (side === "center") return centredOn(span, size);
  const start = isBefore(side) ? span.start - offset - size : span.end + offset;
  return { start, end: start + size };
}

function alignedSpan(problem: PlacementProblem, axis: Axis, size: number): Span {
  const { start, end } = problem.target[axis];
  const alignment = problem.placement.split(" ")[1] as Side | undefined;
  const aligned =
    alignment === undefined
      ? centredOn(problem.target[axis], size).start
      : isBefore(alignment)
        ? start
        : end - size;
  return { start: aligned + problem.crossOffset, end: aligned + problem.crossOffset + size };
}

function centredOn({ start, end }: Span, size: number): Span {
  const middle = (start + end) / 2;
  return { start: middle - size / 2, end: middle + size / 2 };
}

/** Moves a span into its bounds, but no farther than its target, which may be out of sight. */
function shiftInto(bounds: Span, span: Span, target: Span): Span {
  const size = lengthOf(span);
  const first = Math.min(span.start, target.start - size);
  const last = Math.max(span.start, target.end);
  const start = clamp(clamp(span.start, bounds.start, bounds.end - size), first, last);
  return { start, end: start + size };
}

export function shrink({ start, end }: Span, margin: number): Span {
  return { start: start + margin, end: end - margin };
}

function lengthOf(span: Span): number {
  return span.end - span.start;
}
