import {
  type CSSProperties,
  type RefObject,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { useLocale } from "react-aria/I18nProvider";
import type { Placement } from "react-aria/useOverlayPosition";
import { OVERLAY_LEVEL } from "./overlay-level.ts";
import {
  calculateOverlayPosition,
  type OverlayBoundary,
  type OverlayPosition,
  type TargetRect,
} from "./overlay-position.ts";
import type { PhysicalPlacement, PlacementAxis, Side } from "./placement-solver.ts";

/** The positioning props of overlay components. */
export interface OverlayPlacementProps extends OverlayBoundary {
  /** Side and alignment, such as "bottom start", or "center" for over the trigger; "bottom" by default. */
  readonly placement?: Placement | "center";
  /** Distance from the trigger, in px. */
  readonly offset?: number;
  /** Shift along the trigger, in px. */
  readonly crossOffset?: number;
  /** Whether the other side is taken where there is more room; true by default. */
  readonly shouldFlip?: boolean;
  /** Distance to keep from the boundary, in px; 12 by default. */
  readonly containerPadding?: number;
  readonly maxHeight?: number;
  /** Holds the overlay where it is when false; true by default. */
  readonly shouldUpdatePosition?: boolean;
  /** The width of the arrow at the overlay's edge, in px. */
  readonly arrowSize?: number;
  /** The least distance between the arrow and the overlay's corners, in px. */
  readonly arrowBoundaryOffset?: number;
}

interface OverlayPositionHookOptions extends OverlayPlacementProps {
  readonly targetRef: RefObject<Element | null>;
  readonly overlayRef: RefObject<HTMLElement | null>;
  /** What scrolls in the overlay where it lacks room; the overlay itself by default. */
  readonly scrollRef?: RefObject<Element | null>;
  readonly isOpen: boolean;
  /** A place that stands in for the target's own rectangle, such as the pointer's. */
  readonly getTargetRect?: (target: Element) => TargetRect | null | undefined;
}

export interface PositionedOverlay {
  readonly overlayProps: { readonly style: CSSProperties };
  readonly arrowProps: {
    readonly "aria-hidden": true;
    readonly role: "presentation";
    readonly style: CSSProperties;
  };
  /** The side that the overlay is on; nothing before it is measured. */
  readonly placement: PlacementAxis | null;
  readonly triggerAnchorPoint: OverlayPosition["triggerAnchorPoint"] | null;
  readonly updatePosition: () => void;
}

// Out of the flow and in sight, so that focusing what is inside never scrolls the page.
const UNPLACED: CSSProperties = { position: "fixed", top: 0, left: 0 };

/** Keeps an open overlay beside its target while either of them or the window changes. */
export function useOverlayPosition(options: OverlayPositionHookOptions): PositionedOverlay {
  const { direction } = useLocale();
  const [position, setPosition] = useState<OverlayPosition | null>(null);
  const latest = useRef({ ...options, direction });
  const updatePosition = useCallback(() => {
    const { targetRef, overlayRef, scrollRef, isOpen, direction, ...given } = latest.current;
    const [targetNode, overlayNode] = [targetRef.current, overlayRef.current];
    if (!isOpen || !targetNode || !overlayNode || given.shouldUpdatePosition === false) return;
    const next = calculateOverlayPosition({
      ...given,
      targetNode,
      overlayNode,
      scrollNode: scrollRef?.current,
      targetRect: given.getTargetRect?.(targetNode),
      placement: inDirection(given.placement ?? "bottom", direction),
      padding: given.containerPadding ?? 12,
      shouldFlip: given.shouldFlip ?? true,
      offset: given.offset ?? 0,
      crossOffset: given.crossOffset ?? 0,
    });
    setPosition((last) => (JSON.stringify(last) === JSON.stringify(next) ? last : next));
  }, []);

  // Runs after every render, since any option may have changed. An unchanged position causes no new
  // render.
  useLayoutEffect(() => {
    latest.current = { ...options, direction };
    updatePosition();
  });
  useChangesAround(options, updatePosition);

  return {
    overlayProps: {
      style: {
        ...(position ? { position: "absolute", ...position.style } : UNPLACED),
        zIndex: OVERLAY_LEVEL,
      },
    },
    arrowProps: { "aria-hidden": true, role: "presentation", style: position?.arrowOffset ?? {} },
    placement: position?.placement ?? null,
    triggerAnchorPoint: position?.triggerAnchorPoint ?? null,
    updatePosition,
  };
}

/**
 * The side used for an overlay's arrow and animation. An overlay centred on its target counts as
 * below it.
 */
export function arrowSideOf(placement: PlacementAxis | null): Side {
  return placement === null || placement === "center" ? "bottom" : placement;
}

function useChangesAround(
  { isOpen, targetRef, overlayRef }: OverlayPositionHookOptions,
  onChange: () => void,
): void {
  useEffect(() => {
    if (!isOpen) return;
    const observer = new ResizeObserver(onChange);
    for (const { current } of [targetRef, overlayRef]) if (current) observer.observe(current);
    const view = targetRef.current?.ownerDocument.defaultView;
    const viewport = view?.visualViewport;
    view?.addEventListener("resize", onChange);
    viewport?.addEventListener("resize", onChange);
    return () => {
      observer.disconnect();
      view?.removeEventListener("resize", onChange);
      viewport?.removeEventListener("resize", onChange);
    };
  }, [isOpen, targetRef, overlayRef, onChange]);
}

/** Resolves "start" and "end" to physical sides for the text direction. */
function inDirection(placement: Placement | "center", direction: "ltr" | "rtl"): PhysicalPlacement {
  const [start, end] = direction === "rtl" ? ["right", "left"] : ["left", "right"];
  return placement.replace("start", start).replace("end", end) as PhysicalPlacement;
}
