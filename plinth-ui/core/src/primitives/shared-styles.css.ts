import { themeTokenVars } from "@kyr/tokens/token-contract.ts";
import type { StyleRule } from "@vanilla-extract/css";
import { fixedStyle, variantStyles } from "../styles/style-toolkit.ts";
import { minTouchTargetVar } from "../styles/theme-vars.ts";

/** The element makes no box of its own. */
export const contentsClass = fixedStyle("reset", { own: { display: "contents" } });

/** One line of text, cut with an ellipsis. */
export const truncateClass = fixedStyle("reset", {
  own: { textOverflow: "ellipsis", whiteSpace: "nowrap", overflow: "hidden" },
});

/** Resets the browser's styles of a native element, but keeps a draggable element draggable. */
export const unstyledClass = fixedStyle("reset", {
  own: {
    all: "unset",
    height: "fit-content",
    selectors: { '&[draggable="true"]': { WebkitUserDrag: "element" } as StyleRule },
  },
});

export const disabledFieldClass = fixedStyle("top", {
  own: { pointerEvents: "none", cursor: "not-allowed" },
});

export const rowFlexClass = fixedStyle("top", { own: { display: "flex", flexDirection: "row" } });

const checks = themeTokenVars.color.background.secondary.medium;

/** The backdrop for a translucent colour. */
export const checkerboardStyle = variantStyles({
  base: fixedStyle("top", {
    own: { backgroundImage: `repeating-conic-gradient(transparent 0% 25%, ${checks} 25% 50%)` },
  }),
  variants: {
    size: {
      xs: fixedStyle("top", { own: { backgroundSize: "4px 4px" } }),
      sm: fixedStyle("top", { own: { backgroundSize: "6px 6px" } }),
    },
  },
});

const fullWidth = touchTarget("100%");
const square = touchTarget(minTouchTargetVar);

/**
 * Enlarge a control's hit area. It is either as wide as the control or square, and applies either
 * always or only for touch input.
 */
export const touchTargetClasses = {
  fullWidth: fixedStyle("top", { own: fullWidth }),
  square: fixedStyle("top", { own: square }),
  coarseFullWidth: fixedStyle("top", { own: onCoarsePointers(fullWidth) }),
  coarseSquare: fixedStyle("top", { own: onCoarsePointers(square) }),
};

function touchTarget(minWidth: string) {
  return {
    position: "relative",
    "::before": {
      content: '""',
      position: "absolute",
      top: "50%",
      left: "50%",
      transform: "translate(-50%, -50%)",
      minWidth,
      minHeight: minTouchTargetVar,
      backgroundColor: "transparent",
      pointerEvents: "auto",
    },
  } as const;
}

function onCoarsePointers(rule: ReturnType<typeof touchTarget>): StyleRule {
  return { "@media": { "(pointer: coarse)": rule } };
}
