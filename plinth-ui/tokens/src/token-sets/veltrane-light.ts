import type { TokenValues } from "../token-contract.ts";
import { commonTokens } from "./common-tokens.ts";
import { systemTypography } from "./system-typography.ts";

/** Warm neutrals with pink marks, on a light ground. */
export const veltraneLight: TokenValues = {
  ...commonTokens,
  rounded: {
    xs: "8px",
    sm: "16px",
    md: "16px",
    lg: "24px",
    xl: "24px",
    "2xl": "24px",
    full: "9999px",
  },
  color: {
    support: {
      error: {
        subtler: "#fff6f6",
        subtle: "#ffdbdb",
        medium: "#bb302f",
        strong: "#8d2121",
        stronger: "#601312",
      },
      success: {
        subtler: "#e9ffea",
        subtle: "#bfffc0",
        medium: "#3f7c54",
        strong: "#305f40",
        stronger: "#22442e",
      },
      warning: {
        subtler: "#fffcda",
        subtle: "#fff39b",
        medium: "#9a6600",
        strong: "#7c5006",
        stronger: "#5d3904",
      },
      info: {
        subtler: "#e9efff",
        subtle: "#d6e0fe",
        medium: "#3d5eba",
        strong: "#25408c",
        stronger: "#0c225d",
      },
    },
    focused: {
      default: "#618bff",
      inset: "#fafafa",
    },
    background: {
      primary: {
        subtle: "#fafafa",
        medium: "#F2F2F2",
        strong: "#e5e4e3",
      },
      interactive: {
        enabled: "#ed91ff",
        hovered: "#b86ac5",
        active: "#ed91ff",
        visited: "#ed91ff",
        disabled: "#1a141480",
      },
      inverse: {
        subtle: "#6d6965",
        medium: "#322e2e",
        strong: "#1a1414",
      },
      secondary: {
        subtle: "#d1d0cc",
        medium: "#b6b4ad",
        strong: "#a09d94",
      },
      overlay: {
        subtle: "#fafafa40",
        medium: "#1a141480",
        interactive: "#de9dcc40",
      },
      positive: {
        subtle: "#fafafa",
        medium: "#f2f2f2",
        strong: "#e5e4e3",
        interactive: {
          enabled: "#ed91ff",
        },
      },
    },
    text: {
      primary: "#1a1414",
      secondary: "#322e2e",
      helper: "#4a4646",
      placeholder: "#6d6965",
      inverse: "#fafafa",
      oninteractive: "#1a1414",
      interactive: {
        enabled: "#9248A0",
        hovered: "#6d3578",
        active: "#9248A0",
        visited: "#9248A0",
        disabled: "#1a141480",
      },
    },
    icon: {
      primary: "#1a1414",
      secondary: "#4a4646",
      inverse: "#fafafa",
      oninteractive: "#1a1414",
      interactive: {
        enabled: "#9248A0",
        hovered: "#6d3578",
        active: "#9248A0",
        visited: "#9248A0",
        disabled: "#1a141480",
      },
    },
    border: {
      subtle: "#e5e4e3",
      medium: "#d1d0cc",
      strong: "#b6b4ad",
      inverse: "#1a1414",
      interactive: {
        enabled: "#9248A0",
        hovered: "#6d3578",
        active: "#9248A0",
        visited: "#9248A0",
        disabled: "#1a141480",
      },
      positive: {
        interactive: {
          enabled: "#de9dcc",
        },
        subtle: "#e5e4e3",
        medium: "#d1d0cc",
        strong: "#b6b4ad",
      },
    },
  },
  typography: systemTypography,
};
