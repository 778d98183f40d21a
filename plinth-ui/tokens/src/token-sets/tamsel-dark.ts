import { mergeTokens } from "../merge-tokens.ts";
import type { TokenValues } from "../token-contract.ts";
import { baseDark } from "./base-dark.ts";
import { tamselRounded, tamselTypography } from "./tamsel-shapes.ts";

/** White marks on black, in the typefaces of the Tamsel brand. */
export const tamselDark: TokenValues = mergeTokens(baseDark, {
  rounded: tamselRounded,
  typography: tamselTypography,
  color: {
    support: {
      error: {
        medium: "#e75541",
      },
      warning: {
        subtle: "#bd5a00",
      },
    },
    focused: {
      default: "#777cf0",
      inset: "#000000",
    },
    background: {
      primary: {
        subtle: "#000000",
        medium: "#0e1218",
        strong: "#21242c",
      },
      interactive: {
        enabled: "#ffffff",
        hovered: "#f0f3f9",
        active: "#ffffff",
        visited: "#a8bbf8",
      },
      inverse: {
        subtle: "#717885",
      },
      secondary: {
        subtle: "#606671",
        strong: "#3d434e",
      },
      overlay: {
        interactive: "#ffffff40",
      },
      positive: {
        subtle: "#ffffff",
        strong: "#f0f3f9",
        interactive: {
          enabled: "#000000",
        },
      },
    },
    text: {
      placeholder: "#717885",
      inverse: "#000000",
      oninteractive: "#000000",
      interactive: {
        enabled: "#ffffff",
        hovered: "#f0f3f9",
        active: "#ffffff",
        visited: "#a8bbf8",
      },
    },
    icon: {
      inverse: "#000000",
      oninteractive: "#000000",
      interactive: {
        enabled: "#ffffff",
        hovered: "#f0f3f9",
        active: "#ffffff",
        visited: "#a8bbf8",
      },
    },
    border: {
      subtle: "#21242c",
      medium: "#2b2e36",
      strong: "#3d434e",
      interactive: {
        enabled: "#ffffff",
        hovered: "#f0f3f9",
        active: "#ffffff",
        visited: "#a8bbf8",
        disabled: "#21242c",
      },
      positive: {
        interactive: {
          enabled: "#000000",
        },
      },
    },
  },
});
