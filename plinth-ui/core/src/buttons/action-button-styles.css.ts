/*
 * Describes each text-button variant once, as a table of looks per state, and builds from that
 * table the functions that return the class names of the button, its icons and its chevron. The
 * look at rest goes into the variant group, and the other states become compound entries that
 * apply when the variant and the state both match. The helpers that fill the table produce plain
 * data, so a variant is added or changed in the table and reaches the variant type, the button
 * styles and the icon colours from there. The table is built while the module loads, which makes
 * the order of the constants matter.
 */
import { themeTokenVars } from "@kyr/tokens/token-contract.ts";
import { touchTargetClasses, unstyledClass } from "../primitives/shared-styles.css.ts";
import type { AtomicStyleProps } from "../styles/atomic-classes.ts";
import {
  doubleFocusRing,
  focusOutline,
  focusRing,
  insetRing,
  popoverOutline,
} from "../styles/rings.ts";
import { type Look, variantStyles } from "../styles/style-toolkit.ts";

/**
 * Rings take a finished CSS colour, so they read it from here, whereas `atomic` looks name their
 * token by a string.
 */
const { color } = themeTokenVars;

/**
 * Only the string members of the prop's type are kept, so a misspelt token name in a look fails
 * the type check.
 */
type Color = Extract<AtomicStyleProps["color"], string>;
type Fill = Extract<AtomicStyleProps["backgroundColor"], string>;

/**
 * `atRest` applies in every state of the variant. The other three looks come on top of it and list
 * just what changes.
 */
interface ButtonLook {
  readonly atRest: Look;
  readonly hovered: Look;
  readonly focusVisible: Look;
  readonly disabled: Look;
  /** The icons' colour at rest; with `keepsIcon` also while the button is disabled. */
  readonly icon: Color;
  /**
   * Left out, the icons turn to "icon.interactive.disabled" on a disabled button.
   */
  readonly keepsIcon?: true;
}

/**
 * Changes the text alone, so a fill or ring set at rest stays: a disabled secondary button still
 * has its subtle background and its line.
 */
const GREYED: Look = { atomic: { color: "text.interactive.disabled" } };
const GENERAL_FOCUS: Look = { own: focusRing };
const DOUBLE_FOCUS: Look = { own: doubleFocusRing };

/**
 * The helpers called below are hoisted functions, but they read `color` and `DOUBLE_FOCUS` as they
 * run. Those constants must therefore stay above this table, or loading the module throws.
 */
const LOOKS = {
  primary: filled({
    text: "text.oninteractive",
    icon: "icon.oninteractive",
    fill: "background.interactive.enabled",
    hovered: "background.interactive.hovered",
  }),
  secondary: {
    atRest: {
      atomic: { backgroundColor: "background.secondary.subtle", color: "text.primary" },
      own: { boxShadow: insetRing(1, color.border.medium) },
    },
    hovered: { atomic: { backgroundColor: "background.secondary.medium" } },
    focusVisible: GENERAL_FOCUS,
    disabled: GREYED,
    icon: "icon.primary",
  },
  tertiary: outlined({
    text: "text.interactive.enabled",
    icon: "icon.interactive.enabled",
    line: color.border.interactive.enabled,
    hoveredFill: "background.interactive.enabled",
    hoveredText: "text.oninteractive",
  }),
  ghost: {
    atRest: { atomic: { color: "text.interactive.enabled" } },
    hovered: { atomic: { color: "text.interactive.hovered" } },
    focusVisible: GENERAL_FOCUS,
    disabled: GREYED,
    icon: "icon.interactive.enabled",
  },
  popover: {
    atRest: { atomic: { color: "text.primary" }, own: { transition: "none" } },
    hovered: popoverOutline,
    focusVisible: { own: focusRing },
    disabled: GREYED,
    icon: "icon.primary",
  },
  toolbar: {
    atRest: { atomic: { color: "text.primary", borderRadius: "none" } },
    hovered: { atomic: { backgroundColor: "background.primary.strong" } },
    focusVisible: focusOutline("-2"),
    disabled: GREYED,
    icon: "icon.primary",
  },
  ...supportLooks("success"),
  ...supportLooks("warning"),
  ...supportLooks("error"),
} as const satisfies Record<string, ButtonLook>;

