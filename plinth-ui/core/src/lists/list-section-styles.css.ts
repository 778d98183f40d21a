import { themeTokenVars } from "@kyr/tokens/token-contract.ts";
import { fixedStyle, variantStyles } from "../styles/style-toolkit.ts";

const { border } = themeTokenVars.color;

/** The default header of a section, as high as an option. */
export const sectionHeaderVariants = variantStyles({
  base: {
    atomic: { display: "flex", alignItems: "center", paddingX: "lg", color: "text.primary" },
    own: { boxSizing: "border-box", minHeight: 36 },
  },
  variants: {
    /** Aligns the header with the labels of options that have a check mark. */
    isIndented: { true: { atomic: { paddingLeft: "5xl" } } },
  },
});

/** A section of a menu, with a line between it and the one before. */
export const menuSectionClass = fixedStyle("base", {
  atomic: { paddingY: "md" },
  own: {
    selectors: { ".PlinthUI-Menu-Section ~ &": { borderBlockStart: `1px solid ${border.subtle}` } },
  },
});

/**
 * The separator above a section of a virtualized list. The list positions each section and its
 * content itself, so the separator must take up no space.
 */
export const virtualizedSeparatorClass = fixedStyle("base", {
  own: {
    "::before": {
      content: '""',
      position: "absolute",
      zIndex: 1,
      insetBlockStart: 0,
      insetInline: 0,
      height: 1,
      backgroundColor: border.subtle,
      pointerEvents: "none",
    },
  },
});
