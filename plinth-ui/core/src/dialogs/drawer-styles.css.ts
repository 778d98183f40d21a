/*
 * Styles a drawer as a bordered column with rounded top corners, made of a header with a minimum
 * height and a content area that takes the remaining space. The frame clips what overflows, so
 * scrolling is left to the content area.
 */
import { focusOutline } from "../styles/rings.ts";
import { fixedStyle, variantStyles } from "../styles/style-toolkit.ts";

export const drawerVariants = variantStyles({
  base: {
    atomic: {
      display: "flex",
      flexDirection: "column",
      borderTopRadius: "md",
      borderStyle: "solid",
      borderWidth: "1",
      borderColor: "border.medium",
      boxShadow: "medium",
      color: "text.primary",
      outline: "none",
    },
    own: {
      boxSizing: "border-box",
      width: "100%",
      overflow: "hidden",
      touchAction: "none",
      selectors: { '[data-device="mobile"] &': { width: "100vw" } },
    },
  },
  variants: {
    background: {
      subtle: { atomic: { backgroundColor: "background.primary.subtle" } },
      medium: { atomic: { backgroundColor: "background.primary.medium" } },
    },
    isFocusVisible: { true: focusOutline("-2") },
  },
});

export const headerClass = fixedStyle("base", { own: { minHeight: 48, boxSizing: "border-box" } });

/**
 * A flex item does not shrink below the height of its content by default. The minimum height of 0
 * permits it, without which a long content would be clipped by the frame instead of scrolling.
 */
export const contentClass = fixedStyle("base", {
  atomic: { display: "flex", flexDirection: "column", flex: "1" },
  own: { minHeight: 0, overflow: "auto" },
});
