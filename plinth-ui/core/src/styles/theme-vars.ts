/** 1 where text runs left to right, -1 where it runs right to left: a factor for horizontal moves. */
export const directionVar = "var(--plinth-direction)";

/** The smallest height and width, in px, that a finger can press on a touch screen. */
export const minTouchTargetVar = "var(--plinth-min-touch-target)";
