import { mergeTokens } from "./merge-tokens.ts";
import {
  parseTheme,
  parseThemeOverrides,
  type Theme,
  type ThemeOverrides,
} from "./theme-schema.ts";

/**
 * A new theme with the values of `base`, except where `overrides` has one. Throws when either is
 * invalid, so that a page with a wrong theme doesn't start half styled.
 */
export function createTheme(base: Theme, overrides: ThemeOverrides): Theme {
  const validBase = parseTheme(base);
  return mergeTokens(validBase, parseThemeOverrides(overrides));
}
