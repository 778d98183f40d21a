/*
 * Builds the class names of icon buttons from a table that gives each variant a look for hover and
 * one for being active. Size, visible focus and the disabled cursor are the same for all variants
 * and stand directly in the style definition. The table supplies the variant type and the compound
 * entries that apply its looks.
 */
import { touchTargetClasses, unstyledClass } from "../primitives/shared-styles.css.ts";
import { focusRing, popoverOutline } from "../styles/rings.ts";
import { type Look, variantStyles } from "../styles/style-toolkit.ts";

const STRONG: Look = { atomic: { backgroundColor: "background.primary.strong" } };

/** While pointed at, and while pressed or with its popover open. */
const HIGHLIGHTS = {
  primary: {
    hovered: STRONG,
    active: { atomic: { backgroundColor: "background.primary.medium" } },
  },
  secondary: {
    hovered: { atomic: { color: "icon.secondary" } },
    active: { atomic: { color: "icon.secondary" } },
  },
  tertiary: {
    hovered: STRONG,
    active: {
      atomic: { backgroundColor: "background.primary.strong", color: "icon.interactive.enabled" },
    },
  },
  ghost: {
    hovered: { atomic: { color: "icon.interactive.hovered" } },
    active: { atomic: { color: "icon.interactive.active" } },
  },
  toolbar: { hovered: STRONG, active: STRONG },
  popover: { hovered: popoverOutline, active: popoverOutline },
} as const satisfies Record<string, { readonly hovered: Look; readonly active: Look }>;

/**
 * Follows the table's keys, but the `variant` group below lists the names again, so a new variant
 * needs an entry in both.
 */
export type ActionIconButtonVariant = keyof typeof HIGHLIGHTS;

const VARIANTS = Object.entries(HIGHLIGHTS) as [
  ActionIconButtonVariant,
  { hovered: Look; active: Look },
][];

/**
 * The hover look needs a button that is neither active nor visibly focused, while the active look
 * applies whatever else is true. A "ghost" button that is pressed under the pointer thus gets
 * "icon.interactive.active" and not the hover colour as well. The "popover" variant sets its
 * minimum sides to 0 and takes its extent from padding, since it holds a chevron beside the icon.
 */
export const actionIconButtonVariants = variantStyles({
  base: [
    unstyledClass,
    {
      atomic: {
        display: "inline-flex",
        alignItems: "center",
        justifyContent: "center",
        flexShrink: "0",
        borderRadius: "xs",
        cursor: "pointer",
        color: "icon.primary",
      },
      own: { boxSizing: "border-box" },
    },
    touchTargetClasses.coarseSquare,
  ],
  variants: {
    size: {
      xxs: square(16),
      xs: square(24),
      sm: square(32),
      md: square(40),
      lg: { ...square(48), atomic: { borderRadius: "sm" } },
    },
    variant: {
      primary: {},
      secondary: {},
      tertiary: {},
      ghost: { atomic: { color: "icon.interactive.enabled" } },
      toolbar: { atomic: { borderRadius: "none" } },
      popover: {
        atomic: { paddingX: "md", paddingY: "sm", gap: "xl" },
        own: { minWidth: 0, minHeight: 0 },
      },
    },
    isHovered: { true: {} },
    /** Whether the button is pressed, or the overlay that it opens is open. */
    isActive: { true: {} },
    isFocusVisible: { true: { own: focusRing } },
    isDisabled: { true: { own: { cursor: "not-allowed" } } },
  },
  compoundVariants: [
    { when: { isDisabled: true }, looks: { atomic: { color: "icon.interactive.disabled" } } },
    ...VARIANTS.flatMap(([variant, { hovered, active }]) => [
      {
        when: { variant, isHovered: true, isFocusVisible: false, isActive: false },
        looks: hovered,
      },
      { when: { variant, isActive: true }, looks: active },
    ]),
  ],
});

/**
 * Sets minimum sides, so larger content can still stretch the button. It returns `own` alone,
 * which lets "lg" add its `atomic` part without overwriting anything.
 */
function square(side: number): Look {
  return { own: { minWidth: side, minHeight: side } };
}
