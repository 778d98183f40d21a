import { themeTokenVars } from "@kyr/tokens/token-contract.ts";
import { truncateClass } from "../primitives/shared-styles.css.ts";
import { focusOutline } from "../styles/rings.ts";
import { fixedStyle, variantStyles } from "../styles/style-toolkit.ts";

const { spacing } = themeTokenVars;

/**
 * The element with the option's role; only the row inside it is visible. The first and the last
 * option of a menu are inset from its edges, as sections are.
 */
export const optionClass = fixedStyle("reset", {
  own: {
    display: "block",
    outline: "none",
    cursor: "default",
    // A virtualized list disables pointer events until 300 ms after a scroll, which would swallow
    // clicks.
    pointerEvents: "auto",
    selectors: {
      '[role="menu"] > &:first-child': { marginBlockStart: spacing.md },
      '[role="menu"] > &:last-child': { marginBlockEnd: spacing.md },
    },
  },
});

/** What an option looks like behind its text, in menus and in both kinds of list box. */
export const optionSurfaceVariants = variantStyles({
  base: {
    atomic: {
      flexShrink: "0",
      typography: "label.md.regular",
      color: "text.primary",
      backgroundColor: "background.primary.subtle",
    },
  },
  variants: {
    isHovered: { true: { atomic: { backgroundColor: "background.primary.medium" } } },
    isFocusVisible: { true: focusOutline("-2") },
    isDisabled: {
      true: {
        atomic: { color: "text.interactive.disabled" },
        own: { pointerEvents: "none", cursor: "not-allowed" },
      },
    },
    /** The first and the last option of a list round off its corners. */
    isFirst: { true: { atomic: { borderTopRadius: "sm" } } },
    isLast: { true: { atomic: { borderBottomRadius: "sm" } } },
  },
});

export const optionRowClass = fixedStyle("base", {
  atomic: { display: "flex", alignItems: "center", gap: "lg", paddingX: "lg" },
  own: { boxSizing: "border-box", height: 36 },
});

/** The same width with and without a check mark, so that all labels align. */
export const markSlotClass = fixedStyle("base", {
  atomic: { flexShrink: "0" },
  own: { width: 24, height: 24 },
});

export const checkboxVariants = variantStyles({
  base: {
    atomic: {
      display: "flex",
      alignItems: "center",
      justifyContent: "center",
      flexShrink: "0",
      borderRadius: "xs",
      borderStyle: "solid",
      borderWidth: "1",
      borderColor: "border.strong",
    },
    own: { boxSizing: "border-box", width: 16, height: 16 },
  },
  variants: {
    isSelected: {
      true: {
        atomic: {
          color: "icon.oninteractive",
          backgroundColor: "background.interactive.enabled",
          borderColor: "border.interactive.enabled",
        },
      },
    },
    isDisabled: { true: { atomic: { borderColor: "border.interactive.disabled" } } },
  },
  compoundVariants: [
    {
      when: { isSelected: true, isDisabled: true },
      looks: {
        atomic: {
          color: "icon.interactive.disabled",
          backgroundColor: "background.interactive.disabled",
        },
      },
    },
  ],
});

export const iconClass = fixedStyle("base", { atomic: { flexShrink: "0" } });

export const labelClass = fixedStyle("base", [
  truncateClass,
  { atomic: { flex: "1" }, own: { minWidth: 0 } },
]);

export const descriptionVariants = variantStyles({
  base: {
    atomic: {
      paddingLeft: "xl",
      flexShrink: "0",
      typography: "label.sm.regular",
      color: "text.secondary",
    },
  },
  variants: { isDisabled: { true: { atomic: { color: "text.interactive.disabled" } } } },
});

export const chevronVariants = variantStyles({
  base: { atomic: { flexShrink: "0", color: "icon.secondary" } },
  variants: { isMirrored: { true: { own: { transform: "scaleX(-1)" } } } },
});
