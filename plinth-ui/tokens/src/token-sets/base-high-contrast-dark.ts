import { mergeTokens } from "../merge-tokens.ts";
import type { TokenValues } from "../token-contract.ts";
import { baseDark } from "./base-dark.ts";

/** The dark set on near-black surfaces. */
export const baseHighContrastDark: TokenValues = mergeTokens(baseDark, {
  color: {
    support: {
      error: {
        subtle: "#8a2100",
      },
      success: {
        subtle: "#2D4D0E",
      },
      warning: {
        subtle: "#7e3b00",
      },
      info: {
        subtle: "#2b1cc1",
      },
    },
    focused: {
      inset: "#0e1218",
    },
    background: {
      primary: {
        subtle: "#0e1218",
        strong: "#2b2e36",
      },
    },
    text: {
      inverse: "#0e1218",
      oninteractive: "#0e1218",
    },
    icon: {
      inverse: "#0e1218",
      oninteractive: "#0e1218",
    },
    border: {
      subtle: "#21242c",
      medium: "#2b2e36",
      strong: "#3d434e",
    },
  },
});
