/*
 * Styles the parts of a switch: the wrapping label, its texts, the track and the knob. The track's
 * padding and the knob's travel are both computed from the same few sizes, so changing one size
 * keeps the knob inside the track. States that matter only in combination are declared as empty
 * variants and get their looks from the compound variants.
 */
import { themeTokenVars } from "@kyr/tokens/token-contract.ts";
import { touchTargetClasses } from "../primitives/shared-styles.css.ts";
import { focusOutline, insetRing } from "../styles/rings.ts";
import { fixedStyle, variantStyles } from "../styles/style-toolkit.ts";
import { directionVar } from "../styles/theme-vars.ts";

const { color } = themeTokenVars;

/* Sizes of the track and its knob, in px. */
const WIDTH = 32;
/**
 * The margin follows from these: (18 - 12) / 2 leaves 3px around the knob.
 */
const HEIGHT = 18;
const KNOB = 12;
const MARGIN = (HEIGHT - KNOB) / 2;

/**
 * Applies below an element marked for reduced motion. Track and knob both spread it next to their
 * own transition, so they change together, without animation.
 */
const atOnceWithLessMotion = {
  selectors: { '[data-reduced-motion="true"] &': { transition: "none" } },
} as const;

/**
 * The label text comes before the track in the markup, so "end" reverses the row to put the track
 * first. The relative position keeps the visually hidden input, which is positioned absolutely,
 * within the switch.
 */
export const switchVariants = variantStyles({
  base: [
    {
      atomic: {
        display: "inline-flex",
        position: "relative",
        gap: "md",
        color: "text.primary",
        typography: "label.md.medium",
        cursor: "pointer",
      },
    },
    touchTargetClasses.coarseFullWidth,
  ],
  variants: {
    labelPosition: {
      top: { atomic: { flexDirection: "column", alignItems: "flex-start" } },
      start: { atomic: { flexDirection: "row", alignItems: "center" } },
      end: { atomic: { flexDirection: "row-reverse", alignItems: "center" } },
    },
    hasDescription: { true: {} },
    isDisabled: {
      true: { atomic: { color: "text.interactive.disabled" }, own: { cursor: "not-allowed" } },
    },
    isReadOnly: { true: { own: { cursor: "default" } } },
  },
  compoundVariants: [
    // The track is level with the label, not with the middle of a long description.
    {
      when: { labelPosition: "start", hasDescription: true },
      looks: { atomic: { alignItems: "flex-start" } },
    },
    {
      when: { labelPosition: "end", hasDescription: true },
      looks: { atomic: { alignItems: "flex-start" } },
    },
  ],
});

/**
 * Stacks the label above the description, so that together they form one item beside the track.
 */
export const textClass = fixedStyle("base", {
  atomic: { display: "flex", flexDirection: "column", gap: "xs" },
});

export const descriptionVariants = variantStyles({
  base: { atomic: { color: "text.helper", typography: "label.sm.medium" } },
  variants: { isDisabled: { true: { atomic: { color: "text.interactive.disabled" } } } },
});

/**
 * Keeps the status word and the track in one row, even when the label stands above them.
 */
export const statusClass = fixedStyle("base", {
  atomic: { display: "inline-flex", alignItems: "center", gap: "md" },
});

export const statusLabelVariants = variantStyles({
  base: { atomic: { color: "text.secondary", typography: "label.sm.medium" } },
  variants: { isDisabled: { true: { atomic: { color: "text.interactive.disabled" } } } },
});

/**
 * The ring is an inset shadow and the padding is inside the border box, so the track stays 32 by
 * 18px in every state. The unselected and selected disabled looks are separate because the first
 * colours the ring and the second the background. Matching `isSelected: false` needs an explicit
 * false from the caller.
 */
export const trackVariants = variantStyles({
  base: {
    atomic: { display: "inline-flex", flexShrink: "0", borderRadius: "full" },
    own: {
      boxSizing: "border-box",
      width: WIDTH,
      height: HEIGHT,
      padding: MARGIN,
      boxShadow: insetRing(1, color.icon.secondary),
      transition: "background-color 0.2s ease-in-out",
      ...atOnceWithLessMotion,
    },
  },
  variants: {
    isSelected: {
      true: {
        atomic: { backgroundColor: "background.interactive.enabled" },
        own: { boxShadow: "none" },
      },
    },
    isFocusVisible: { true: focusOutline("2") },
    isDisabled: { true: {} },
    isReadOnly: { true: {} },
  },
  compoundVariants: [
    {
      when: { isReadOnly: true },
      looks: {
        atomic: { backgroundColor: "background.secondary.subtle" },
        own: { boxShadow: insetRing(1, color.border.medium) },
      },
    },
    {
      when: { isDisabled: true, isSelected: false },
      looks: { own: { boxShadow: insetRing(1, color.icon.interactive.disabled) } },
    },
    {
      when: { isDisabled: true, isSelected: true },
      looks: { atomic: { backgroundColor: "background.interactive.disabled" } },
    },
  ],
});

/**
 * The knob moves by a transform, which leaves the layout alone. Its travel is the track's width
 * less the knob and both margins: 32 - 12 - 6 = 14px. Multiplying by the direction variable turns
 * that to the left in right-to-left text. A change to this distance also has to be made in the
 * browser test, which expects 14.
 */
export const knobVariants = variantStyles({
  base: {
    atomic: { borderRadius: "full" },
    own: {
      width: KNOB,
      height: KNOB,
      backgroundColor: color.icon.secondary,
      transition: "transform 0.2s ease-in-out, background-color 0.2s ease-in-out",
      ...atOnceWithLessMotion,
    },
  },
  variants: {
    isSelected: {
      true: {
        own: {
          backgroundColor: color.icon.oninteractive,
          transform: `translateX(calc(${WIDTH - KNOB - 2 * MARGIN}px * ${directionVar}))`,
        },
      },
    },
    isDisabled: { true: {} },
    isReadOnly: { true: {} },
  },
  compoundVariants: [
    { when: { isReadOnly: true }, looks: { own: { backgroundColor: color.icon.primary } } },
    {
      when: { isDisabled: true, isSelected: false },
      looks: { own: { backgroundColor: color.icon.interactive.disabled } },
    },
  ],
});
