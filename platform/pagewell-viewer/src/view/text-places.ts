import type { PDFPageView } from "pdfjs-dist/web/pdf_viewer.mjs";
import type { Pages } from "./pages.ts";

/** A place in the window, as events of the mouse tell it. */
export interface Spot {
  readonly clientX: number;
  readonly clientY: number;
}

/** A rectangle, or the one around several. */
type Box = Pick<DOMRect, "left" | "right" | "top" | "bottom">;

interface Piece {
  readonly element: Element;
  readonly box: Box;
}

/** Pieces of text that follow each other at the same height. */
interface Line {
  readonly pieces: Piece[];
  box: Box;
}

/** The lines of a page. Those that run up or down it are laid on their side. */
interface Layout {
  readonly lines: readonly Line[];
  readonly isVertical: boolean;
}

/** The layouts that are known, by their pages, until something moves in the window. */
export type Layouts = Map<Element, Layout>;

/** How much farther a line seems beside its ends than above and below it, where its column goes on. */
const SIDEWAYS_WEIGHT = 3;

/**
 * The place in the text that is nearest to a spot in the window: between two letters, or after more than one
 * click the word or the whole line there.
 */
export function textAt(pages: Pages, spot: Spot, clicks: number, layouts: Layouts): Range {
  const shown = movedInto(pages.scroller, spot);
  const { views } = pages.viewer._getVisiblePages() as { views: { view: PDFPageView }[] };
  const page = nearest(views, ({ view }) => distance(view.div.getBoundingClientRect(), shown));
  const piece = pieceAt(shown) ?? (page && nearestPiece(layoutOf(page.view.div, layouts), shown));
  if (!piece) {
    const range = document.createRange();
    range.setStart(page?.view.div ?? pages.scroller, 0);
    return range;
  }
  const letter = letterAt(piece, shown);
  if (clicks < 2) return nearerEnd(segmentAt([piece], letter, "grapheme"), shown);
  const line = writtenLine(piece);
  if (clicks > 2) return rangeIn(line, 0, textOf(line).length);
  return segmentAt(line, textOf(line.slice(0, line.indexOf(piece))).length + letter, "word");
}

function movedInto(scroller: Element, { clientX, clientY }: Spot): Spot {
  const { left, top } = scroller.getBoundingClientRect();
  return {
    clientX: Math.max(left, Math.min(clientX, left + scroller.clientWidth - 1)),
    clientY: Math.max(top, Math.min(clientY, top + scroller.clientHeight - 1)),
  };
}

/** All pieces of text have a direction. Those beside a field, a link or a comment have lost their role. */
export const PIECE = ".textLayer span[dir]";

function pieceAt({ clientX, clientY }: Spot): Element | null | undefined {
  return document.elementFromPoint(clientX, clientY)?.closest(PIECE);
}

/** The nearest line is often a longer one above or below, but tells the column. There, the height counts first. */
function nearestPiece(
  { lines, isVertical }: Layout,
  { clientX, clientY }: Spot,
): Element | undefined {
  const spot = isVertical ? { clientX: clientY, clientY: clientX } : { clientX, clientY };
  const guide = nearest(lines, ({ box }) => {
    const [x, y] = gaps(box, spot);
    return Math.hypot(SIDEWAYS_WEIGHT * x, y);
  });
  if (!guide) return undefined;
  const { left, right } = guide.box;
  const column = lines.filter(({ box }) => box.left < right && box.right > left);
  const line = nearest(column, ({ box }) => {
    const [x, y] = gaps(box, spot);
    // Cells of the same row may differ by a hair.
    return Math.round(y) * 10_000 + x;
  });
  return nearest((line ?? guide).pieces, ({ box }) => distance(box, spot))?.element;
}

function layoutOf(page: Element, layouts: Layouts): Layout {
  const known = layouts.get(page);
  if (known) return known;
  const { pieces, isVertical } = mainText(page);
  const layout = { lines: linesOf(pieces, isVertical), isVertical };
  // The text of a page can come later than the page.
  if (pieces.length > 0) layouts.set(page, layout);
  return layout;
}

/** The text of a page without what runs across it or beside it in another direction, such as a watermark. */
function mainText(page: Element): { pieces: HTMLElement[]; isVertical: boolean } {
  const byTurn = Map.groupBy(page.querySelectorAll<HTMLElement>(PIECE), ({ style }) => {
    // Lines of scanned text are turned a little each.
    return Math.round((Number.parseFloat(style.getPropertyValue("--rotate")) || 0) / 15) * 15;
  });
  const [turn, pieces] = nearest([...byTurn], ([, { length }]) => -length) ?? [0, []];
  const { mainRotation } = page.querySelector<HTMLElement>(".textLayer")?.dataset ?? {};
  return { pieces, isVertical: Math.round((turn + Number(mainRotation ?? 0)) / 90) % 2 !== 0 };
}

