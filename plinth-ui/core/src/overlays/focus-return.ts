import { type RefObject, useCallback, useLayoutEffect, useRef, useState } from "react";
import { focusSafely } from "../utils/widget-internals.ts";

/** Maps each overlay's root element to the elements that opened it, the latest first. */
const openersByOverlay = new WeakMap<Element, readonly HTMLElement[]>();

/**
 * Tells which element is to have the focus after an overlay: the one that opened it or, if that went away
 * meanwhile, the one before it. A dialog that an item of a menu opened leads back to the menu's button.
 * The answer is false while the focus is outside the page's frame, where it has to stay: it is given back
 * when the frame has it again.
 *
 * An overlay that goes with an animation gives the focus back as soon as it starts to, so that a person
 * at the keyboard doesn't wait, and takes it again if it comes back.
 */
export function useFocusReturn(
  overlayRef: RefObject<HTMLElement | null>,
  { isExiting, isDisabled }: { isExiting: boolean; isDisabled: boolean },
): () => HTMLElement | null | false {
  // Read while rendering: once the overlay is there, a part of it may have the focus already.
  const [openers] = useState(readOpeners);
  const findOpener = useCallback(
    () => document.hasFocus() && (openers.find(canHaveFocus) ?? null),
    [openers],
  );
  const focusedInside = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    const overlay = overlayRef.current;
    if (!overlay) return;
    openersByOverlay.set(overlay, openers);
    const focused = readFocusedElement();
    if (isDisabled) return;
    if (!isExiting) {
      if (focusedInside.current) focusSafely(focusedInside.current);
      focusedInside.current = null;
    } else if (overlay.contains(focused)) {
      focusedInside.current = focused;
      const opener = findOpener();
      if (opener) focusSafely(opener);
    }
  }, [overlayRef, isExiting, isDisabled, openers, findOpener]);
  useLayoutEffect(() => {
    const overlay = overlayRef.current;
    if (isDisabled) return;
    // When overlays within overlays close at once, the widget library gives the focus to none.
    const returnFocus = () => {
      const isFocusLost = !overlay?.isConnected && !readFocusedElement();
      const opener = isFocusLost && findOpener();
      if (opener) opener.focus();
    };
    return () =>
      afterNextFrame(() => {
        if (document.hasFocus()) returnFocus();
        else window.addEventListener("focus", returnFocus, { once: true });
      });
  }, [overlayRef, isDisabled, findOpener]);
  return findOpener;
}

/** Runs the work once everything that waits for the next frame has run. */
function afterNextFrame(work: () => void): void {
  requestAnimationFrame(() => setTimeout(work));
}

function readOpeners(): readonly HTMLElement[] {
  const opener = readFocusedElement();
  const overlay = opener?.closest(".PlinthUI-Portal");
  return opener ? [opener, ...((overlay && openersByOverlay.get(overlay)) ?? [])] : [];
}

/** Whether a previously focused element is still focusable. */
function canHaveFocus(element: HTMLElement): boolean {
  return element.isConnected && !element.matches(":disabled, [inert], [inert] *");
}

function readFocusedElement(): HTMLElement | null {
  const element = typeof document === "undefined" ? null : document.activeElement;
  return element instanceof HTMLElement && element !== document.body ? element : null;
}
