import { type RefObject, useEffect } from "react";

/**
 * Lets the focus leave the page's frame for the document around it, and puts it back in its place when
 * the frame has it again. A frame without the focus has no active element, which the focus scope of a
 * modal or popover takes for a loss inside the page: it would fetch the focus back in the next frame.
 */
export function useFocusBeyondFrame(surfaceRef: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    let last: HTMLElement | undefined;
    const listeners = new AbortController();
    const { signal } = listeners;
    const on = (type: string, listener: (event: Event) => void, capture = false) =>
      window.addEventListener(type, listener, { capture, signal });
    const noteLast = ({ target }: Event) => {
      if (!(target instanceof HTMLElement)) return;
      last = surfaceRef.current?.contains(target) ? target : undefined;
    };
    on("focusout", noteLast, true);
    on("blur", () => {
      const surface = surfaceRef.current;
      if (!surface) return;
      // The focus scope has asked for the same animation frame, and its callback runs first. It finds
      // nothing in the surface that can take the focus.
      surface.inert = true;
      requestAnimationFrame(() => {
        surface.inert = false;
      });
    });
    on("focus", () => {
      // It may be back before the next frame.
      if (surfaceRef.current) surfaceRef.current.inert = false;
      if (document.activeElement === document.body) last?.focus();
    });
    return () => listeners.abort();
  }, [surfaceRef]);
}