function linesOf(pieces: readonly Element[], isVertical: boolean): Line[] {
  const lines: Line[] = [];
  let previous: Box | undefined;
  for (const element of pieces) {
    const { left, right, top, bottom } = element.getBoundingClientRect();
    const box = isVertical
      ? { left: top, right: bottom, top: left, bottom: right }
      : { left, right, top, bottom };
    const line = lines.at(-1);
    if (line && previous && areLevel(previous, box)) {
      line.pieces.push({ element, box });
      line.box = around(line.box, box);
    } else {
      lines.push({ pieces: [{ element, box }], box });
    }
    previous = box;
  }
  return lines;
}

/** Whether the middle of one is as high as some part of the other. */
function areLevel(a: Box, b: Box): boolean {
  const [middleOfA, middleOfB] = [(a.top + a.bottom) / 2, (b.top + b.bottom) / 2];
  return (middleOfA > b.top && middleOfA < b.bottom) || (middleOfB > a.top && middleOfB < a.bottom);
}

function around(a: Box, b: Box): Box {
  return {
    left: Math.min(a.left, b.left),
    right: Math.max(a.right, b.right),
    top: Math.min(a.top, b.top),
    bottom: Math.max(a.bottom, b.bottom),
  };
}

/** The index of a piece's nearest letter. Its halves are compared, as it may be very long. */
function letterAt(piece: Element, spot: Spot): number {
  let [start, end] = [0, piece.textContent.length];
  while (end - start > 1) {
    const middle = Math.floor((start + end) / 2);
    const distanceTo = (from: number, to: number) =>
      distance(rangeIn([piece], from, to).getBoundingClientRect(), spot);
    if (distanceTo(start, middle) <= distanceTo(middle, end)) end = middle;
    else start = middle;
  }
  return start;
}

/** The pieces between two line breaks. A word has several where a ligature is drawn apart. */
function writtenLine(piece: Element): Element[] {
  const lines: Element[][] = [[]];
  for (const each of piece.closest(".textLayer")!.querySelectorAll(`${PIECE}, br`)) {
    if (each.tagName === "BR") lines.push([]);
    else lines.at(-1)!.push(each);
  }
  return lines.find((line) => line.includes(piece))!;
}

function textOf(pieces: readonly Element[]): string {
  return pieces.map(({ textContent }) => textContent).join("");
}

function segmentAt(
  pieces: readonly Element[],
  letter: number,
  granularity: "word" | "grapheme",
): Range {
  const segments = new Intl.Segmenter(undefined, { granularity }).segment(textOf(pieces));
  const { index, segment } = segments.containing(letter) ?? { index: 0, segment: "" };
  return rangeIn(pieces, index, index + segment.length);
}

function nearerEnd(range: Range, spot: Spot): Range {
  const ends = [true, false].map((isStart) => {
    const end = range.cloneRange();
    end.collapse(isStart);
    return end;
  });
  return nearest(ends, (end) => distance(end.getBoundingClientRect(), spot))!;
}

/** A part of some pieces. The text of each is divided where the search has marked something. */
function rangeIn(pieces: readonly Element[], start: number, end: number): Range {
  const range = document.createRange();
  range.selectNodeContents(pieces[0]!);
  let offset = 0;
  for (const text of pieces.flatMap(textNodesOf)) {
    const next = offset + text.length;
    if (start >= offset && start <= next) range.setStart(text, start - offset);
    if (end > offset && end <= next) range.setEnd(text, end - offset);
    offset = next;
  }
  return range;
}

function textNodesOf(piece: Element): Text[] {
  const walker = document.createTreeWalker(piece, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) texts.push(walker.currentNode as Text);
  return texts;
}

function nearest<T>(items: readonly T[], distanceTo: (item: T) => number): T | undefined {
  let [found, shortest]: [T | undefined, number] = [undefined, Infinity];
  for (const item of items) {
    const length = distanceTo(item);
    if (length < shortest) [found, shortest] = [item, length];
  }
  return found;
}

function distance(box: Box, spot: Spot): number {
  return Math.hypot(...gaps(box, spot));
}

/** How far a spot is beside a box, and how far above or below. */
function gaps({ left, right, top, bottom }: Box, { clientX, clientY }: Spot): [number, number] {
  return [
    Math.max(left - clientX, 0, clientX - right),
    Math.max(top - clientY, 0, clientY - bottom),
  ];
}
