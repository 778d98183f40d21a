import { turnedSize } from "../model/drawings.ts";
import type { Position } from "../model/placement.ts";
import { heightOf, type Measures, stackedLines } from "./pdf-blocks.ts";
import type { Line } from "./pdf-line-layout.ts";
import type { AnchoredFloat, Mark, PageArea } from "./pdf-sheets.ts";

// All lengths are in points.

/** One direction of a page, with the text area and the anchor on it. */
interface Axis {
  length: number;
  area: [start: number, end: number];
  anchor: [start: number, end: number];
  /** Whether the binding is where it begins. */
  isBoundAtStart: boolean;
}

/** Draws something at its own place on a page. */
export function floatMarks(own: AnchoredFloat, page: PageArea, measures: Measures): Mark[] {
  const { picture, place, frame, angle, members } = own.float;
  const { box, lines, start } = placedFloat(own, page, measures);
  const { left, top } = box;
  const area = { left, top, width: box.right - left, height: box.bottom - top };
  if (members)
    return members.flatMap((float) => floatMarks({ ...own, ...area, float }, page, measures));
  if (angle !== undefined) return lines.map((line) => ({ kind: "art", line, angle, ...area }));
  const marks: Mark[] = picture ? [{ kind: "picture", picture, left, top }] : [];
  if (frame) marks.push({ kind: "frame", frame, ...area });
  let y = top + place.inset[1];
  for (const line of lines) {
    const at = { left: left + place.inset[0] - start, top: y + line.before };
    marks.push({ kind: "line", line, ...at, ground: frame?.fill });
    y += heightOf(line);
  }
  return marks;
}

/** The part of a page that something takes, which has a place of its own, and its text. `area` is the page's text area. */
export function placedFloat(
  { float: { blocks, place, angle, picture }, sheet, left, width, top }: AnchoredFloat,
  area: PageArea,
  measures: Measures,
) {
  const [insetX, insetY] = place.inset;
  const lines = stackedLines(
    blocks,
    angle === undefined ? (place.width ?? width) - 2 * insetX : Number.MAX_SAFE_INTEGER,
    measures,
  );
  const [textStart, textEnd] = edgesOf(lines);
  // Without a width of its own, a frame is as wide as its text.
  const start = place.width ? 0 : textStart;
  const ownWidth = place.width ?? textEnd - textStart;
  const textHeight = lines.reduce((sum, line) => sum + heightOf(line), 2 * insetY);
  const ownHeight = Math.max(place.height ?? 0, lines.length > 0 ? textHeight : 0);
  const x = startOf(place.x, ownWidth, {
    length: area.size[0],
    area: [area.left, area.left + area.width],
    anchor: [left, left + width],
    isBoundAtStart: sheet.number % 2 === 1,
  });
  const stated = startOf(place.y, place.height ?? textHeight, {
    length: area.size[1],
    area: [area.top, area.bottom],
    anchor: [top, area.bottom],
    isBoundAtStart: true,
  });
  // Text must not end below the page.
  const y = lines.length > 0 ? Math.max(0, Math.min(stated, area.size[1] - textHeight)) : stated;
  // A picture is turned around its middle.
  const room = turnedSize({ width: ownWidth, height: ownHeight }, picture?.turn ?? 0);
  const [moreX, moreY] = [(room.width - ownWidth) / 2, (room.height - ownHeight) / 2];
  return {
    box: {
      left: x - moreX,
      right: x + ownWidth + moreX,
      top: y - moreY,
      bottom: y + ownHeight + moreY,
    },
    lines,
    start,
    textHeight,
  };
}

function startOf({ from, offset, align }: Position, size: number, axis: Axis): number {
  const { length, area, anchor, isBoundAtStart } = axis;
  const [start, end] = {
    page: [0, length],
    area,
    before: [0, area[0]],
    after: [area[1], length],
    anchor,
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
