/*
 * The same scheme as for the smaller grids, with paths for a square of 20. Some names are also
 * exported by the other icon modules, so the import path decides which drawing a caller gets, and
 * a path can't be moved between modules without changing its grid.
 */
import { Drawing, type IconProps } from "./drawing.tsx";

/* Drawn on a grid of 20 px with lines of 1.5 px and round ends. */

export function CheckmarkCircleIcon(props: IconProps) {
  return (
    <Drawing
      grid={20}
      path="M10 1.75a8.25 8.25 0 1 0 8.25 8.25a8.25 8.25 0 0 0-8.25-8.25zM6.91 9.84l1.92 1.93l4.23-4.89a.75 .75 0 0 1 1.13 .99l-4.75 5.5a.75 .75 0 0 1-1.1 .04l-2.5-2.5a.75 .75 0 0 1 1.07-1.07z"
      {...props}
    />
  );
}

export function SlashCircleIcon(props: IconProps) {
  return (
    <Drawing
      grid={20}
      path="M10 1.75a8.25 8.25 0 1 0 8.25 8.25a8.25 8.25 0 0 0-8.25-8.25zM13.53 7.53l-6 6a.75 .75 0 0 1-1.06-1.06l6-6a.75 .75 0 0 1 1.06 1.06z"
      {...props}
    />
  );
}

/**
 * The dot reaches from y 5.19 to 7.19 and the bar is 1.5 wide, from x 9.25 to 10.75. Both are
 * holes in the disc.
 */
export function InfoCircleIcon(props: IconProps) {
  return (
    <Drawing
      grid={20}
      path="M1.75 10a8.25 8.25 0 1 1 8.25 8.25a8.25 8.25 0 0 1-8.25-8.25zM10 5.19a1 1 0 1 0 1 1a1 1 0 0 0-1-1zM10.75 9.38v4.74a.75 .75 0 0 1-1.5 0v-4.75a.75 .75 0 0 1 1.5 0z"
      {...props}
    />
  );
}

export function WarningTriangleIcon(props: IconProps) {
  return (
    <Drawing
      grid={20}
      path="M11.02 2.65l7.63 13a1.19 1.19 0 0 1-1.02 1.79h-15.25a1.19 1.19 0 0 1-1.03-1.79l7.63-13a1.19 1.19 0 0 1 2.04 0zM10.75 7.5v3.88a.75 .75 0 0 1-1.5 0v-3.88a.75 .75 0 0 1 1.5 0zM10 13.25a1 1 0 1 0 1 1a1 1 0 0 0-1-1z"
      {...props}
    />
  );
}

/**
 * One continuous outline around (10, 10), so that the crossing of the two strokes stays filled.
 */
export function CloseIcon(props: IconProps) {
  return (
    <Drawing
      grid={20}
      path="M11.06 10l4.35-4.34a.75 .75 0 0 0-1.07-1.07l-4.34 4.35l-4.34-4.35a.75 .75 0 0 0-1.07 1.07l4.35 4.34l-4.35 4.34a.75 .75 0 0 0 1.07 1.07l4.34-4.35l4.34 4.35a.75 .75 0 0 0 1.07-1.07z"
      {...props}
    />
  );
}
