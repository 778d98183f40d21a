/*
 * Holds the corner radii and the type scale that both Tamsel sets merge over their base set.
 * Headings are set in one typeface, labels and body text in the other, and typeStyle turns each
 * size into its three weights.
 */
import type { ThemeTypography } from "../theme-schema.ts";
import type { TokenValues } from "../token-contract.ts";
import { typeStyle } from "../type-style.ts";

const WEIGHTS = { regular: 400, medium: 500, semibold: 700 };
/**
 * In labels medium is as light as regular, so only semibold stands out.
 */
const LABEL_WEIGHTS = { ...WEIGHTS, medium: 400 };

function heading(size: string, lineHeight: number, letterSpacing: string) {
  return typeStyle({ family: "Bw Gradual", weights: WEIGHTS, size, lineHeight, letterSpacing });
}

/**
 * Takes the weights as an argument, because labels and body text share a family but differ in
 * their medium weight.
 */
function text(weights: typeof WEIGHTS, size: string, lineHeight: number, letterSpacing: string) {
  return typeStyle({ family: "aktiv-grotesk", weights, size, lineHeight, letterSpacing });
}

/** Square small corners, round large ones. */
export const tamselRounded: TokenValues["rounded"] = {
  xs: "0",
  sm: "0",
  md: "12px",
  lg: "12px",
  xl: "24px",
  "2xl": "24px",
  full: "9999px",
};

/** The brand's two typefaces, which the page that uses them has to supply. */
export const tamselTypography: ThemeTypography = {
  heading: {
    h6: heading("1rem", 1.5, "0.1px"),
    h5: heading("1.375rem", 1.5, "0.1px"),
    h4: heading("1.5rem", 1.25, "0"),
    h3: heading("1.75rem", 1.25, "0"),
    h2: heading("2.25rem", 1.25, "0"),
    h1: {
      ...heading("3rem", 1.25, "0"),
      regular: { font: "400 3rem/1 Bw Gradual", letterSpacing: "0" },
    },
  },
  label: {
    sm: text(LABEL_WEIGHTS, "0.75rem", 1.25, "0.05px"),
    md: text(LABEL_WEIGHTS, "0.875rem", 1.25, "0.1px"),
    lg: text(LABEL_WEIGHTS, "1rem", 1.375, "0.1px"),
  },
  body: {
    sm: text(WEIGHTS, "0.875rem", 1.375, "0.05px"),
    md: text(WEIGHTS, "1rem", 1.375, "0.1px"),
    lg: text(WEIGHTS, "1.375rem", 1.5, "0.1px"),
  },
};
