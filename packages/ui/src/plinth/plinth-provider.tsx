import { MessagesProvider } from "@kyr/core/messages/messages.tsx";
import { BreakpointsProvider } from "@kyr/core/theme/breakpoints-provider.tsx";
import { ThemeProvider } from "@kyr/core/theme/theme-provider.tsx";
import type { ReactNode } from "react";
import { tessaryTheme } from "./tessary-theme.ts";

/** However narrow the window, no component takes its tablet or mobile form. */
const DESKTOP_ONLY = { mobile: 0, tablet: 0, desktop: 0 };

/**
 * Gives the design system's components the app's theme and language. The app is in English whatever the
 * system's language: the layout, and with it the numbers in documents, would otherwise run from right to
 * left on a Hebrew system.
 */
export function PlinthProvider({ children }: { children: ReactNode }) {
  return (
    <BreakpointsProvider breakpoints={DESKTOP_ONLY}>
      <MessagesProvider locale="en-US">
        <ThemeProvider theme={tessaryTheme}>{children}</ThemeProvider>
      </MessagesProvider>
    </BreakpointsProvider>
  );
}
