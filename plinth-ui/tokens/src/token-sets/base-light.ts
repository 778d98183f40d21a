import type { TokenValues } from "../token-contract.ts";
import { commonTokens } from "./common-tokens.ts";
import { systemTypography } from "./system-typography.ts";

/** The set that all others are measured against: dark text and violet marks on white. */
export const baseLight: TokenValues = {
  ...commonTokens,
  rounded: {
    xs: "2px",
    sm: "4px",
    md: "8px",
    lg: "12px",
    xl: "16px",
    "2xl": "24px",
    full: "9999px",
  },
  color: {
    support: {
      error: {
        subtler: "#ffebe9",
        subtle: "#ffd4ce",
        medium: "#c83c29",
        strong: "#8a2100",
        stronger: "#711b00",
      },
      success: {
        subtler: "#ecfeda",
        subtle: "#d4fcac",
        medium: "#4B8017",
        strong: "#2D4D0E",
        stronger: "#223a03",
      },
      warning: {
        subtler: "#ffecd4",
        subtle: "#ffd4a1",
        medium: "#bd5a00",
        strong: "#9f4c00",
        stronger: "#7e3b00",
      },
      info: {
        subtler: "#eff4fb",
        subtle: "#d3dcff",
        medium: "#4537de",
        strong: "#2b1cc1",
        stronger: "#190d94",
      },
    },
    focused: {
      default: "#4537de",
      inset: "#ffffff",
    },
    background: {
      primary: {
        subtle: "#ffffff",
        medium: "#f6f9fd",
        strong: "#f0f3f9",
      },
      interactive: {
        enabled: "#4537de",
        hovered: "#2b1cc1",
        active: "#190d94",
        visited: "#190d94",
        disabled: "#a9aeb7",
      },
      inverse: {
        subtle: "#707785",
        medium: "#3d434e",
        strong: "#2b2e36",
      },
      secondary: {
        subtle: "#f0f3f9",
        medium: "#d7dce4",
        strong: "#a9aeb7",
      },
      overlay: {
        subtle: "#ffffff40",
        medium: "#0e121880",
        interactive: "#4537de40",
      },
      positive: {
        subtle: "#ffffff",
        medium: "#f6f9fd",
        strong: "#f0f3f9",
        interactive: {
          enabled: "#4537de",
        },
      },
    },
    text: {
      primary: "#2b2e36",
      secondary: "#4d525d",
      helper: "#606671",
      placeholder: "#707785",
      inverse: "#ffffff",
      oninteractive: "#ffffff",
      interactive: {
        enabled: "#4537de",
        hovered: "#2b1cc1",
        active: "#190d94",
        visited: "#190d94",
        disabled: "#2b2e3680",
      },
    },
    icon: {
      primary: "#2b2e36",
      secondary: "#606671",
      inverse: "#ffffff",
      oninteractive: "#ffffff",
      interactive: {
        enabled: "#4537de",
        hovered: "#2b1cc1",
        active: "#190d94",
        visited: "#190d94",
        disabled: "#2b2e3680",
      },
    },
    border: {
      subtle: "#f0f3f9",
      medium: "#d7dce4",
      strong: "#a9aeb7",
      inverse: "#2b2e36",
      interactive: {
        enabled: "#4537de",
        hovered: "#2b1cc1",
        active: "#190d94",
        visited: "#190d94",
        disabled: "#a9aeb7",
      },
      positive: {
        interactive: {
          enabled: "#4537de",
        },
        subtle: "#f0f3f9",
        medium: "#d7dce4",
        strong: "#a9aeb7",
      },
    },
  },
  typography: systemTypography,
};
