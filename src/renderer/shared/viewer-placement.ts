import { desktop } from "./desktop.ts";
import { createStore, derive } from "./store.ts";

// A viewer view is drawn above the page and would hide the toasts. They are placed beside it where there
// is room; where there is none, they show through an opening in it.

/** A rectangle in the page's pixels. */
interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Where each shown viewer view is, by slot. */
const viewerBounds = createStore<ReadonlyMap<number, Bounds>>(new Map());

/** The left edge of the leftmost viewer view on screen. */
export const viewersLeftEdge = derive([viewerBounds], (slots) =>
  slots.size === 0 ? undefined : Math.min(...[...slots.values()].map(({ x }) => x)),
);

/** Places a slot's viewer view, or hides it with null. Failures are ignored. */
export function setViewerBounds(slot: number, bounds: Bounds | null): void {
  const slots = new Map(viewerBounds.get());
  if (bounds) slots.set(slot, bounds);
  else slots.delete(slot);
  viewerBounds.set(slots);
  desktop()
    .setViewerBounds(slot, bounds)
    .catch(() => {});
}

/** The opening that the views have, as text. */
const viewerOpening = createStore("null");

/** Opens the views where the toasts are. Failures are ignored. */
export function setToastBox(box: DOMRectReadOnly | null): void {
  const isSeen = box !== null && box.width > 0 && box.height > 0;
  const opening = isSeen ? { x: box.x, y: box.y, width: box.width, height: box.height } : null;
  const key = JSON.stringify(opening);
  if (key === viewerOpening.get()) return;
  viewerOpening.set(key);
  desktop()
    .setViewerOpening(opening)
    .catch(() => {});
}
