import { type RefObject, useEffect } from "react";
import { getScrollParent, isScrollable } from "../utils/widget-internals.ts";

/** How near to an edge, in px, a drag begins to scroll. */
const EDGE_ZONE = 48;
/** The distance scrolled per frame, in px, while the pointer is at the very edge. */
const MAX_SPEED = 12;
/** The least time, in ms, between two changes of speed. */
const CHANGE_INTERVAL = 50;

interface DragAutoScrollOptions {
  /** The list; the scrolling element may be one of its ancestors. */
  readonly ref: RefObject<Element | null>;
  readonly isDisabled?: boolean;
}

/** Scrolls a list while something is dragged near one of its edges. */
export function useDragAutoScroll({ ref, isDisabled = false }: DragAutoScrollOptions): void {
  useEffect(() => {
    const list = ref.current;
    if (isDisabled || !list) return;
    return scrollAtEdges(isScrollable(list) ? list : getScrollParent(list));
  }, [ref, isDisabled]);
}

/**
 * How fast to scroll, in px a frame, with the pointer at a position along a side of the given length.
 * Negative towards its start.
 */
export function edgeSpeed(position: number, length: number): number {
  if (position < EDGE_ZONE) return -MAX_SPEED * (1 - position / EDGE_ZONE);
  const left = length - position;
  return left < EDGE_ZONE ? MAX_SPEED * (1 - left / EDGE_ZONE) : 0;
}

function scrollAtEdges(element: Element): () => void {
  const { overflowX, overflowY } = getComputedStyle(element);
  const [scrollsX, scrollsY] = [overflowX, overflowY].map((each) => /auto|scroll/.test(each));
  const entered = new Set<EventTarget | null>();
  let velocity = { x: 0, y: 0 };
  let changedAt = Number.NEGATIVE_INFINITY;
  let frame = 0;

  const scroll = () => {
    if (scrollsX && velocity.x !== 0) element.scrollLeft += velocity.x;
    if (scrollsY && velocity.y !== 0) element.scrollTop += velocity.y;
    frame = requestAnimationFrame(scroll);
  };
  const stop = () => {
    entered.clear();
    velocity = { x: 0, y: 0 };
    cancelAnimationFrame(frame);
    frame = 0;
  };
  const follow = (event: DragEvent) => {
    event.preventDefault();
    const now = performance.now();
    if (now - changedAt < CHANGE_INTERVAL) return;
    const { left, top, width, height } = element.getBoundingClientRect();
    const x = edgeSpeed(event.clientX - left, width);
    const y = edgeSpeed(event.clientY - top, height);
    if (x === velocity.x && y === velocity.y) return;
    velocity = { x, y };
    changedAt = now;
    if ((x !== 0 || y !== 0) && frame === 0) frame = requestAnimationFrame(scroll);
  };
  const leave = ({ target }: DragEvent) => {
    entered.delete(target);
    // An element that leaves the page gets no dragleave event.
    for (const each of entered) if (!element.contains(each as Node)) entered.delete(each);
    if (entered.size === 0) stop();
  };

  const listeners = new AbortController();
  // Capture phase, because the list's own handlers stop these events from propagating.
  const options = { capture: true, signal: listeners.signal };
  const on = (type: string, listener: (event: DragEvent) => void, target: EventTarget = element) =>
    target.addEventListener(type, listener as EventListener, options);
  on("dragover", follow);
  on("dragenter", ({ target }) => entered.add(target));
  on("dragleave", leave);
  on("drop", stop);
  on("dragend", stop, element.ownerDocument);
  return () => {
    listeners.abort();
    stop();
  };
}
