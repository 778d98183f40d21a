import type { TokenValues } from "../token-contract.ts";
import { veltraneLight } from "./veltrane-light.ts";

/** Warm neutrals with pink marks, on a dark ground. */
export const veltraneDark: TokenValues = {
  ...veltraneLight,
  color: {
    support: {
      error: {
        subtler: "#470b0a",
        subtle: "#8d2121",
        medium: "#ff4545",
        strong: "#ffdbdb",
        stronger: "#fff6f6",
      },
      success: {
        subtler: "#1a3423",
        subtle: "#305f40",
        medium: "#7efaa8",
        strong: "#bfffc0",
        stronger: "#e9ffea",
      },
      warning: {
        subtler: "#492a05",
        subtle: "#7c5006",
        medium: "#dba100",
        strong: "#fff39b",
        stronger: "#fffcda",
      },
      info: {
        subtler: "#001245",
        subtle: "#25408c",
        medium: "#618bff",
        strong: "#d6e0fe",
        stronger: "#e9efff",
      },
    },
    focused: {
      default: "#618bff",
      inset: "#1a1414",
    },
    background: {
      primary: {
        subtle: "#1a1414",
        medium: "#272121",
        strong: "#322e2e",
      },
      interactive: {
        enabled: "#ed91ff",
        hovered: "#b86ac5",
        active: "#ed91ff",
        visited: "#ed91ff",
        disabled: "#fafafa80",
      },
      inverse: {
        subtle: "#a09d94",
        medium: "#d1d0cc",
        strong: "#fafafa",
      },
      secondary: {
        subtle: "#4a4646",
        medium: "#6d6965",
        strong: "#a09d94",
      },
      overlay: {
        subtle: "#fafafa40",
        medium: "#1a141480",
        interactive: "#de9dcc40",
      },
      positive: {
        subtle: "#e5e4e3",
        medium: "#f2f2f2",
        strong: "#fafafa",
        interactive: {
          enabled: "#ed91ff",
        },
      },
    },
    text: {
      primary: "#fafafa",
      secondary: "#d1d0cc",
      helper: "#a09d94",
      placeholder: "#8a8680",
      inverse: "#1a1414",
      oninteractive: "#1a1414",
      interactive: {
        enabled: "#ed91ff",
        hovered: "#B66AC5",
        active: "#ed91ff",
        visited: "#ed91ff",
        disabled: "#fafafa80",
      },
    },
    icon: {
      primary: "#fafafa",
      secondary: "#a09d94",
      inverse: "#1a1414",
      oninteractive: "#1a1414",
      interactive: {
        enabled: "#ed91ff",
        hovered: "#B66AC5",
        active: "#ed91ff",
        visited: "#ed91ff",
        disabled: "#fafafa80",
      },
    },
    border: {
      subtle: "#322e2e",
      medium: "#4a4646",
      strong: "#6d6965",
      inverse: "#fafafa",
      interactive: {
        enabled: "#ed91ff",
        hovered: "#B66AC5",
        active: "#ed91ff",
        visited: "#ed91ff",
        disabled: "#fafafa80",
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
};
