import { useCallback, useSyncExternalStore } from "react";

/** The person's operating system preferences. */
export interface SystemPreferences {
  readonly colorScheme: "light" | "dark";
  readonly reducedMotion: boolean;
  readonly highContrast: boolean;
  /** Whether the person prefers reduced transparency. */
  readonly transparency: boolean;
}

/** The preferences as they are now; the component renders again when one changes. */
export function useSystemPreferences(): SystemPreferences {
  return {
    colorScheme: useMediaQuery("(prefers-color-scheme: dark)") ? "dark" : "light",
    reducedMotion: useMediaQuery("(prefers-reduced-motion: reduce)"),
    highContrast: useMediaQuery("(prefers-contrast: more)"),
    transparency: useMediaQuery("(prefers-reduced-transparency: reduce)"),
  };
}

function useMediaQuery(query: string): boolean {
  const subscribe = useCallback(
    (listener: () => void) => {
      const list = window.matchMedia(query);
      list.addEventListener("change", listener);
      return () => list.removeEventListener("change", listener);
    },
    [query],
  );
  return useSyncExternalStore(
    subscribe,
    () => window.matchMedia(query).matches,
    () => false,
  );
}
