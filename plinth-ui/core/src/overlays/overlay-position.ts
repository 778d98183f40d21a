import {
  type Area,
  type PhysicalPlacement,
  type PlacementAxis,
  type Span,
  shrink,
  solvePlacement,
} from "./placement-solver.ts";

/** A place on the page that stands in for a target element, in px of the window. */
export interface TargetRect {
  readonly left: number;
  readonly top: number;
  readonly width?: number;
  readonly height?: number;
}

/** The boundary that an overlay must stay within. */
export interface OverlayBoundary {
  /** The element to stay in; the visible part of the page by default, and nothing at all for `null`. */
  readonly boundaryElement?: Element | null;
  /** The axes on which that element counts. On the other one it is the visible part of the page. */
  readonly boundaryAxis?: "both" | "vertical" | "horizontal";
  /** "shift" moves an overlay that sticks out at the left or right; "none" lets it stick out. */
  readonly horizontalBoundaryBehavior?: "shift" | "none";
}

export interface OverlayPositionOptions extends OverlayBoundary {
  readonly placement: PhysicalPlacement;
  readonly targetNode: Element;
  /** Taken instead of the target's own rectangle. */
  readonly targetRect?: TargetRect | null;
  readonly overlayNode: HTMLElement;
  /** What scrolls in the overlay where it lacks room; the overlay itself by default. */
  readonly scrollNode?: Element | null;
  /** Distance to keep from the boundary, in px. */
  readonly padding: number;
  readonly shouldFlip: boolean;
  /** Distance from the target, in px. */
  readonly offset: number;
  /** Shift along the target, in px. */
  readonly crossOffset: number;
  readonly maxHeight?: number;
  readonly arrowSize?: number;
  /** The least distance between the arrow and the corners of the overlay, in px. */
  readonly arrowBoundaryOffset?: number;
}

/** Insets and height limit of an overlay that is positioned absolutely where it stands in the page. */
export interface PlacementStyle {
  readonly top?: number;
  readonly bottom?: number;
  readonly left?: number;
  readonly right?: number;
  readonly maxHeight?: number;
}

export interface OverlayPosition {
  readonly style: PlacementStyle;
  readonly arrowOffset: { readonly left?: number; readonly top?: number };
  readonly placement: PlacementAxis;
  /** The transform origin for animations, in the overlay's own coordinates. */
  readonly triggerAnchorPoint: { readonly x: number; readonly y: number };
}

const UNBOUNDED: Span = { start: Number.NEGATIVE_INFINITY, end: Number.POSITIVE_INFINITY };

/** Measures the page and finds the place of an overlay beside its target. */
export function calculateOverlayPosition(options: OverlayPositionOptions): OverlayPosition {
  const { overlayNode, arrowSize = 0, arrowBoundaryOffset = 0 } = options;
  const givenMaxHeight = options.maxHeight ?? Number.POSITIVE_INFINITY;
  const margins = marginsOf(overlayNode);
  const solution = solvePlacement({
    placement: options.placement,
    target: areaOfRect(options.targetRect ?? options.targetNode.getBoundingClientRect()),
    // Offset sizes, because they are not affected by a scaling animation.
    overlay: {
      x: overlayNode.offsetWidth + margins.left + margins.right,
      y: Math.min(givenMaxHeight, fullHeightOf(options) + margins.top + margins.bottom),
    },
    bounds: boundsOf(options, overlayNode.ownerDocument),
    shouldFlip: options.shouldFlip,
    offset: options.offset,
    crossOffset: options.crossOffset,
    maxHeight: givenMaxHeight,
    arrowSize,
    arrowBoundaryOffset,
  });
  const { side, area, arrow, anchorPoint } = solution;
  const maxHeight = solution.maxHeight - margins.top - margins.bottom;
  return {
    style: {
      ...insetsOf(area, side, containingBlockOf(overlayNode)),
      ...(Number.isFinite(maxHeight) && { maxHeight: Math.max(0, maxHeight) }),
    },
    arrowOffset:
      side === "left" || side === "right"
        ? { top: arrow - margins.top }
        : { left: arrow - margins.left },
    placement: side,
    triggerAnchorPoint: anchorPoint,
  };
}

