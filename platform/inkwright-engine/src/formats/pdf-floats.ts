import type { Position } from "../model/placement.ts";
import { heightOf, type Measures, stackedLines } from "./pdf-blocks.ts";
import type { AnchoredFloat, Mark, PageArea } from "./pdf-flow.ts";
import type { Line } from "./pdf-lines.ts";

// All lengths are in points.

/** One direction of a page, with the text area and the anchor on it. */
interface Axis {
  length: number;
  areaStart: number;
  areaEnd: number;
  anchor: number;
  /** Whether the binding is where it begins. */
  isBoundAtStart: boolean;
}

/** Draws something at its own place on a page, whose number decides on which side the binding is. */
export function floatMarks(
  { float: { blocks, picture, place }, anchor }: AnchoredFloat,
  area: PageArea,
  pageNumber: number,
  measures: Measures,
): Mark[] {
  const [insetX, insetY] = place.inset;
  const lines = stackedLines(blocks, (place.width ?? area.width) - 2 * insetX, measures);
  const [textStart, textEnd] = edgesOf(lines);
  // Without a width of its own, a frame is as wide as its text.
  const start = place.width ? 0 : textStart;
  const width = place.width ?? textEnd - textStart;
  const textHeight = lines.reduce((sum, line) => sum + heightOf(line), 0);
  const isBoundAtStart = pageNumber % 2 === 1;
  const left = startOf(place.x, width, {
    length: area.size[0],
    areaStart: area.left,
    areaEnd: area.left + area.width,
    anchor: area.left,
    isBoundAtStart,
  });
  const top = startOf(place.y, place.height ?? textHeight + 2 * insetY, {
    length: area.size[1],
    areaStart: area.top,
    areaEnd: area.bottom,
    anchor,
    isBoundAtStart: true,
  });
  const marks: Mark[] = picture ? [{ kind: "picture", picture, left, top }] : [];
  let y = top + insetY;
  for (const line of lines) {
    const place = { left: left + insetX - start, top: y + line.before };
    marks.push({ kind: "line", line, ...place, ground: undefined });
    y += heightOf(line);
  }
  return marks;
}

function startOf({ from, offset, align }: Position, size: number, axis: Axis): number {
  const { length, areaStart, areaEnd, anchor, isBoundAtStart } = axis;
  const [start, end] = {
    page: [0, length],
    area: [areaStart, areaEnd],
    before: [0, areaStart],
    after: [areaEnd, length],
    anchor: [anchor, areaEnd],
  }[from] as [number, number];
  switch (align) {
    case undefined:
      return start + offset;
    case "center":
      return (start + end - size) / 2;
    case "start":
      return start;
    case "end":
      return end - size;
    default:
      return (align === "inside") === isBoundAtStart ? start : end - size;
  }
}

/** Where the text of lines begins and ends. */
function edgesOf(lines: readonly Line[]): [start: number, end: number] {
  let [start, end] = [Number.POSITIVE_INFINITY, 0];
  for (const { x, width } of lines.flatMap(({ pieces }) => pieces)) {
    start = Math.min(start, x);
    end = Math.max(end, x + width);
  }
  return [Math.min(start, end), end];
}