/**
 * Follows the table's keys, including the nine that the three `supportLooks` calls add, such as
 * "error-secondary".
 */
export type ActionButtonVariant = keyof typeof LOOKS;

interface FilledColors {
  readonly text: Color;
  readonly icon: Color;
  readonly fill: Fill;
  readonly hovered: Fill;
}

/**
 * A disabled button swaps its fill and leaves the text colour as it is at rest. `keepsIcon` makes
 * the icons do the same, so that text and icons go on matching each other.
 */
function filled({ text, icon, fill, hovered }: FilledColors) {
  return {
    atRest: { atomic: { backgroundColor: fill, color: text } },
    hovered: { atomic: { backgroundColor: hovered } },
    focusVisible: DOUBLE_FOCUS,
    disabled: { atomic: { backgroundColor: "background.interactive.disabled" } },
    icon,
    keepsIcon: true,
  } as const satisfies ButtonLook;
}

interface OutlinedColors {
  readonly text: Color;
  readonly icon: Color;
  /**
   * A CSS colour for `insetRing` and not a token name, hence the wider type.
   */
  readonly line: string;
  readonly hoveredFill: Fill;
  readonly hoveredText: Color;
}

/** An outlined button, filled on hover and focus. */
function outlined({ text, icon, line, hoveredFill, hoveredText }: OutlinedColors) {
  // Shared by hover and focus so that both show the same fill and text. They differ in the
  // outline: hover removes the line, while focus brings the double ring.
  const hovered = { backgroundColor: hoveredFill, color: hoveredText } as const;
  return {
    atRest: { atomic: { color: text }, own: { boxShadow: insetRing(1, line) } },
    hovered: { atomic: hovered, own: { boxShadow: "none" } },
    focusVisible: { atomic: hovered, own: doubleFocusRing },
    disabled: {
      atomic: { color: "text.interactive.disabled" },
      own: { boxShadow: insetRing(1, color.border.interactive.disabled) },
    },
    icon,
  } as const satisfies ButtonLook;
}

type SupportKind = "success" | "warning" | "error";

/**
 * Gives the filled, secondary and tertiary looks of one kind. For "error" the keys are "error",
 * "error-secondary" and "error-tertiary", with fills such as "support.error.medium". The `const`
 * type parameter keeps the literal "error", from which the key types are made.
 */
function supportLooks<const Kind extends SupportKind>(kind: Kind) {
  const tokens = color.support[kind as SupportKind];
  const looks = {
    [kind]: filled({
      text: "text.inverse",
      icon: "icon.inverse",
      fill: `support.${kind}.medium`,
      hovered: `support.${kind}.strong`,
    }),
    [`${kind}-secondary`]: {
      atRest: {
        atomic: { backgroundColor: `support.${kind}.subtler`, color: `support.${kind}.strong` },
        own: { boxShadow: insetRing(1, tokens.subtle) },
      },
      hovered: {
        atomic: { backgroundColor: `support.${kind}.subtle`, color: `support.${kind}.stronger` },
      },
      focusVisible: DOUBLE_FOCUS,
      disabled: {
        atomic: {
          backgroundColor: "background.secondary.subtle",
          color: "text.interactive.disabled",
        },
        own: { boxShadow: insetRing(1, color.border.medium) },
      },
      icon: `support.${kind}.strong`,
    },
    [`${kind}-tertiary`]: outlined({
      text: `support.${kind}.medium`,
      icon: `support.${kind}.medium`,
      line: tokens.medium,
      hoveredFill: `support.${kind}.medium`,
      hoveredText: "text.inverse",
    }),
  };
  // TypeScript can't derive exact names from computed keys of a generic type. The cast states
  // them, so it has to be kept in step with the three keys above.
  return looks as Record<Kind | `${Kind}-secondary` | `${Kind}-tertiary`, ButtonLook>;
}

