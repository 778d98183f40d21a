import { type ReactNode, useEffectEvent, useLayoutEffect, useRef } from "react";
import { clearedBottom, markedElements, STACK_INSET_PX } from "./toast-clearance.ts";

/**
 * How long presses are ignored after a card is removed, because another card slides under the
 * pointer.
 */
const STACK_SETTLE_MS = 500;

/** How the stack and a view that is drawn above the page keep out of each other's way. */
export interface StackPlacement {
  /** The left edge of such a view. The stack stands left of it if it fits there. */
  keepLeftOf?: number;
  /** Called with the box that the stack comes to rest in, and with null when the stack goes. */
  onPlace?(box: DOMRectReadOnly | null): void;
}

/** The column of toasts in the window's bottom-right corner, with its first child at the bottom. */
export function ClearedStack(props: StackPlacement & { children: ReactNode }) {
  const { keepLeftOf, onPlace } = props;
  const stackRef = useRef<HTMLElement>(null);
  const place = useEffectEvent(() => placeStack(stackRef.current!, { keepLeftOf, onPlace }));
  // The view's edge moves in every frame in which the person resizes it.
  useLayoutEffect(place);
  useLayoutEffect(() => followLayout(stackRef.current!, place), []);
  useLayoutEffect(() => () => onPlace?.(null), [onPlace]);
  useLayoutEffect(() => ignorePressesAfterDeparture(stackRef.current!), []);

  return (
    <section
      ref={stackRef}
      aria-label="Notifications"
      // Dialogs leave what is marked so within reach of the pointer and of assistive technology.
      data-react-aria-top-layer
      className="pointer-events-none fixed z-1100 flex flex-col-reverse gap-2 duration-200 ease-out transition-none motion-safe:data-placed:transition-[bottom]"
    >
      {props.children}
    </section>
  );
}

function placeStack(stack: HTMLElement, { keepLeftOf, onPlace }: StackPlacement): void {
  const { offsetWidth: width, offsetHeight: height } = stack;
  const fitsBeside = keepLeftOf !== undefined && keepLeftOf >= width + 2 * STACK_INSET_PX;
  const right = (fitsBeside ? keepLeftOf : innerWidth) - STACK_INSET_PX;
  stack.style.right = `${innerWidth - right}px`;
  const bottom = clearedBottom(stack);
  stack.style.bottom = `${bottom}px`;
  onPlace?.(new DOMRect(right - width, innerHeight - bottom - height, width, height));
}

/** Places the stack after every change of the layout. Returns the function that stops it. */
function followLayout(stack: HTMLElement, place: () => void): () => void {
  let frame: number | undefined;
  const placeSoon = () => {
    frame ??= requestAnimationFrame(() => {
      frame = undefined;
      place();
      stack.dataset.placed = "";
    });
  };
  const sizes = new ResizeObserver(placeSoon);
  const watchSizes = () => {
    sizes.disconnect();
    for (const element of [stack, ...markedElements()]) sizes.observe(element);
    placeSoon();
  };
  const tree = new MutationObserver(watchSizes);

  watchSizes();
  tree.observe(document.body, { childList: true, subtree: true });
  addEventListener("resize", placeSoon);
  return () => {
    sizes.disconnect();
    tree.disconnect();
    removeEventListener("resize", placeSoon);
    if (frame !== undefined) cancelAnimationFrame(frame);
  };
}

/** Keeps the second press of a double click from hitting the next card. Returns the undo function. */
function ignorePressesAfterDeparture(stack: HTMLElement): () => void {
  let pressedAt = -Infinity;
  let ignoreUntil = -Infinity;

  const cards = new MutationObserver((changes) => {
    const now = performance.now();
    const cardLeft = changes.some(({ removedNodes }) => removedNodes.length > 0);
    if (cardLeft && now - pressedAt < STACK_SETTLE_MS) ignoreUntil = now + STACK_SETTLE_MS;
  });
  const guard = (event: MouseEvent) => {
    const byKeyboard = event.type === "click" && event.detail === 0;
    if (byKeyboard) return;
    if (performance.now() < ignoreUntil) {
      event.stopPropagation();
      event.preventDefault();
    } else if (event.type === "pointerdown") {
      pressedAt = performance.now();
    }
  };

  cards.observe(stack, { childList: true });
  stack.addEventListener("pointerdown", guard, true);
  stack.addEventListener("click", guard, true);
  return () => {
    cards.disconnect();
    stack.removeEventListener("pointerdown", guard, true);
    stack.removeEventListener("click", guard, true);
  };
}
