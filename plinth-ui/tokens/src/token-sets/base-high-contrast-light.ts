import { mergeTokens } from "../merge-tokens.ts";
import type { TokenValues } from "../token-contract.ts";
import { baseLight } from "./base-light.ts";

/** The light set with darker text, icons and inverse surfaces. */
export const baseHighContrastLight: TokenValues = mergeTokens(baseLight, {
  color: {
    support: {
      error: {
        stronger: "#4d1200",
      },
      warning: {
        stronger: "#562800",
      },
      info: {
        stronger: "#0a0167",
      },
    },
    background: {
      inverse: {
        subtle: "#4d525d",
        medium: "#21242c",
        strong: "#0e1218",
      },
    },
    text: {
      primary: "#0e1218",
      secondary: "#21242c",
      helper: "#2b2e36",
      placeholder: "#3d434e",
      interactive: {
        disabled: "#0e121880",
      },
    },
    icon: {
      primary: "#0e1218",
      secondary: "#2b2e36",
      interactive: {
        disabled: "#0e121880",
      },
    },
    border: {
      inverse: "#0e1218",
    },
  },
});
