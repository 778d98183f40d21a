/**
 * Guards something that can appear at any moment, such as a question of the agent, so that no press
 * that was meant for what was there before answers it. It takes presses once it has been on screen, in
 * its place, for a second without one. A press that comes too early begins that second anew, and until
 * it is over the element has `aria-disabled`.
 *
 * A modal dialog gets the keyboard from whoever is typing, so it has the focus itself, and no field or
 * button in it. After the quiet second, its `firstField` gets it, with the text selected. Enter and the
 * space bar answer once the person has turned to a button with Tab. Whoever types on has turned away from
 * it again, and without a field another second begins. Escape always works, because it answers nothing.
 *
 * The guard ends when the element leaves the document, or with the returned function. Also injected into
 * pages as source text: it must not refer to anything outside itself.
 */
export function guardFromStrayPresses(
  element: HTMLElement,
  { isModal = false, firstField }: { isModal?: boolean; firstField?: HTMLInputElement } = {},
): () => void {
  const QUIET_MS = 1000;
  const CHECK_INTERVAL_MS = 100;
  /** A hidden page draws no frames. After a gap this long the element counts as having appeared anew. */
  const HIDDEN_AFTER_MS = 2000;
  const NO_PRESS = /^(Escape|Shift|Control|Alt|AltGraph|Meta|CapsLock)$/;
  const ended = new AbortController();
  let place = "";
  let checkedAt = 0;
  let quietSince = 0;
  /** Whether the button of the pointer went down too early. Its release must not count either. */
  let isPointerRefused = true;

  /** What the person does in a modal dialog can change its size. */
  function currentPlace(): string {
    if (isModal) return "modal";
    const { x, y, width, height } = element.getBoundingClientRect();
    return [x, y, width, height].map(Math.round).join(" ");
  }

  function takesPresses(): boolean {
    const now = performance.now();
    const current = currentPlace();
    if (current !== place || now - checkedAt > HIDDEN_AFTER_MS) quietSince = now;
    place = current;
    checkedAt = now;
    const isReady = now - quietSince >= QUIET_MS;
    element.ariaDisabled = isReady ? null : "true";
    return isReady;
  }

  function refuse(event: Event): void {
    // A prevented `pointerdown` sends no `mousedown`, and only preventing that keeps the focus in place.
    if (event.type !== "pointerdown") event.preventDefault();
    event.stopImmediatePropagation();
    quietSince = performance.now();
    takesPresses();
  }

  /** The shell's window tells its pages when a dialog or menu closes, which may have covered the element. */
  function onMessage(event: MessageEvent): void {
    // The data is unpacked when it is read, and a page may send a lot.
    if (event.source !== window.top || event.data !== "kyr-uncovered") return;
    // The next press may have begun before the message arrived.
    isPointerRefused = true;
    quietSince = performance.now();
    takesPresses();
  }

  /** A press on something that covers the element may close it, and the next one would land here. */
  function onPressAround({ target, clientX, clientY }: PointerEvent): void {
    if (element.contains(target as Node)) return;
    const { left, right, top, bottom } = element.getBoundingClientRect();
    const isAbove = clientX >= left && clientX <= right && clientY >= top && clientY <= bottom;
    if (isAbove) quietSince = performance.now();
  }

  /**
   * The open list of a menu, also that of an embedded page, is a window of its own that can cover the
   * element. Nothing tells when it closes but the pointer, which is then on a button all at once. Whoever
   * comes from elsewhere has crossed something else before.
   */
  function onPointerOver({ pointerType, relatedTarget, target }: PointerEvent): void {
    const isFromHere = relatedTarget && !(relatedTarget instanceof HTMLIFrameElement);
    if (pointerType !== "mouse" || isFromHere || !(target as Element).closest("button")) return;
    quietSince = performance.now();
    takesPresses();
  }

  /** A press of the pointer is judged as it begins, and all its later events with it. */
  function onPress(event: Event): void {
    // Keys and assistive technology click without a pointer.
    const isByKey = event.type === "click" && !((event as PointerEvent).pointerId > 0);
    if (event.type === "pointerdown") isPointerRefused = !takesPresses();
    if (isByKey ? !takesPresses() : isPointerRefused) refuse(event);
  }

  function onKeyDown(event: KeyboardEvent): void {
    const { key, ctrlKey, metaKey } = event;
    const target = event.target as Element;
    const hasCommandKey = ctrlKey || metaKey;
    // The menu's keys answer nothing, and may follow at once on a dialog that has covered this one.
    if (hasCommandKey && key.length === 1 && key !== " ") return;
    const isTyped = key.length === 1 && !hasCommandKey;
    const isOnButton = target.matches("button:not([role=option])");
    // The person has turned to a field or a list, which takes text.
    if (isTyped && target !== element && !isOnButton) return;
    const isPress = isModal
      ? !NO_PRESS.test(key)
      : /^(Enter| )$/.test(key) && !target.matches("input, textarea, [contenteditable]");
    if (isPress && !takesPresses()) refuse(event);
    else if (isModal && isTyped && !(isOnButton && key === " ")) {
      event.preventDefault();
      event.stopPropagation();
      element.focus();
      // Whoever types on without seeing the dialog may press Enter next.
      if (!firstField) quietSince = performance.now();
    }
  }

  function follow(): void {
    if (!element.isConnected) ended.abort();
    if (ended.signal.aborted) return;
    if (takesPresses() && isModal && document.activeElement === element) firstField?.select();
    setTimeout(() => requestAnimationFrame(follow), CHECK_INTERVAL_MS);
  }

  const options = { capture: true, signal: ended.signal };
  window.addEventListener("message", onMessage, options);
  window.addEventListener("pointerdown", onPressAround, options);
  // No list stays open when a dialog gets the keyboard.
  if (!isModal) element.addEventListener("pointerover", onPointerOver, options);
  for (const type of ["pointerdown", "mousedown", "click", "dblclick"])
    element.addEventListener(type, onPress, options);
  element.addEventListener("keydown", onKeyDown, options);
  if (isModal) {
    element.tabIndex = -1;
    element.focus();
  }
  follow();
  return () => ended.abort();
}

let endPageGuard = () => {};

/**
 * Guards a whole page until it has taken a press, after something has changed in it that the person may
 * not have asked for. A new guard takes the place of one that still waits for its press. Returns the
 * function that ends this earlier.
 */
export function guardPageUntilPressed(): () => void {
  const { body } = document;
  endPageGuard();
  const stop = guardFromStrayPresses(body);
  endPageGuard = stop;
  // The guard keeps refused presses from this listener.
  body.addEventListener("pointerdown", stop, { capture: true, once: true });
  return stop;
}
