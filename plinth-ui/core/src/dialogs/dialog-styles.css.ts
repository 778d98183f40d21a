/*
 * Sets the width, border and focus look of dialogs. Widths are derived from a variable holding the
 * available width, less a margin that depends on the kind of device, which is read from a
 * `data-device` attribute on an ancestor.
 */
import { themeTokenVars } from "@kyr/tokens/token-contract.ts";
import { createVar, type StyleRule } from "@vanilla-extract/css";
import { focusOutline } from "../styles/rings.ts";
import { fixedStyle, variantStyles } from "../styles/style-toolkit.ts";

const { spacing } = themeTokenVars;

/** The width available to dialogs. */
export const availableWidthVar = createVar();

/**
 * The margin is taken off twice, once for each side.
 */
const narrow = `calc(${availableWidthVar} - 2 * ${spacing.xl})`;
const wide = `calc(${availableWidthVar} - 2 * ${spacing["2xl"]})`;

/** A rule that differs between mobile devices, tablets and desktops. */
function byDevice(property: "width" | "maxWidth", widths: readonly string[]): StyleRule {
  const [mobile, tablet, desktop] = widths;
  return {
    [property]: desktop,
    selectors: {
      '[data-device="mobile"] &': { [property]: mobile },
      '[data-device="tablet"] &': { [property]: tablet },
    },
  };
}

/**
 * Asks for all the room there is; the `maxWidth` of each size then caps it. Size `content` sets
 * only a maximum instead, so a dialog with little in it stays narrow. On desktops `filling` takes
 * off no margin.
 */
const filling = byDevice("width", [narrow, wide, availableWidthVar]);

export const dialogVariants = variantStyles({
  base: {
    atomic: {
      borderRadius: "sm",
      backgroundColor: "background.primary.subtle",
      color: "text.primary",
      borderStyle: "solid",
      borderWidth: "1",
      outline: "none",
    },
    own: { boxSizing: "border-box", overflow: "auto" },
  },
  variants: {
    size: {
      sm: { own: { ...filling, maxWidth: 240 } },
      md: { own: { ...filling, maxWidth: 480 } },
      lg: { own: { ...filling, maxWidth: 720 } },
      content: { own: byDevice("maxWidth", [narrow, wide, wide]) },
    },
    variant: {
      primary: { atomic: { borderColor: "border.medium" } },
      ghost: { atomic: { borderColor: "transparent" } },
    },
    isFocusVisible: { true: { ...focusOutline("-1"), atomicLayer: "compoundVariants" } },
  },
});

/** A dialog in a modal that slides in from the bottom: as wide as the window, and resting on its edge. */
export const bottomClass = fixedStyle("top", {
  own: {
    width: "100%",
    maxWidth: "100vw",
    borderEndStartRadius: 0,
    borderEndEndRadius: 0,
  },
});
