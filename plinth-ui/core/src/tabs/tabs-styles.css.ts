import { themeTokenVars } from "@kyr/tokens/token-contract.ts";
import { focusOutline, focusRing } from "../styles/rings.ts";
import { fixedStyle, variantStyles } from "../styles/style-toolkit.ts";

const { color } = themeTokenVars;

/** Visible on the tab row in every theme, including those whose row has the border colour. */
const divider = `1px solid ${color.background.secondary.medium}`;

function underline(lineColor: string) {
  return { own: { boxShadow: `inset 0 -2px 0 0 ${lineColor}` } };
}

/** In px. A scroll bar that takes room lies under the row, not in it. */
const ROW_HEIGHT = 40;

/** In px. A row scrolls by whole pixels, which would otherwise cut a part of one from a focused tab. */
const SCROLL_MARGIN = 1;

export const headerVariants = variantStyles({
  base: {
    atomic: { display: "flex", width: "full" },
    own: {
      overflowX: "auto",
      overflowY: "hidden",
      scrollPaddingInline: SCROLL_MARGIN,
      scrollbarWidth: "thin",
      scrollbarColor: `${color.icon.secondary} transparent`,
    },
  },
  variants: {
    variant: {
      primary: { atomic: { backgroundColor: "background.primary.strong" } },
      ghost: {},
    },
  },
});

export const tabListVariants = variantStyles({
  base: {
    atomic: { display: "inline-flex", flexShrink: "0" },
    own: { height: ROW_HEIGHT, paddingInlineEnd: SCROLL_MARGIN },
  },
  variants: { variant: { primary: {}, ghost: { atomic: { gap: "md" } } } },
});

export const tabVariants = variantStyles({
  base: {
    atomic: {
      display: "inline-flex",
      alignItems: "center",
      gap: "md",
      flexShrink: "0",
      paddingX: "lg",
      cursor: "pointer",
      color: "text.secondary",
      outline: "none",
    },
    own: { boxSizing: "border-box", height: "100%", whiteSpace: "nowrap" },
  },
  variants: {
    variant: {
      primary: {
        atomic: { typography: "label.sm.medium" },
        own: { borderInlineEnd: divider },
      },
      ghost: { atomic: { typography: "label.md.medium" } },
    },
    isHovered: { true: {} },
    isSelected: { true: {} },
    isFocusVisible: { true: {} },
    isDisabled: { true: {} },
  },
  compoundVariants: [
    {
      when: { variant: "primary", isHovered: true, isSelected: false },
      looks: { atomic: { backgroundColor: "background.primary.medium" } },
    },
    {
      when: { variant: "primary", isSelected: true },
      looks: { atomic: { backgroundColor: "background.primary.subtle" } },
    },
    {
      when: { variant: "primary", isSelected: true, isDisabled: false },
      looks: { atomic: { color: "text.primary" } },
    },
    {
      when: { variant: "ghost", isHovered: true, isSelected: false },
      looks: { atomic: { color: "text.primary" } },
    },
    {
      when: { variant: "ghost", isSelected: true, isDisabled: false },
      looks: [
        { atomic: { color: "text.interactive.enabled" } },
        underline(color.border.interactive.enabled),
      ],
    },
    {
      when: { variant: "ghost", isSelected: true, isDisabled: true },
      looks: underline(color.border.interactive.disabled),
    },
    { when: { isFocusVisible: true }, looks: { own: focusRing } },
    {
      when: { isDisabled: true },
      looks: {
        atomic: { color: "text.interactive.disabled" },
        own: { cursor: "not-allowed", pointerEvents: "none" },
      },
    },
  ],
});

/**
 * The close button keeps its space while hidden. A touch on that space selects the tab, because
 * touch has no hover that would reveal the button first.
 */
export const removeButtonVariants = variantStyles({
  base: { own: { opacity: 0, visibility: "hidden" } },
  variants: { isShown: { true: { own: { opacity: 1, visibility: "inherit" } } } },
});

/** Between two buttons beside the tabs. */
export const dividerClass = fixedStyle("top", {
  own: { borderInlineStart: divider },
});

export const actionClass = fixedStyle("base", {
  atomic: { display: "inline-flex", alignItems: "center", flexShrink: "0" },
});

export const panelVariants = variantStyles({
  base: { atomic: { outline: "none" } },
  variants: {
    isFocusVisible: { true: focusOutline("-2") },
  },
});
