/*
 * Resolves a theme choice against the system's preferences, writes the result onto a div as data
 * attributes and CSS variables, and shares it through ThemeContext. It keeps no theme of its own:
 * a request made through the context goes out to the caller's callbacks, and the look changes once
 * a new `theme` prop comes back. The motion setting takes two ways down, as an attribute for
 * styles and through MotionConfig for the motion library.
 */
import { themeProperties } from "@kyr/tokens/theme-properties.ts";
import type { Theme } from "@kyr/tokens/theme-schema.ts";
import { propertyOf } from "@kyr/tokens/token-contract.ts";
import { MotionConfig } from "motion/react";
import { type CSSProperties, type HTMLAttributes, type ReactNode, type Ref, useMemo } from "react";
import { useLocale } from "react-aria/I18nProvider";
import { mergeProps } from "react-aria/mergeProps";
import { contentsClass } from "../primitives/shared-styles.css.ts";
import { joinClassNames } from "../styles/join-class-names.ts";
import { directionVar, minTouchTargetVar } from "../styles/theme-vars.ts";
import type { RootProps } from "../utils/root-props.ts";
import { useStableProps } from "../utils/use-stable-props.ts";
import { warnOnce } from "../utils/warn-once.ts";
import { type SystemPreferences, useSystemPreferences } from "./system-preferences.ts";
import {
  defaultThemes,
  type ReducedMotion,
  type ThemeChoice,
  ThemeContext,
} from "./theme-context.ts";
import { useDevice } from "./use-device.ts";

export interface ThemeProviderProps extends RootProps {
  readonly theme?: ThemeChoice;
  /** Called when something below asks for another theme. */
  readonly onThemeChange?: (theme: ThemeChoice) => void;
  /** @deprecated Use `onThemeChange`. */
  readonly setTheme?: (theme: ThemeChoice) => void;
  readonly reducedMotion?: ReducedMotion;
  readonly shouldHandleVirtualKeyboard?: boolean;
  /** The smallest side, in px, of what a finger can press; 24 by default. */
  readonly minTouchTargetSize?: number;
  /** Wins over the theme's own properties. */
  readonly style?: CSSProperties;
  /**
   * The three omitted props are set by the component itself, from its own props of the same names.
   */
  readonly UNSAFE_domProps?: Omit<
    HTMLAttributes<HTMLDivElement>,
    "className" | "style" | "children"
  >;
  readonly children?: ReactNode;
  readonly ref?: Ref<HTMLDivElement>;
}

/**
 * The root of every tree of the design system. Writes the theme onto its element, which makes no
 * box of its own, and provides everything below with the person's preferences and device.
 */
export function ThemeProvider({
  theme: choice = "system",
  reducedMotion = "user",
  shouldHandleVirtualKeyboard = true,
  minTouchTargetSize = 24,
  onThemeChange,
  setTheme,
  ...props
}: ThemeProviderProps) {
  // Needed even when a fixed theme is given, because the motion, contrast and transparency
  // attributes come from it too.
  const preferences = useSystemPreferences();
  // Without an element this is the class of the page's own window, and "desktop" while rendering
  // on a server.
  const device = useDevice();
  const { direction } = useLocale();
  const theme = resolveTheme(choice, preferences);
  // Computed again only for another theme object, so a custom theme written inline in the caller's
  // render loses the benefit.
  const tokens = useMemo(() => themeProperties(theme), [theme]);
  const context = useStableProps({
    theme,
    // Only passes the wish on. If both props are given, both are called, the deprecated one first.
    setTheme: (wanted: ThemeChoice) => {
      setTheme?.(wanted);
      onThemeChange?.(wanted);
    },
    shouldHandleVirtualKeyboard,
    reducedMotion,
    minTouchTargetSize,
  });
  if (setTheme) {
    warnOnce(
      "ThemeProvider:setTheme",
      "ThemeProvider: The `setTheme` prop is deprecated and will be removed in a future version of Plinth UI. Use the `onThemeChange` prop instead.",
    );
  }

  // Merged before UNSAFE_domProps, so an attribute of the same name given there replaces the one
  // from here.
  const attributes = {
    "data-theme": theme.name,
    "data-device": device,
    "data-reduced-motion": isMotionReduced(reducedMotion, preferences),
    "data-high-contrast": preferences.highContrast,
    "data-transparency": preferences.transparency,
    "data-block-id": props["data-block-id"],
    "data-block-class": props["data-block-class"],
    dir: direction,
  };
  // Later entries win: the tokens, then these two variables, then the caller's `style`. The
  // direction is written as a factor, so that a style can multiply a horizontal distance by it.
  const variables = {
    ...tokens,
    [propertyOf(directionVar)]: direction === "rtl" ? "-1" : "1",
    [propertyOf(minTouchTargetVar)]: `${minTouchTargetSize}px`,
  };
  return (
    <ThemeContext value={context}>
      <div
        {...mergeProps(attributes, props.UNSAFE_domProps)}
        ref={props.ref}
        className={joinClassNames(contentsClass, "PlinthUI-ThemeProvider", props.className)}
        style={{ ...variables, ...props.style }}
      >
        <MotionConfig reducedMotion={reducedMotion}>{props.children}</MotionConfig>
      </div>
    </ThemeContext>
  );
}

/**
 * A theme object passes through as it is. "system" is first replaced by the preferred scheme, and
 * then whatever isn't "light" gets the dark theme.
 */
function resolveTheme(choice: ThemeChoice, preferences: SystemPreferences): Theme {
  if (typeof choice === "object") return choice;
  const scheme = choice === "system" ? preferences.colorScheme : choice;
  return scheme === "light" ? defaultThemes.LIGHT : defaultThemes.DARK;
}

/**
 * Only "user" looks at the system's preference: "never" gives false even for a person who prefers
 * less motion.
 */
function isMotionReduced(setting: ReducedMotion, preferences: SystemPreferences): boolean {
  return setting === "user" ? preferences.reducedMotion : setting === "always";
}
