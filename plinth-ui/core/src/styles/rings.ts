import { themeTokenVars } from "@kyr/tokens/token-contract.ts";
import type { StyleRule } from "@vanilla-extract/css";
import type { Look } from "./style-toolkit.ts";

const { focused } = themeTokenVars.color;

/** A line inside the edge that takes no room, as a box shadow. */
export function insetRing(width: number, color: string): string {
  return `inset 0 0 0 ${width}px ${color}`;
}

const line = insetRing(2, focused.default);

/** The ring of a focused control. Contrast themes drop shadows, and show the outline instead. */
export const focusRing = {
  boxShadow: line,
  outline: "2px solid transparent",
  outlineOffset: -2,
} as const satisfies StyleRule;

/** Visible on every background, even one in the focus colour. */
export const doubleFocusRing = {
  ...focusRing,
  boxShadow: `${line}, ${insetRing(3, focused.inset)}`,
} as const satisfies StyleRule;

/** The same as an outline: inside the edge, or at a distance around it. */
export function focusOutline(outlineOffset: "-2" | "-1" | "2"): Look {
  return {
    atomic: {
      outlineWidth: "2",
      outlineStyle: "solid",
      outlineOffset,
      outlineColor: "focused.default",
    },
  };
}

/** The line around what opens a popover, while it is pointed at or open. */
export const popoverOutline = {
  atomic: {
    outlineWidth: "1",
    outlineStyle: "solid",
    outlineOffset: "-1",
    outlineColor: "border.medium",
  },
} as const satisfies Look;
