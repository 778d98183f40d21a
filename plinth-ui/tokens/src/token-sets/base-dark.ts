import type { TokenValues } from "../token-contract.ts";
import { baseLight } from "./base-light.ts";

/** White text and pale violet marks on dark grey. Shapes and type are those of the light set. */
export const baseDark: TokenValues = {
  ...baseLight,
  color: {
    support: {
      error: {
        subtler: "#711b00",
        subtle: "#b53007",
        medium: "#fe7a68",
        strong: "#ffd4ce",
        stronger: "#ffebe9",
      },
      success: {
        subtler: "#223a03",
        subtle: "#3C6612",
        medium: "#80CC34",
        strong: "#d4fcac",
        stronger: "#ecfeda",
      },
      warning: {
        subtler: "#562800",
        subtle: "#9f4c00",
        medium: "#eb7f00",
        strong: "#ffd4a1",
        stronger: "#ffecd4",
      },
      info: {
        subtler: "#190d94",
        subtle: "#4537de",
        medium: "#777cf0",
        strong: "#d3dcff",
        stronger: "#eff4fb",
      },
    },
    focused: {
      default: "#a8bbf8",
      inset: "#2b2e36",
    },
    background: {
      primary: {
        subtle: "#2b2e36",
        medium: "#21242c",
        strong: "#0e1218",
      },
      interactive: {
        enabled: "#a8bbf8",
        hovered: "#d3dcff",
        active: "#eff4fb",
        visited: "#eff4fb",
        disabled: "#606671",
      },
      inverse: {
        subtle: "#707785",
        medium: "#f0f3f9",
        strong: "#ffffff",
      },
      secondary: {
        subtle: "#3d434e",
        medium: "#4d525d",
        strong: "#606671",
      },
      overlay: {
        subtle: "#ffffff40",
        medium: "#0e121880",
        interactive: "#a8bbf840",
      },
      positive: {
        subtle: "#f0f3f9",
        medium: "#f6f9fd",
        strong: "#ffffff",
        interactive: {
          enabled: "#4537de",
        },
      },
    },
    text: {
      primary: "#ffffff",
      secondary: "#d7dce4",
      helper: "#a9aeb7",
      placeholder: "#a9aeb7",
      inverse: "#2b2e36",
      oninteractive: "#2b2e36",
      interactive: {
        enabled: "#a8bbf8",
        hovered: "#d3dcff",
        active: "#eff4fb",
        visited: "#eff4fb",
        disabled: "#ffffff80",
      },
    },
    icon: {
      primary: "#ffffff",
      secondary: "#a9aeb7",
      inverse: "#2b2e36",
      oninteractive: "#2b2e36",
      interactive: {
        enabled: "#a8bbf8",
        hovered: "#d3dcff",
        active: "#eff4fb",
        visited: "#eff4fb",
        disabled: "#ffffff80",
      },
    },
    border: {
      subtle: "#3d434e",
      medium: "#4d525d",
      strong: "#606671",
      inverse: "#ffffff",
      interactive: {
        enabled: "#a8bbf8",
        hovered: "#d3dcff",
        active: "#eff4fb",
        visited: "#eff4fb",
        disabled: "#606671",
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
};
