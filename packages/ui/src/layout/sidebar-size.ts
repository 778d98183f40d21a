import { useState, useSyncExternalStore } from "react";
import { PANES_MIN_WIDTH_PX } from "./pane-split.ts";

/** The id of the sidebar's element, which the controls that act on it name. */
export const SIDEBAR_ID = "app-sidebar";

/** The narrowest open sidebar. */
export const SIDEBAR_MIN_WIDTH_PX = 200;

/** The widest sidebar, in a window that has room for it. */
export const SIDEBAR_MAX_WIDTH_PX = 480;

const SIDEBAR_DEFAULT_WIDTH_PX = 288;
const SIDEBAR_COLLAPSE_WIDTH_PX = 900;
const STORAGE_KEY = "tessary.sidebar.width";

/** Collapses the sidebar in a narrow window. The person's choice holds until the breakpoint is crossed. */
export function useSidebarCollapse(breakpointPx = SIDEBAR_COLLAPSE_WIDTH_PX) {
  const narrow = useSyncExternalStore(onWindowResize, () => innerWidth < breakpointPx);
  const [state, setState] = useState({ narrow, collapsed: narrow });
  if (state.narrow !== narrow) setState({ narrow, collapsed: narrow });
  const { collapsed } = state;
  return { collapsed, toggle: () => setState({ narrow, collapsed: !collapsed }) };
}

/** The sidebar's remembered width. A narrow window shrinks what is shown, not what is remembered. */
export function useSidebarWidth() {
  const [preferred, setPreferred] = useState(storedWidth);
  const maxWidth = useSidebarMaxWidth();
  return {
    width: clampSidebarWidth(preferred, maxWidth),
    setWidth(next: number) {
      const width = clampSidebarWidth(next);
      setPreferred(width);
      localStorage.setItem(STORAGE_KEY, String(width));
    },
  };
}

/** The widest sidebar that the window has room for, as it is resized. */
export function useSidebarMaxWidth(): number {
  return useSyncExternalStore(onWindowResize, () => sidebarMaxWidth(innerWidth));
}

/** Brings a width into the allowed range, in whole pixels. */
export function clampSidebarWidth(width: number, maxWidth = sidebarMaxWidth(innerWidth)): number {
  return Math.round(Math.min(Math.max(width, SIDEBAR_MIN_WIDTH_PX), maxWidth));
}

function sidebarMaxWidth(windowWidth: number): number {
  const room = windowWidth - PANES_MIN_WIDTH_PX;
  return Math.max(SIDEBAR_MIN_WIDTH_PX, Math.min(SIDEBAR_MAX_WIDTH_PX, room));
}

function onWindowResize(listener: () => void): () => void {
  addEventListener("resize", listener);
  return () => removeEventListener("resize", listener);
}

function storedWidth(): number {
  const width = Number(localStorage.getItem(STORAGE_KEY));
  return width > 0 ? width : SIDEBAR_DEFAULT_WIDTH_PX;
}
