/*
 * Draws a popover's arrow by mapping a table of two drawings to SVGs that share their position and
 * placement class. Both are rendered each time, and the class of the second keeps it hidden until
 * the dialog shows its focus ring.
 */
import { themeTokenVars } from "@kyr/tokens/token-contract.ts";
import type { CSSProperties } from "react";
import type { Side } from "../overlays/placement-solver.ts";
import type { PositionedOverlay } from "../overlays/use-overlay-position.ts";
import { joinClassNames } from "../styles/join-class-names.ts";
import { arrowVariants, focusedArrowClass } from "./popover-styles.css.ts";

const { background, border } = themeTokenVars.color;

/** The arrow in the border of a dialog, without the focus ring and with it. */
const DRAWINGS = [
  {
    testId: "arrow",
    className: "PlinthUI-PopoverContent-Arrow",
    height: 9,
    outline: { d: "M0 0h15L7.5 9z", fill: border.medium },
    inside: "M1.3 0h12.4L7.5 7.5z",
  },
  {
    testId: "arrow-focused",
    className: joinClassNames(focusedArrowClass, "PlinthUI-PopoverContent-Arrow-Focused"),
    height: 11,
    outline: { d: "M0 0h15v2L7.5 11 0 2z", fill: border.interactive.enabled },
    inside: "M2 0h11v1.2L7.5 7.9 2 1.2z",
  },
];

interface PopoverArrowProps {
  readonly arrowProps: PositionedOverlay["arrowProps"];
  readonly placement: Side;
  readonly className?: string;
  readonly style?: CSSProperties;
}

/** Points from a popover to its trigger. */
export function PopoverArrow({ arrowProps, placement, className, style }: PopoverArrowProps) {
  // The spread of `arrowProps` comes first, so that the merged `style` below replaces its style
  // without losing it. The focused tip reaches 11 px where the plain one ends at 9, and its inside
  // stops at 7.9, which leaves a thicker rim.
  return DRAWINGS.map((drawing) => (
    <svg
      {...arrowProps}
      key={drawing.testId}
      aria-hidden
      width={15}
      height={drawing.height}
      data-testid={drawing.testId}
      className={joinClassNames(arrowVariants({ placement }), drawing.className, className)}
      style={{ ...arrowProps.style, ...style }}
    >
      <path {...drawing.outline} />
      <path d={drawing.inside} fill={background.primary.subtle} />
    </svg>
  ));
}
