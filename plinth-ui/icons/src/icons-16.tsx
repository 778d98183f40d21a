/*
 * Each component hands one path and the grid of 16 to the shared drawing, then spreads the
 * caller's props over them. The grid only sets the viewBox: without a `size` the icon is as large
 * as the text around it. Paths are filled by the even-odd rule, so an outline inside another cuts
 * a hole and overlapping shapes cancel out.
 */
import { Drawing, type IconProps } from "./drawing.tsx";

/* Drawn on a grid of 16 px with lines of 1.3 px and round ends. */

export function CheckmarkCircleIcon(props: IconProps) {
  return (
    <Drawing
      grid={16}
      path="M8 1.25a6.75 6.75 0 1 0 6.75 6.75a6.75 6.75 0 0 0-6.75-6.75zM5.56 7.84l1.51 1.51l3.34-3.87a.65 .65 0 0 1 .98 .84l-3.8 4.4a.65 .65 0 0 1-.95 .04l-2-2a.65 .65 0 0 1 .92-.92z"
      {...props}
    />
  );
}

/**
 * The bar runs from about (5.6, 10.4) to (10.4, 5.6) and is cut out of the disc, so the background
 * shows through it.
 */
export function SlashCircleIcon(props: IconProps) {
  return (
    <Drawing
      grid={16}
      path="M8 1.25a6.75 6.75 0 1 0 6.75 6.75a6.75 6.75 0 0 0-6.75-6.75zM6.06 10.86l4.8-4.8a.65 .65 0 0 0-.92-.92l-4.8 4.8a.65 .65 0 0 0 .92 .92z"
      {...props}
    />
  );
}

export function ExclamationCircleIcon(props: IconProps) {
  return (
    <Drawing
      grid={16}
      path="M1.25 8a6.75 6.75 0 1 1 6.75 6.75a6.75 6.75 0 0 1-6.75-6.75zM8.65 4.6v4a.65 .65 0 0 1-1.3 0v-4a.65 .65 0 0 1 1.3 0zM7.2 11.1a.8 .8 0 1 1 .8 .8a.8 .8 0 0 1-.8-.8z"
      {...props}
    />
  );
}

/**
 * The exclamation mark turned over: the dot is centred at y 4.95 and the bar runs below it, from
 * 7.5 to 11.3 before its round ends.
 */
export function InfoCircleIcon(props: IconProps) {
  return (
    <Drawing
      grid={16}
      path="M1.25 8a6.75 6.75 0 1 1 6.75 6.75a6.75 6.75 0 0 1-6.75-6.75zM7.2 4.95a.8 .8 0 1 1 .8 .8a.8 .8 0 0 1-.8-.8zM8.65 7.5v3.8a.65 .65 0 0 1-1.3 0v-3.8a.65 .65 0 0 1 1.3 0z"
      {...props}
    />
  );
}

/**
 * The pencil is drawn as two pieces that stop about 1 px short of the slash on either side. Pieces
 * that reached under the slash would leave holes where they overlap it.
 */
export function PencilSlashIcon(props: IconProps) {
  return (
    <Drawing
      grid={16}
      path="M2.86 1.94l11.2 11.2a.65 .65 0 0 1-.92 .92l-11.2-11.2a.65 .65 0 0 1 .92-.92zM12.36 4.97l-2.53 2.53l.92 .92l2.56-2.56a.65 .65 0 0 0 .05-.05a2.01 2.01 0 0 0-.16-3.01a2.01 2.01 0 0 0-3.01-.16a.65 .65 0 0 0-.05 .05l-2.56 2.56l.92 .92l2.53-2.53a.84 .84 0 0 1 1.25 .08a.84 .84 0 0 1 .08 1.25zM2.89 9.94l2.36-2.36l.92 .92l-2.23 2.23l-.45 1.78l1.78-.45l2.23-2.23l.92 .92l-2.36 2.36a.65 .65 0 0 1-.3 .17l-3 .75a.65 .65 0 0 1-.79-.79l.75-3a.65 .65 0 0 1 .17-.3z"
      {...props}
    />
  );
}

export function WarningTriangleIcon(props: IconProps) {
  return (
    <Drawing
      grid={16}
      path="M8.82 2.12l6.1 10.4a.95 .95 0 0 1-.82 1.43h-12.2a.95 .95 0 0 1-.82-1.43l6.1-10.4a.95 .95 0 0 1 1.64 0zM8.65 6v3.1a.65 .65 0 0 1-1.3 0v-3.1a.65 .65 0 0 1 1.3 0zM7.2 11.4a.8 .8 0 1 1 .8 .8a.8 .8 0 0 1-.8-.8z"
      {...props}
    />
  );
}

/**
 * The cross is a single outline with twelve corners around the centre (8, 8). Two crossing bars
 * would leave a hole in the middle under the even-odd rule.
 */
export function CloseIcon(props: IconProps) {
  return (
    <Drawing
      grid={16}
      path="M8 7.08l-3.44-3.44a.65 .65 0 0 0-.92 .92l3.44 3.44l-3.44 3.44a.65 .65 0 0 0 .92 .92l3.44-3.44l3.44 3.44a.65 .65 0 0 0 .92-.92l-3.44-3.44l3.44-3.44a.65 .65 0 0 0-.92-.92z"
      {...props}
    />
  );
}
