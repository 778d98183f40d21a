/*
 * Builds the one type scale that the base and Veltrane sets share, sending each size, line height
 * and letter spacing through typeStyle with the same family and weights, which gives every entry a
 * regular, a medium and a semibold style.
 */
import type { ThemeTypography } from "../theme-schema.ts";
import { typeStyle } from "../type-style.ts";

/**
 * Goes last into the CSS font shorthand as it stands, so names with spaces bring their own quotes.
 */
const FAMILY =
  '-apple-system, BlinkMacSystemFont, "Segoe UI", Roboto, Oxygen, Ubuntu, Cantarell, "Open Sans", "Helvetica Neue", sans-serif';
const WEIGHTS = { regular: 400, medium: 500, semibold: 600 };

function system(size: string, lineHeight: number, letterSpacing: string) {
  return typeStyle({ family: FAMILY, weights: WEIGHTS, size, lineHeight, letterSpacing });
}

/** The type scale in the typeface of the person's system. */
export const systemTypography: ThemeTypography = {
  heading: {
    h6: system("0.875rem", 1.5, "0.1px"),
    h5: system("1rem", 1.5, "0.1px"),
    h4: system("1.375rem", 1.25, "0"),
    h3: system("1.5rem", 1.25, "0"),
    h2: system("1.75rem", 1.25, "0"),
    h1: system("2rem", 1.25, "0"),
  },
  label: {
    sm: system("0.6875rem", 1.25, "0.05px"),
    md: system("0.75rem", 1.25, "0.1px"),
    lg: system("0.875rem", 1.375, "0.1px"),
  },
  body: {
    sm: system("0.75rem", 1.375, "0.05px"),
    md: system("0.875rem", 1.375, "0.1px"),
    lg: system("1rem", 1.5, "0.1px"),
  },
};
