import type { CSSProperties } from "react";

/** Lets an element move the window, where the page draws the title bar. */
export const DRAG = { WebkitAppRegion: "drag" } as CSSProperties;

/** Keeps a control inside such an element pressable. */
export const NO_DRAG = { WebkitAppRegion: "no-drag" } as CSSProperties;
