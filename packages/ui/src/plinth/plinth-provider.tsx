import { BreakpointsProvider } from "@kyr/core/theme/breakpoints-provider.tsx";
import { ThemeProvider } from "@kyr/core/theme/theme-provider.tsx";
import type { ReactNode } from "react";
import { tessaryTheme } from "./tessary-theme.ts";

/** However narrow the window, no component takes its tablet or mobile form. */
const DESKTOP_ONLY = { mobile: 0, tablet: 0, desktop: 0 };

/** Gives the design system's components the app's theme. */
export function PlinthProvider({ children }: { children: ReactNode }) {
  return (
    <BreakpointsProvider breakpoints={DESKTOP_ONLY}>
      <ThemeProvider theme={tessaryTheme}>{children}</ThemeProvider>
    </BreakpointsProvider>
  );
}
