/*
 * Watches the focus of a virtualized list through DOM events and a mutation observer, outside
 * React's rendering. One effect starts two independent helpers on the same element: one restores
 * lost focus during arrow key navigation, the other scrolls once to the first option that gets
 * focus. Both act in an animation frame, and each returns a function that removes its listeners
 * and cancels its pending frame.
 */
import { type RefObject, useEffect } from "react";
import { scrollIntoView } from "../utils/widget-internals.ts";

const ARROWS = new Set(["ArrowLeft", "ArrowRight", "ArrowUp", "ArrowDown"]);

/**
 * A virtualized list takes options out of the page that are scrolled away, and with them the focus.
 * This gives it back while a person goes through the list with the arrow keys, and shows the focused
 * option when the list is entered.
 */
export function useVirtualizedFocus(
  ref: RefObject<HTMLElement | null>,
  isVirtualized: boolean,
): void {
  useEffect(() => {
    const list = ref.current;
    if (!isVirtualized || !list) return;
    const endRepair = repairFocus(list);
    const endReveal = revealOnEntry(list);
    return () => {
      endRepair();
      endReveal();
    };
  }, [ref, isVirtualized]);
}

/**
 * Navigation starts with an arrow key pressed in the list and lasts until the person focuses or
 * presses something outside it. Only in between is focus taken back, so that it isn't stolen from
 * another part of the page.
 */
function repairFocus(list: HTMLElement): () => void {
  const page = list.ownerDocument;
  let isNavigating = false;
  let frame = 0;

  const isFocusInside = () => list.contains(page.activeElement);
  // When the focused element is removed, browsers make the body the active element, or report
  // none.
  const isFocusLost = () =>
    [null, page.body, page.documentElement].includes(page.activeElement as HTMLElement | null);
  // Uses the event's path, which is fixed at dispatch, so an option that is removed while the
  // event is handled still counts as inside.
  const isOutside = (event: Event) =>
    !event.composedPath().some((each) => each instanceof Node && list.contains(each));
  const end = () => {
    isNavigating = false;
  };
  const repair = () => {
    if (isFocusInside()) return;
    // Without `preventScroll` the browser could move the list while the person is navigating. If
    // the option isn't rendered yet nothing happens, and the next change of the list's children
    // tries again.
    if (isFocusLost()) focusedOptionOf(list)?.focus({ preventScroll: true });
    else end();
  };
  // Waits a frame, until the list has rendered its new options.
  const scheduleRepair = () => {
    // Many changes within one frame lead to a single repair.
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(repair);
  };

  const listeners = new AbortController();
  const { signal } = listeners;
  const onPage = { capture: true, signal };
  list.addEventListener(
    "keydown",
    ({ key }) => {
      if (ARROWS.has(key)) isNavigating = true;
    },
    { signal },
  );
  // Once focus is lost, key events go to the body and no longer pass through the list, so the page
  // has to listen for them.
  page.addEventListener(
    "keydown",
    ({ key }) => {
      if (isNavigating && ARROWS.has(key) && isFocusLost()) scheduleRepair();
    },
    onPage,
  );
  page.addEventListener(
    "focusin",
    (event) => {
      if (isOutside(event) && !isFocusInside()) end();
    },
    onPage,
  );
  page.addEventListener(
    "pointerdown",
    (event) => {
      if (isOutside(event)) end();
    },
    onPage,
  );
  // Scrolling swaps the rendered options, which is when the focused one can vanish or come back.
  const observer = new MutationObserver(() => {
    if (isNavigating) scheduleRepair();
  });
  observer.observe(list, { childList: true, subtree: true });
  return () => {
    listeners.abort();
    observer.disconnect();
    cancelAnimationFrame(frame);
  };
}

/** The option that is focused according to the list's state. */
function focusedOptionOf(list: HTMLElement): HTMLElement | null {
  // Prefers the option that can be reached with Tab, and falls back to the one marked as focused.
  return (
    list.querySelector<HTMLElement>('[role="option"][tabindex="0"]') ??
    list.querySelector<HTMLElement>('[role="option"][data-focused="true"]')
  );
}

function revealOnEntry(list: HTMLElement): () => void {
  const listeners = new AbortController();
  let frame = 0;
  const focusedOption = () => {
    const active = list.ownerDocument.activeElement;
    const isOption = active?.getAttribute("role") === "option" && list.contains(active);
    return isOption ? (active as HTMLElement) : null;
  };
  const reveal = () => {
    if (!focusedOption()) return;
    // Reveals only once: after an option has had focus, later focus changes no longer scroll the
    // list. Focus on something other than an option doesn't use this up.
    listeners.abort();
    frame = requestAnimationFrame(() => {
      // Read again, because the focus may have moved or the option may be gone a frame later.
      const option = focusedOption();
      if (option) scrollIntoView(list, option);
    });
  };
  list.addEventListener("focusin", reveal, { signal: listeners.signal });
  // Focus may already be on an option before the listener exists, and then no `focusin` follows.
  reveal();
  return () => {
    listeners.abort();
    cancelAnimationFrame(frame);
  };
}
