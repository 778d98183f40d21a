import type { Rgb } from "../model/colors.ts";
import type { Column } from "../model/sections.ts";
import type { Frame } from "./looks.ts";
import type { OutlineFloat, OutlinePicture } from "./outline.ts";
import type { Line } from "./pdf-line-layout.ts";

// All lengths are in points.

/** A page's size, and the edges of its text area from the top left. */
export interface PageArea extends Column {
  size: readonly [width: number, height: number];
  top: number;
  bottom: number;
  /** The columns that the text fills one after the other. */
  columns: readonly Column[];
}

/**
 * Something that is drawn on a page, with its place from the top left. `ground` is the colour behind a line. Art is a
 * line that fills its place, turned clockwise by some degrees.
 */
export type Mark =
  | { kind: "line"; line: Line; left: number; top: number; ground: Rgb | undefined }
  | { kind: "frame"; frame: Frame; left: number; top: number; width: number; height: number }
  | { kind: "picture"; picture: OutlinePicture; left: number; top: number }
  | {
      kind: "art";
      line: Line;
      angle: number;
      left: number;
      top: number;
      width: number;
      height: number;
    };

/** A page with what is drawn on it, from the back to the front. */
export interface Sheet {
  area: PageArea;
  number: number;
  marks: Mark[];
}

/** What has a place of its own, with the column and the top of the line that it is anchored in. */
export interface AnchoredFloat {
  float: OutlineFloat;
  sheet: Sheet;
  left: number;
  width: number;
  top: number;
}

/** A part of a page. */
export interface Box {
  left: number;
  right: number;
  top: number;
  bottom: number;
}

/** Whether two parts of a page have more than an edge in common. */
export function meets(a: Box, b: Box): boolean {
  const least = 0.5;
  return (
    Math.min(a.right, b.right) - Math.max(a.left, b.left) > least &&
    Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top) > least
  );
}
