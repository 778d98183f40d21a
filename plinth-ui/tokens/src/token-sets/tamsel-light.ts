import { mergeTokens } from "../merge-tokens.ts";
import type { TokenValues } from "../token-contract.ts";
import { baseLight } from "./base-light.ts";
import { tamselRounded, tamselTypography } from "./tamsel-shapes.ts";

/** Black marks on white, in the typefaces of the Tamsel brand. */
export const tamselLight: TokenValues = mergeTokens(baseLight, {
  rounded: tamselRounded,
  typography: tamselTypography,
  color: {
    focused: {
      default: "#777cf0",
    },
    background: {
      interactive: {
        enabled: "#000000",
        hovered: "#21242c",
        active: "#000000",
        visited: "#4537de",
      },
      inverse: {
        subtle: "#717885",
        medium: "#21242c",
        strong: "#000000",
      },
      overlay: {
        interactive: "#00000040",
      },
      positive: {
        interactive: {
          enabled: "#000000",
        },
      },
    },
    text: {
      primary: "#000000",
      secondary: "#2b2e36",
      helper: "#3d434e",
      placeholder: "#606671",
      interactive: {
        enabled: "#000000",
        hovered: "#21242c",
        active: "#000000",
        visited: "#4537de",
        disabled: "#00000080",
      },
    },
    icon: {
      primary: "#000000",
      secondary: "#3d434e",
      interactive: {
        enabled: "#000000",
        hovered: "#21242c",
        active: "#000000",
        visited: "#4537de",
        disabled: "#00000080",
      },
    },
    border: {
      interactive: {
        enabled: "#000000",
        hovered: "#21242c",
        active: "#000000",
        visited: "#4537de",
      },
      positive: {
        interactive: {
          enabled: "#000000",
        },
      },
    },
  },
});
