import type { Breakpoints } from "@kyr/tokens/breakpoints.ts";
import { useCallback, useContext, useSyncExternalStore } from "react";
import type { Device } from "../styles/atomic-vocabulary.ts";
import { BreakpointsContext } from "./breakpoints-provider.tsx";

/**
 * The device class of the window that an element is in, or of the page's own window. The component
 * renders again when resizing the window changes it.
 */
export function useDevice(element?: Element | null): Device {
  const breakpoints = useContext(BreakpointsContext);
  const view =
    element?.ownerDocument.defaultView ?? (typeof window === "undefined" ? null : window);
  const subscribe = useCallback(
    (listener: () => void) => {
      view?.addEventListener("resize", listener);
      return () => view?.removeEventListener("resize", listener);
    },
    [view],
  );
  return useSyncExternalStore(
    subscribe,
    () => deviceOf(view, breakpoints),
    () => "desktop" as const,
  );
}

function deviceOf(view: Window | null, breakpoints: Breakpoints): Device {
  const isAtLeast = (width: number) =>
    view === null || view.matchMedia(`screen and (min-width: ${width}px)`).matches;
  if (isAtLeast(breakpoints.desktop)) return "desktop";
  return isAtLeast(breakpoints.tablet) ? "tablet" : "mobile";
}
