import { createTheme } from "@kyr/tokens/create-theme.ts";
import type { ThemeTypography } from "@kyr/tokens/theme-schema.ts";
import { themes } from "@kyr/tokens/themes.ts";
import { themeTokenVars } from "@kyr/tokens/token-contract.ts";

/** The weight, size and line height at the start of a font shorthand, and the families after them. */
const FONT_SHORTHAND = /^(\d+ [\d.]+rem\/[\d.]+) .*$/;

const FILL_STATES = interactionStates("interactive-disabled");
const INK_STATES = interactionStates("text-disabled");

/**
 * The design system's theme in the app. Its colours refer to the page's palette, so components follow
 * light and dark without rendering again.
 */
export const tessaryTheme = createTheme(themes.base.light, {
  name: "tessary",
  rounded: { xs: "2px", sm: "2px", md: "4px", lg: "6px", xl: "8px", "2xl": "12px" },
  typography: withAppFont(themes.base.light.typography),
  color: {
    support: {
      error: supportRamp("error"),
      success: supportRamp("success"),
      warning: supportRamp("warning"),
      info: supportRamp("info"),
    },
    focused: { default: palette("focused"), inset: palette("focused-inset") },
    background: {
      primary: steps("card", "background", "surface"),
      secondary: steps("surface-medium", "secondary-medium", "surface-strong"),
      interactive: FILL_STATES,
      inverse: steps("inverse-subtle", "inverse-strong", "inverse-strong"),
      overlay: {
        subtle: palette("background", 0.25),
        medium: palette("background", 0.8),
        interactive: palette("brand", 0.25),
      },
      positive: {
        ...steps("inverse-strong", "inverse-strong", "inverse-strong"),
        interactive: { enabled: palette("brand") },
      },
    },
    text: {
      primary: palette("foreground"),
      secondary: palette("text-secondary"),
      helper: palette("text-helper"),
      placeholder: palette("text-placeholder"),
      inverse: palette("background"),
      oninteractive: palette("brand-foreground"),
      interactive: INK_STATES,
    },
    icon: {
      primary: palette("foreground"),
      secondary: palette("muted-foreground"),
      inverse: palette("background"),
      oninteractive: palette("brand-foreground"),
      interactive: INK_STATES,
    },
    border: {
      ...steps("border-subtle", "border", "border-strong"),
      inverse: palette("border-inverse"),
      interactive: FILL_STATES,
      positive: {
        ...steps("inverse-subtle", "inverse-subtle", "border-inverse"),
        interactive: { enabled: palette("brand") },
      },
    },
  },
});

/** Every custom property of the design system's tokens, for hosts that must not inherit the theme. */
export const PLINTH_THEME_PROPERTIES: readonly string[] = [
  ...new Set(JSON.stringify(themeTokenVars).match(/(?<=var\()--[\w-]+/g)),
];

/** Copies a type scale with the app's font stack. A font of an unknown form stays as it is. */
function withAppFont(typography: ThemeTypography): ThemeTypography {
  return JSON.parse(JSON.stringify(typography), (key, value) =>
    key === "font" ? value.replace(FONT_SHORTHAND, "$1 var(--font-sans)") : value,
  );
}

function palette(name: string, alpha?: number): string {
  return alpha === undefined ? `hsl(var(--${name}))` : `hsl(var(--${name}) / ${alpha})`;
}

function steps(subtle: string, medium: string, strong: string) {
  return { subtle: palette(subtle), medium: palette(medium), strong: palette(strong) };
}

function supportRamp(tone: string) {
  const strong = palette(`support-${tone}-strong`);
  return {
    subtler: palette(`support-${tone}-subtler`),
    subtle: palette(`support-${tone}-subtle`),
    medium: strong,
    strong,
    stronger: strong,
  };
}

function interactionStates(disabled: string) {
  return {
    enabled: palette("brand"),
    hovered: palette("interactive-hovered"),
    active: palette("interactive-hovered"),
    visited: palette("brand"),
    disabled: palette(disabled),
  };
}
