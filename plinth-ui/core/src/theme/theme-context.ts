import type { Theme } from "@kyr/tokens/theme-schema.ts";
import { themes } from "@kyr/tokens/themes.ts";
import { createContext } from "react";

/** The themes behind the choices "light" and "dark". */
export const defaultThemes = { LIGHT: themes.base.light, DARK: themes.base.dark } as const;

/** A theme itself, one of the two default themes, or whichever of them the system prefers. */
export type ThemeChoice = Theme | "system" | "light" | "dark";

/**
 * "user" follows the operating system, "always" reduces all animations, and "never" reduces none.
 */
export type ReducedMotion = "user" | "always" | "never";

export interface ThemeContextValue {
  /** The theme in force, never a choice such as "system". */
  readonly theme: Theme;
  /** Asks the theme's owner to change it. */
  readonly setTheme: (theme: ThemeChoice) => void;
  /** Whether modal content makes room for a keyboard on the screen. */
  readonly shouldHandleVirtualKeyboard: boolean;
  readonly reducedMotion: ReducedMotion;
  /** In px; see `minTouchTargetVar`. */
  readonly minTouchTargetSize: number;
}

export const ThemeContext = createContext<ThemeContextValue>({
  theme: defaultThemes.LIGHT,
  setTheme: () => {},
  shouldHandleVirtualKeyboard: true,
  reducedMotion: "user",
  minTouchTargetSize: 24,
});
