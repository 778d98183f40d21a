import type { Theme } from "./theme-schema.ts";
import { baseDark } from "./token-sets/base-dark.ts";
import { baseHighContrastDark } from "./token-sets/base-high-contrast-dark.ts";
import { baseHighContrastLight } from "./token-sets/base-high-contrast-light.ts";
import { baseLight } from "./token-sets/base-light.ts";
import { tamselDark } from "./token-sets/tamsel-dark.ts";
import { tamselLight } from "./token-sets/tamsel-light.ts";
import { veltraneDark } from "./token-sets/veltrane-dark.ts";
import { veltraneLight } from "./token-sets/veltrane-light.ts";

/** The ready-made themes, by family and variant. */
export const themes = {
  base: {
    light: { name: "base-light", ...baseLight },
    dark: { name: "base-dark", ...baseDark },
    highContrastLight: { name: "base-high-contrast-light", ...baseHighContrastLight },
    highContrastDark: { name: "base-high-contrast-dark", ...baseHighContrastDark },
  },
  tamsel: {
    light: { name: "tamsel-light", ...tamselLight },
    dark: { name: "tamsel-dark", ...tamselDark },
  },
  veltrane: {
    light: { name: "veltrane-light", ...veltraneLight },
    dark: { name: "veltrane-dark", ...veltraneDark },
  },
} satisfies Record<string, Record<string, Theme>>;
