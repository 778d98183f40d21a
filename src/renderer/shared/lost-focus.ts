/** How many places the focus can go back to. */
const REMEMBERED_PLACES = 20;

/**
 * Gives the focus a place when the element that had it disappears: where it was last, if that is still there, or else
 * in the main area. What disappears from the main area, such as a screen that gives way to another, leaves the focus
 * there. Otherwise whoever uses no mouse would have to start from the top of the window. Returns the function that
 * stops it.
 */
export function followLostFocus(): () => void {
  /**
   * The elements that had the focus, the last one at the end. The references are weak, because a removed element
   * keeps the whole screen around it in memory.
   */
  let places: WeakRef<HTMLElement>[] = [];
  /** Whether the focus was last in the main area. */
  let wasInMain = false;
  let frame: number | undefined;

  function noteFocus({ target }: FocusEvent): void {
    if (!(target instanceof HTMLElement)) return;
    // What is typed in a document that disappears must not go on in the chat, which had the focus before.
    const regions = document.querySelectorAll<HTMLElement>('[tabindex="-1"]');
    const latest = [...regions].filter((region) => region !== target && region.contains(target));
    latest.push(target);
    const earlier = remembered().filter((place) => !latest.includes(place));
    places = [...earlier, ...latest].slice(-REMEMBERED_PLACES).map((place) => new WeakRef(place));
    wasInMain = target.closest("main") !== null;
  }

  function remembered(): HTMLElement[] {
    return places.map((place) => place.deref()).filter((place) => place !== undefined);
  }

  /** Whoever removes an element may move its focus by the next frame, as dialogs do. */
  function lookSoon(): void {
    if (frame !== undefined || document.activeElement !== document.body) return;
    frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => {
        frame = undefined;
        if (isLost()) restore();
      });
    });
  }

  /** Somebody who leaves an element that is still there wants no other. */
  function isLost(): boolean {
    const last = places.at(-1);
    const { activeElement, body } = document;
    const isThere = !last || last.deref()?.checkVisibility();
    return document.hasFocus() && activeElement === body && !isThere;
  }

  function restore(): void {
    const controls = document.querySelectorAll<HTMLElement>("main :is(textarea, button)");
    const inArea = remembered().filter((place) => !wasInMain || place.closest("main"));
    for (const place of [...inArea.toReversed(), ...controls]) {
      place.focus({ preventScroll: true });
      if (document.activeElement === place) return;
    }
  }

  const removals = new MutationObserver(lookSoon);
  removals.observe(document.body, { childList: true, subtree: true });
  document.addEventListener("focusin", noteFocus);
  document.addEventListener("focusout", lookSoon);
  return () => {
    removals.disconnect();
    document.removeEventListener("focusin", noteFocus);
    document.removeEventListener("focusout", lookSoon);
    if (frame !== undefined) cancelAnimationFrame(frame);
  };
}
