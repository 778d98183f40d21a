import type { Pages } from "./pages.ts";
import { type Layouts, type Spot, textAt } from "./text-places.ts";

/** So near to an edge of the view, the mouse scrolls it while selecting. */
const SCROLLING_EDGE_PX = 20;

/** A click whose mouse moves no farther scrolls nothing. */
const CLICK_TREMOR_PX = 3;

/**
 * Selects the text between the nearest places of where the mouse is pressed and where it is moved. The browser can't,
 * as the pieces of a page's text are positioned one by one, and it finds none of them from a blank.
 */
export function selectTextByMouse(pages: Pages): void {
  const { scroller } = pages;
  let press = new AbortController();
  let pointerId: number | undefined;
  scroller.addEventListener("pointerdown", (event) => (pointerId = event.pointerId));
  const end = () => {
    press.abort();
    pointerId = undefined;
  };
  for (const type of ["pointerup", "pointercancel"]) addEventListener(type, end);
  // The release may go to a menu or another frame.
  addEventListener("pointermove", ({ buttons }) => buttons || end());
  const onPress = (event: MouseEvent) => {
    // A finger has already been lifted.
    if (pointerId === undefined || event.button !== 0 || !isOnText(pages, event)) return;
    event.preventDefault();
    // The selection follows the mouse also beside the frame.
    scroller.setPointerCapture(pointerId);
    const target = event.target as Element;
    const options = { preventScroll: true, focusVisible: false };
    target.closest<HTMLElement>("[tabindex]")?.focus(options);
    press.abort();
    press = new AbortController();
    followMouse(pages, event, press.signal);
  };
  scroller.addEventListener("mousedown", onPress);
}

/** Whether a press is in or beside a page's text, and not on a button, a field or a scroll bar. */
function isOnText({ scroller }: Pages, { target, offsetX, offsetY }: MouseEvent): boolean {
  const element = target as Element;
  if (element === scroller && (offsetX >= scroller.clientWidth || offsetY >= scroller.clientHeight))
    return false;
  return (
    !element.closest("button") &&
    Boolean(element.closest(".textLayer") ?? element.querySelector(".textLayer"))
  );
}

function followMouse(pages: Pages, press: MouseEvent, signal: AbortSignal): void {
  const selection = document.getSelection()!;
  const layouts: Layouts = new Map();
  let spot: Spot = press;
  // A range keeps its place when the page is drawn anew.
  const start = textAt(pages, spot, press.detail, layouts);
  if (press.shiftKey && selection.anchorNode) {
    start.setStart(selection.anchorNode, selection.anchorOffset);
    start.collapse(true);
  }
  const extend = () => {
    const end = textAt(pages, spot, press.detail, layouts);
    if (end.compareBoundaryPoints(Range.START_TO_START, start) < 0) {
      const { startContainer, startOffset } = end;
      selection.setBaseAndExtent(start.endContainer, start.endOffset, startContainer, startOffset);
    } else {
      const { endContainer, endOffset } = end;
      selection.setBaseAndExtent(start.startContainer, start.startOffset, endContainer, endOffset);
    }
  };
  extend();
  // The browser tells of this only later. If the mouse has moved on by then, pdf.js takes a selection that begins in
  // the same piece as the last one for that, and neither highlights it nor shows its buttons beside it.
  document.dispatchEvent(new Event("selectionchange"));
  const onMove = (move: MouseEvent) => {
    spot = move;
    extend();
  };
  addEventListener("mousemove", onMove, { signal });
  const onScroll = () => {
    layouts.clear();
    extend();
  };
  pages.scroller.addEventListener("scroll", onScroll, { signal });
  const hasMoved = () =>
    Math.hypot(spot.clientX - press.clientX, spot.clientY - press.clientY) > CLICK_TREMOR_PX;
  const scroll = () => {
    if (signal.aborted) return;
    if (hasMoved()) scrollTowards(pages.scroller, spot);
    requestAnimationFrame(scroll);
  };
  requestAnimationFrame(scroll);
}

/** The farther the mouse is beyond an edge, the faster. */
function scrollTowards(scroller: Element, { clientX, clientY }: Spot): void {
  const { left, top } = scroller.getBoundingClientRect();
  const beyond = (place: number, length: number) =>
    Math.min(place - SCROLLING_EDGE_PX, 0) + Math.max(place + SCROLLING_EDGE_PX - length, 0);
  scroller.scrollBy({
    left: beyond(clientX - left, scroller.clientWidth),
    top: beyond(clientY - top, scroller.clientHeight),
    behavior: "instant",
  });
}
