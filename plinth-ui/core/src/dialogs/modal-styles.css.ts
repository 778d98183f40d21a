/*
 * Places the three layers of a modal: the area that aligns the dialog, the underlay that dims what
 * is behind, and the box around the content. A contained modal positions area and underlay
 * absolutely, against the nearest positioned ancestor; otherwise both are fixed to the window.
 */
import { OVERLAY_LEVEL } from "../overlays/overlay-level.ts";
import { variantStyles } from "../styles/style-toolkit.ts";

const covering = { inset: 0 } as const;

/** The area that the dialog is placed in: the window, or an element that overlays keep to. */
export const areaVariants = variantStyles({
  base: {
    atomic: { display: "flex", justifyContent: "center" },
    own: { ...covering, zIndex: OVERLAY_LEVEL },
  },
  variants: {
    isContained: {
      true: { atomic: { position: "absolute" } },
      false: { atomic: { position: "fixed" } },
    },
    isDrawer: {
      true: { atomic: { alignItems: "flex-end" } },
      false: { atomic: { alignItems: "center" } },
    },
  },
});

export const underlayVariants = variantStyles({
  base: { atomic: { backgroundColor: "background.overlay.medium" }, own: covering },
  variants: {
    isContained: {
      true: { atomic: { position: "absolute" } },
      false: { atomic: { position: "fixed" } },
    },
  },
});

/**
 * The drawer's box is pinned to three edges, so it spans the full width and grows upwards, to 800
 * pixels at most in a window 1000 high.
 */
export const contentVariants = variantStyles({
  variants: {
    isDrawer: {
      true: {
        atomic: { position: "fixed", display: "flex", justifyContent: "center" },
        own: { bottom: 0, left: 0, right: 0, maxHeight: "80vh" },
      },
      false: { atomic: { position: "relative", borderRadius: "sm", boxShadow: "medium" } },
    },
  },
});
