import { themeTokenVars } from "@kyr/tokens/token-contract.ts";
import { fixedStyle, variantStyles } from "../styles/style-toolkit.ts";

const { focused } = themeTokenVars.color;

/** Resets the browser's list styles. */
const bareList = {
  own: { listStyle: "none", margin: 0, padding: 0, outline: "none" },
} as const;

export const listClass = fixedStyle("base", [
  fixedStyle("reset", bareList),
  { own: { overflow: "auto", borderRadius: "inherit" } },
]);

/** The direction of a stack. The caller arranges the rows of a grid. */
export const stackClass = fixedStyle("base", {
  own: {
    selectors: {
      '&[data-layout="stack"]': { display: "flex", flexDirection: "column" },
      '&[data-layout="stack"][data-orientation="horizontal"]': { flexDirection: "row" },
    },
  },
});

export const sectionClass = fixedStyle("base", {
  atomic: { paddingY: "md", flexShrink: "0" },
  own: { listStyle: "none" },
});

/** The options of a section run as the list does. */
export const sectionListClass = fixedStyle("reset", {
  own: {
    ...bareList.own,
    selectors: {
      '[data-layout="stack"][data-orientation="horizontal"] &': { display: "flex" },
    },
  },
});

/** The text below an option's row. */
export const detailVariants = variantStyles({
  base: {
    atomic: {
      display: "block",
      paddingX: "lg",
      paddingBottom: "md",
      typography: "label.sm.regular",
      color: "text.secondary",
      opacity: "medium",
    },
  },
  variants: { isDisabled: { true: { atomic: { color: "text.interactive.disabled" } } } },
});

/** A line that takes no room, over the options on both sides. */
export const dropIndicatorVariants = variantStyles({
  base: {
    atomic: { position: "relative", alignSelf: "stretch", flexShrink: "0" },
    own: { listStyle: "none", zIndex: 1, outline: "1px solid transparent" },
  },
  variants: {
    orientation: {
      vertical: { own: { width: "100%", height: 0 } },
      horizontal: { own: { width: 0, height: "auto" } },
    },
    isDropTarget: { true: { own: { outlineColor: focused.default } } },
  },
});
