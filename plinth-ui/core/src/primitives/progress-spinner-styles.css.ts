/*
 * Styles the parts of a spinner: the row, the indicator, the end marks, the label and the two
 * circles. The dashes of the moving arc are computed from circumferenceVar, which has to be set on
 * the arc or an element around it, with a unit.
 */
import { themeTokenVars } from "@kyr/tokens/token-contract.ts";
import { createVar, keyframes } from "@vanilla-extract/css";
import { fixedStyle, variantStyles } from "../styles/style-toolkit.ts";

const { color } = themeTokenVars;

/** How long, in px, the line of the spinner's circle is. */
export const circumferenceVar = createVar();

export const spinnerClass = fixedStyle("base", {
  atomic: { display: "flex", alignItems: "center", gap: "md" },
});

export const indicatorClass = fixedStyle("base", {
  atomic: { display: "inline-flex", flexShrink: "0" },
});

export const markVariants = variantStyles({
  variants: {
    variant: {
      success: { atomic: { color: "support.success.medium" } },
      error: { atomic: { color: "support.error.medium" } },
    },
  },
});

export const labelClass = fixedStyle("base", {
  atomic: { color: "text.secondary", typography: "label.sm.medium" },
});

/**
 * Shared by track and arc, so that both lines are equally thick and the arc covers the track.
 */
const circle = { fill: "none", strokeWidth: "3px" } as const;

export const trackClass = fixedStyle("base", { own: { ...circle, stroke: color.border.medium } });

/**
 * A 1px dash and a gap for the rest, so the pattern fills the circle exactly once.
 */
const dot = `1px calc(${circumferenceVar} - 1px)`;

/**
 * With a length of 37.7px the dash grows from 1px to about 28.3px and shrinks back. The offset
 * ends one whole length away from its start, where the pattern looks the same, so the loop
 * restarts without a jump.
 */
const stretch = keyframes({
  "0%": { strokeDasharray: dot, strokeDashoffset: 0 },
  "50%": {
    strokeDasharray: `calc(${circumferenceVar} * 0.75) calc(${circumferenceVar} * 0.25)`,
    strokeDashoffset: `calc(${circumferenceVar} * -0.25)`,
  },
  "100%": { strokeDasharray: dot, strokeDashoffset: `calc(${circumferenceVar} * -1)` },
});

const turn = keyframes({ from: { rotate: "0deg" }, to: { rotate: "360deg" } });

/** Also runs with reduced motion: it is small, and shows that work is in progress. */
export const arcClass = fixedStyle("base", {
  own: {
    ...circle,
    stroke: color.background.interactive.enabled,
    strokeLinecap: "round",
    transformOrigin: "center",
    animation: `${stretch} 1.5s ease-in-out infinite, ${turn} 2s linear infinite`,
  },
});
