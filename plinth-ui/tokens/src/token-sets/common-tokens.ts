import type { TokenValues } from "../token-contract.ts";

/** What no theme of the design system changes. */
export const commonTokens: Pick<TokenValues, "elevation" | "opacity" | "spacing"> = {
  elevation: {
    low: "0 0 4px 0 rgba(0, 0, 0, 0.4)",
    medium: "0 4px 16px 0 rgba(0, 0, 0, 0.15)",
  },
  opacity: { none: "0", low: "0.1", medium: "0.5", high: "0.9" },
  spacing: {
    xs: "2px",
    sm: "4px",
    md: "8px",
    lg: "12px",
    xl: "16px",
    "2xl": "24px",
    "3xl": "32px",
    "4xl": "40px",
    "5xl": "48px",
    "6xl": "64px",
    "7xl": "80px",
    "8xl": "96px",
    "9xl": "160px",
  },
};
