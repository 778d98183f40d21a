/*
 * Styles the parts of a popover, from the underlay to the arrow. The component sets
 * `triggerWidthVar` on the surface, and the placement variants read it. The focused arrow depends
 * on the markup's depth: the dialog has to be a grandchild of the arrow's parent, or the selector
 * no longer matches.
 */
import { createVar } from "@vanilla-extract/css";
import { OVERLAY_LEVEL } from "../overlays/overlay-level.ts";
import { fixedStyle, variantStyles } from "../styles/style-toolkit.ts";

/** The width of the popover's trigger. */
export const triggerWidthVar = createVar();

export const underlayClass = fixedStyle("base", {
  own: { position: "fixed", inset: 0, zIndex: OVERLAY_LEVEL },
});

/**
 * As a minimum, `max-content` beats `width`: a 200 px trigger widens a short popover to 200 px,
 * while a 30 px one leaves it as wide as its content.
 */
export const containerVariants = variantStyles({
  base: {
    atomic: { display: "flex", flexDirection: "column" },
    own: { boxSizing: "border-box", minWidth: "max-content" },
  },
  variants: {
    placement: {
      top: { own: { width: triggerWidthVar } },
      bottom: { own: { width: triggerWidthVar } },
      left: {},
      right: {},
      center: {},
    },
  },
});

/**
 * Without `minHeight: 0` a flex item won't shrink below its content when the surface's height is
 * limited.
 */
export const contentClass = fixedStyle("base", {
  atomic: {
    display: "flex",
    flexDirection: "column",
    flex: "1",
    borderRadius: "sm",
    boxShadow: "medium",
  },
  own: { minHeight: 0 },
});

/** Drawn pointing down, and turned towards the trigger about its middle. */
export const arrowVariants = variantStyles({
  base: { atomic: { position: "absolute" }, own: { overflow: "visible" } },
  variants: {
    placement: {
      top: { own: { top: "100%", transform: "translate(-50%, -1px)" } },
      bottom: { own: { bottom: "100%", transform: "translate(-50%, 1px) rotate(180deg)" } },
      left: { own: { left: "100%", transform: "translate(-4px, -50%) rotate(-90deg)" } },
      right: { own: { right: "100%", transform: "translate(4px, -50%) rotate(90deg)" } },
    },
  },
});

/** The arrow of a popover whose dialog shows the focus ring. */
export const focusedArrowClass = fixedStyle("top", {
  own: {
    display: "none",
    selectors: { ":has(> * > .PlinthUI-Dialog[data-focus-visible]) > &": { display: "block" } },
  },
});

export const anchorClass = fixedStyle("base", {
  own: { position: "absolute", pointerEvents: "none" },
});
