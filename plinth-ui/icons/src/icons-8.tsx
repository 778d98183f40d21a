/*
 * Small marks for a square of 8, each a single outline without holes. The caller's props come last
 * and can replace anything set here, even the grid or the path.
 */
import { Drawing, type IconProps } from "./drawing.tsx";

/* Drawn on a grid of 8 px with lines of 1.2 px and round ends. */

export function ChevronDownIcon(props: IconProps) {
  return (
    <Drawing
      grid={8}
      path="M4 4.55l-2.08-2.07a.6 .6 0 0 0-.84 .84l2.5 2.5a.6 .6 0 0 0 .84 0l2.5-2.5a.6 .6 0 0 0-.84-.84z"
      {...props}
    />
  );
}

export function CaretRightIcon(props: IconProps) {
  return (
    <Drawing
      grid={8}
      path="M2.81 1.22l3.4 2.5a.35 .35 0 0 1 0 .56l-3.4 2.5a.35 .35 0 0 1-.56-.28v-5a.35 .35 0 0 1 .56-.28z"
      {...props}
    />
  );
}

export function CloseIcon(props: IconProps) {
  return (
    <Drawing
      grid={8}
      path="M4 3.15l-1.98-1.97a.6 .6 0 0 0-.84 .84l1.97 1.98l-1.97 1.98a.6 .6 0 0 0 .84 .84l1.98-1.97l1.98 1.97a.6 .6 0 0 0 .84-.84l-1.97-1.98l1.97-1.98a.6 .6 0 0 0-.84-.84z"
      {...props}
    />
  );
}
