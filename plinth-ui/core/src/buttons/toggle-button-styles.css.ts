/*
 * Defines the looks of a toggle button and of the icon in it, chosen by size, variant and
 * interaction state. The icon has a set of its own because it takes icon colours instead of text
 * colours, but both sets are called with the same selection and disabled flags. Rules that depend
 * on a combination of flags, such as a highlight only while unselected, are compound variants.
 */
import {
  rowFlexClass,
  touchTargetClasses,
  unstyledClass,
} from "../primitives/shared-styles.css.ts";
import { doubleFocusRing, focusRing } from "../styles/rings.ts";
import { variantStyles } from "../styles/style-toolkit.ts";

/**
 * Hovering or pressing changes the background only while the button is unselected, so a selected
 * button keeps its interactive colour under the pointer. The empty `isHighlighted` entry has no
 * look of its own and is there for the compound rule to test.
 */
export const toggleButtonVariants = variantStyles({
  base: [
    unstyledClass,
    rowFlexClass,
    {
      atomic: {
        alignItems: "center",
        justifyContent: "center",
        gap: "md",
        cursor: "pointer",
        color: "text.primary",
        typography: "label.md.medium",
      },
      own: { boxSizing: "border-box", whiteSpace: "nowrap" },
    },
    touchTargetClasses.coarseFullWidth,
  ],
  variants: {
    size: {
      sm: { atomic: { paddingX: "md" }, own: { minHeight: 32 } },
      md: { atomic: { paddingX: "lg" }, own: { minHeight: 40 } },
      lg: { atomic: { paddingX: "lg", typography: "label.lg.medium" }, own: { minHeight: 48 } },
    },
    variant: { toolbar: {}, primary: { atomic: { borderRadius: "xs" } } },
    isSelected: {
      true: {
        atomic: { color: "text.oninteractive", backgroundColor: "background.interactive.enabled" },
      },
    },
    /** Hovered or pressed. */
    isHighlighted: { true: {} },
    isFocusVisible: { true: { own: focusRing } },
    isDisabled: { true: { own: { cursor: "not-allowed" } } },
  },
  compoundVariants: [
    {
      when: { isHighlighted: true, isSelected: false },
      looks: { atomic: { backgroundColor: "background.primary.strong" } },
    },
    { when: { variant: "primary", size: "lg" }, looks: { atomic: { borderRadius: "sm" } } },
    {
      when: { isFocusVisible: true, isSelected: true },
      looks: { own: doubleFocusRing },
    },
    {
      when: { isDisabled: true, isSelected: false },
      looks: { atomic: { color: "text.interactive.disabled" } },
    },
    {
      when: { isDisabled: true, isSelected: true },
      looks: {
        atomic: {
          color: "text.interactive.disabled",
          backgroundColor: "background.interactive.disabled",
        },
      },
    },
  ],
});

/**
 * An icon that is selected and disabled matches two colour rules. The disabled one is a compound
 * variant with a single condition, which keeps it apart from the plain `isSelected` rule.
 */
export const toggleButtonIconVariants = variantStyles({
  base: { atomic: { flexShrink: "0", color: "icon.primary" } },
  variants: {
    isSelected: { true: { atomic: { color: "icon.oninteractive" } } },
    isDisabled: { true: {} },
  },
  compoundVariants: [
    { when: { isDisabled: true }, looks: { atomic: { color: "icon.interactive.disabled" } } },
  ],
});
