/*
 * Fades an overlay in while it slides 4px into place, in a direction chosen by the `placement`
 * variant.
 */
import { createVar, keyframes } from "@vanilla-extract/css";
import { variantStyles } from "../styles/style-toolkit.ts";

const shift = createVar();

/**
 * Without a `to`, it ends at the element's own values. With `top`, it starts 4px lower and moves
 * up.
 */
const enter = keyframes({ from: { opacity: 0, translate: shift } });

/** Animates an overlay in from its target, unless the person prefers reduced motion. */
export const enterAnimation = variantStyles({
  base: {
    own: {
      animation: `${enter} 0.15s ease-out`,
      selectors: { '[data-reduced-motion="true"] &': { animation: "none" } },
    },
  },
  variants: {
    placement: {
      top: { own: { vars: { [shift]: "0 4px" } } },
      bottom: { own: { vars: { [shift]: "0 -4px" } } },
      left: { own: { vars: { [shift]: "4px 0" } } },
      right: { own: { vars: { [shift]: "-4px 0" } } },
    },
  },
});