/**
 * `Object.entries` types its keys as plain strings, and the cast restores the variant names.
 */
const VARIANTS = Object.entries(LOOKS) as [ActionButtonVariant, ButtonLook][];

/**
 * The empty looks under the state names only declare the states, so that the compound entries can
 * test them. A hovered "secondary" button gets its look at rest from `variant` and
 * "background.secondary.medium" from its compound entry. Pressed and expanded have an effect on
 * two variants only: an open "popover" button keeps its outline unless the focus is visible, and a
 * "toolbar" button keeps its hover fill while it is pressed or expanded.
 */
export const actionButtonVariants = variantStyles({
  base: [
    unstyledClass,
    {
      atomic: {
        display: "inline-flex",
        alignItems: "center",
        justifyContent: "center",
        gap: "md",
        borderRadius: "xs",
        cursor: "pointer",
        typography: "label.md.medium",
        transition: "transition.medium",
      },
      own: { boxSizing: "border-box", whiteSpace: "nowrap" },
    },
    touchTargetClasses.coarseFullWidth,
  ],
  variants: {
    size: {
      sm: { atomic: { padding: "md" }, own: { minHeight: 32 } },
      md: { atomic: { paddingY: "md", paddingX: "lg" }, own: { minHeight: 40 } },
      lg: { atomic: { padding: "lg", typography: "label.lg.medium" }, own: { minHeight: 48 } },
    },
    variant: Object.fromEntries(VARIANTS.map(([variant, { atRest }]) => [variant, atRest])) as {
      /**
       * `Object.fromEntries` forgets which keys it was given. Without this type the `variant`
       * option would accept any string.
       */
      [Variant in ActionButtonVariant]: Look;
    },
    isHovered: { true: {} },
    isFocusVisible: { true: {} },
    isDisabled: { true: { own: { cursor: "not-allowed" } } },
    isPressed: { true: {} },
    isExpanded: { true: {} },
  },
  compoundVariants: [
    ...VARIANTS.flatMap(([variant, { hovered, focusVisible, disabled }]) => [
      { when: { variant, isHovered: true }, looks: hovered },
      { when: { variant, isFocusVisible: true }, looks: focusVisible },
      { when: { variant, isDisabled: true }, looks: disabled },
    ]),
    {
      when: { variant: "popover", isExpanded: true, isFocusVisible: false },
      looks: popoverOutline,
    },
    { when: { variant: "toolbar", isPressed: true }, looks: LOOKS.toolbar.hovered },
    { when: { variant: "toolbar", isExpanded: true }, looks: LOOKS.toolbar.hovered },
  ],
});

/** The icons of a text button. While it is highlighted they follow its text. */
export const actionButtonIconVariants = variantStyles({
  base: { atomic: { flexShrink: "0" }, own: { pointerEvents: "none" } },
  variants: {
    variant: Object.fromEntries(VARIANTS.map(([variant]) => [variant, {}])) as {
      /**
       * The variants add nothing by themselves here and are listed for the conditions below. A
       * disabled "primary" icon stays "icon.oninteractive", and a disabled "secondary" one becomes
       * "icon.interactive.disabled". While the button is highlighted and enabled neither entry
       * matches, so no icon colour is set.
       */
      [Variant in ActionButtonVariant]: Look;
    },
    isHighlighted: { true: {} },
    isDisabled: { true: {} },
  },
  compoundVariants: VARIANTS.flatMap(([variant, { icon, keepsIcon }]) => [
    {
      when: { variant, isHighlighted: false, isDisabled: false },
      looks: { atomic: { color: icon } },
    },
    {
      when: { variant, isDisabled: true },
      looks: { atomic: { color: keepsIcon ? icon : "icon.interactive.disabled" } },
    },
  ]),
});

/** Points down at a popover that can be opened, and up while it is open. */
export const chevronVariants = variantStyles({
  base: { atomic: { flexShrink: "0" }, own: { pointerEvents: "none" } },
  variants: { isExpanded: { true: { own: { transform: "rotate(180deg)" } } } },
});
