import { type RefObject, useEffect, useEffectEvent, useRef } from "react";

interface OutsideInteraction {
  readonly ref: RefObject<Element | null>;
  /** Called when a press outside the element completes. Without it nothing is watched. */
  readonly onInteractOutside?: (event: PointerEvent) => void;
  /** Called when such a press begins. */
  readonly onInteractOutsideStart?: (event: PointerEvent) => void;
  readonly isDisabled?: boolean;
}

/**
 * Reports presses outside an element, before the pressed element gets them. Pens complete a press
 * when they are lifted, mice and fingers with the click.
 */
export function useOutsideInteraction(options: OutsideInteraction): void {
  const { ref, isDisabled = false } = options;
  const isPointerDown = useRef(false);

  const onPointerDown = useEffectEvent((event: PointerEvent) => {
    // Reset on each press: the last one may have ended without an event.
    isPointerDown.current = Boolean(options.onInteractOutside) && isOutsideInteraction(event, ref);
    if (isPointerDown.current) options.onInteractOutsideStart?.(event);
  });
  const complete = useEffectEvent((event: PointerEvent) => {
    const isPress = isPointerDown.current;
    isPointerDown.current = false;
    if (isPress && isOutsideInteraction(event, ref)) options.onInteractOutside?.(event);
  });

  useEffect(() => {
    if (isDisabled) return;
    const page = ref.current?.ownerDocument ?? document;
    const listeners = new AbortController();
    const capture = { capture: true, signal: listeners.signal };
    page.addEventListener("pointerdown", (event) => onPointerDown(event), capture);
    page.addEventListener("click", (event) => complete(event as PointerEvent), capture);
    page.addEventListener(
      "pointerup",
      (event) => {
        if (event.pointerType === "pen") complete(event);
      },
      capture,
    );
    return () => listeners.abort();
  }, [ref, isDisabled]);
}

/** Whether an event of the main button happened on the page around an element. */
function isOutsideInteraction(event: MouseEvent, ref: RefObject<Element | null>): boolean {
  if (event.button > 0 || !ref.current) return false;
  const path = event.composedPath();
  const target = path[0];
  if (!(target instanceof Element) || !target.isConnected) return false;
  // A press on the top layer, such as a notification, never counts as outside.
  if (target.closest("[data-react-aria-top-layer]")) return false;
  return !path.includes(ref.current);
}