/** The height that an overlay would have with room for all of its content. */
function fullHeightOf({ overlayNode, scrollNode }: OverlayPositionOptions): number {
  const { offsetHeight, style } = overlayNode;
  const isCut = offsetHeight + 1 > Number.parseFloat(style.maxHeight);
  if (!isCut) return offsetHeight;
  const { scrollHeight, clientHeight } = scrollNode ?? overlayNode;
  return offsetHeight + scrollHeight - clientHeight;
}

function areaOfRect({ left, top, width = 0, height = 0 }: TargetRect): Area {
  return { x: { start: left, end: left + width }, y: { start: top, end: top + height } };
}

function boundsOf(options: OverlayPositionOptions, page: Document): Area {
  const { boundaryElement = page.body, boundaryAxis = "both", padding } = options;
  if (boundaryElement === null) return { x: UNBOUNDED, y: UNBOUNDED };
  const visible = visibleAreaOf(page);
  const isPage = boundaryElement === page.body || boundaryElement === page.documentElement;
  const own = isPage ? visible : innerAreaOf(boundaryElement);
  const x = boundaryAxis === "vertical" ? visible.x : own.x;
  const y = boundaryAxis === "horizontal" ? visible.y : own.y;
  return {
    x: options.horizontalBoundaryBehavior === "none" ? UNBOUNDED : shrink(x, padding),
    y: shrink(y, padding),
  };
}

/** The visual viewport, which is smaller than the window during pinch zoom. */
function visibleAreaOf(page: Document): Area {
  const viewport = page.defaultView?.visualViewport;
  if (!viewport) {
    const { clientWidth: width, clientHeight: height } = page.documentElement;
    return areaOfRect({ left: 0, top: 0, width, height });
  }
  const { offsetLeft: left, offsetTop: top, width, height } = viewport;
  return areaOfRect({ left, top, width, height });
}

function innerAreaOf(element: Element): Area {
  const { left, top } = element.getBoundingClientRect();
  return areaOfRect({
    left: left + element.clientLeft,
    top: top + element.clientTop,
    width: element.clientWidth,
    height: element.clientHeight,
  });
}

function marginsOf(element: Element) {
  const { marginTop, marginBottom, marginLeft, marginRight } = getComputedStyle(element);
  const px = (length: string) => Number.parseFloat(length) || 0;
  return {
    top: px(marginTop),
    bottom: px(marginBottom),
    left: px(marginLeft),
    right: px(marginRight),
  };
}

/**
 * An area of the window as insets within a containing block. The overlay is held at the edge that faces
 * its target, so that it grows away from it.
 */
function insetsOf({ x, y }: Area, side: PlacementAxis, block: Element): PlacementStyle {
  const { left, top } = originOf(block);
  return {
    ...(side === "left" ? { right: left + block.clientWidth - x.end } : { left: x.start - left }),
    ...(side === "top" ? { bottom: top + block.clientHeight - y.end } : { top: y.start - top }),
  };
}

/** Where the insets of a containing block are counted from, in px of the window. */
function originOf(block: Element): { left: number; top: number } {
  const page = block.ownerDocument;
  const { scrollX = 0, scrollY = 0 } = page.defaultView ?? {};
  if (block === page.documentElement) return { left: -scrollX, top: -scrollY };
  const { left, top } = block.getBoundingClientRect();
  return {
    left: left + block.clientLeft - block.scrollLeft,
    top: top + block.clientTop - block.scrollTop,
  };
}

/** The containing block that an element would have if it were positioned absolutely. */
function containingBlockOf(element: Element): Element {
  let block = element.parentElement;
  while (block && !isContainingBlock(block)) block = block.parentElement;
  return block ?? element.ownerDocument.documentElement;
}

function isContainingBlock(element: Element): boolean {
  const style = getComputedStyle(element);
  if (style.display === "contents") return false;
  return (
    style.position !== "static" ||
    [style.transform, style.translate, style.scale, style.rotate, style.perspective].some(isSet) ||
    [style.filter, style.backdropFilter].some(isSet) ||
    /transform|perspective|filter/.test(style.willChange) ||
    /paint|layout|strict|content/.test(style.contain)
  );
}

function isSet(value: string): boolean {
  return value !== "none" && value !== "";
}
