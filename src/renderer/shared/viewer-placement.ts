import { desktop } from "./desktop.ts";
import { createStore, derive } from "./store.ts";

// A viewer view is drawn above the page and would hide the toasts. They are placed beside it where there
// is room; where there is none, the view gives up their strip of its height while they are shown.

/** A rectangle in the page's pixels. */
interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

const TOAST_GAP_PX = 8;

/** Where the layout wants each shown viewer view, by slot. */
const wantedBounds = createStore<ReadonlyMap<number, Bounds>>(new Map());

const toastBox = createStore<DOMRectReadOnly | null>(null);

/** The left edge of the leftmost viewer view on screen. */
export const viewersLeftEdge = derive([wantedBounds], (slots) =>
  slots.size === 0 ? undefined : Math.min(...[...slots.values()].map(({ x }) => x)),
);

/** Places a slot's viewer view clear of the toasts, or hides it with null. Failures are ignored. */
export function setViewerBounds(slot: number, bounds: Bounds | null): void {
  const slots = new Map(wantedBounds.get());
  if (bounds) slots.set(slot, bounds);
  else slots.delete(slot);
  wantedBounds.set(slots);
  send(slot, bounds && clearOf(toastBox.get(), bounds));
}

/** Notes where the toasts are, and moves the views whose room has changed by that. */
export function setToastBox(box: DOMRectReadOnly | null): void {
  const previous = toastBox.get();
  toastBox.set(box);
  for (const [slot, bounds] of wantedBounds.get()) {
    const cleared = clearOf(box, bounds);
    const before = clearOf(previous, bounds);
    if (cleared.y !== before.y || cleared.height !== before.height) send(slot, cleared);
  }
}

function clearOf(toasts: DOMRectReadOnly | null, view: Bounds): Bounds {
  if (!toasts || toasts.right <= view.x || toasts.left >= view.x + view.width) return view;
  const bottom = view.y + view.height;
  const above = Math.min(view.height, Math.floor(toasts.top - TOAST_GAP_PX - view.y));
  const below = Math.min(view.height, Math.floor(bottom - toasts.bottom - TOAST_GAP_PX));
  // The toasts are high when they have been lifted above the floating chat.
  if (below > Math.max(above, 0)) return { ...view, y: bottom - below, height: below };
  return { ...view, height: Math.max(1, above) };
}

function send(slot: number, bounds: Bounds | null): void {
  desktop()
    .setViewerBounds(slot, bounds)
    .catch(() => {});
}
