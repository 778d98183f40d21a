/*
 * Draws a popover's arrow as two SVGs, one with the plain border and one with the focus border,
 * both rendered each time. The stylesheet decides whether the second shows, through
 * `focusedArrowClass`. In each drawing a path in the border's colour lies under a slightly smaller
 * one in the surface's colour, which leaves a rim along the slanted edges and none at the base.
 */
import { themeTokenVars } from "@kyr/tokens/token-contract.ts";
import type { CSSProperties } from "react";
import type { Side } from "./placement-solver.ts";
import { arrowVariants, focusedArrowClass } from "./popover-styles.css.ts";
import { joinClassNames } from "./styles/join-class-names.ts";
import type { PositionedOverlay } from "./use-overlay-position.ts";

const { background, border } = themeTokenVars.color;

interface PopoverArrowProps {
  readonly arrowProps: PositionedOverlay["arrowProps"];
  readonly placement: Side;
  readonly className?: string;
  readonly style?: CSSProperties;
}

/** Points from a popover to its trigger, in the looks of the dialog's border with and without focus. */
export function PopoverArrow({ arrowProps, placement, className, style }: PopoverArrowProps) {
  // `style` is merged by itself, since spreading the caller's style over `arrowProps` would
  // replace its positioning whole. On a clash the caller's value wins.
  const looks = { ...arrowProps, style: { ...arrowProps.style, ...style } };
  const arrowClass = arrowVariants({ placement });
  return (
    <>
      <svg
        {...looks}
        aria-hidden
        width={15}
        height={9}
        data-testid="arrow"
        className={joinClassNames(arrowClass, "PlinthUI-PopoverContent-Arrow", className)}
      >
        <path d="M0 0h15L7.5 9z" fill={border.medium} />
        <path d="M1.3 0h12.4L7.5 7.5z" fill={background.primary.subtle} />
      </svg>
      <svg
        {...looks}
        aria-hidden
        width={15}
        height={11}
        data-testid="arrow-focused"
        className={joinClassNames(
          arrowClass,
          focusedArrowClass,
          "PlinthUI-PopoverContent-Arrow-Focused",
          className,
        )}
      >
        <path d="M0 0h15v2L7.5 11 0 2z" fill={border.interactive.enabled} />
        <path d="M2 0h11v1.2L7.5 7.9 2 1.2z" fill={background.primary.subtle} />
      </svg>
    </>
  );
}
