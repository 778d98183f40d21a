import { Drawing, type IconProps } from "./drawing.tsx";

/* Drawn on a grid of 12 px with lines of 1.5 px and round ends. */

export function CheckmarkIcon(props: IconProps) {
  return (
    <Drawing
      grid={12}
      path="M4.87 7.71l-1.84-1.84a.75 .75 0 0 0-1.06 1.06l2.4 2.4a.75 .75 0 0 0 1.09-.03l4.6-5.2a.75 .75 0 0 0-1.12-1z"
      {...props}
    />
  );
}
