/** Marks an element that toasts must not cover, such as the prompt composer. Its value is empty. */
export const TOAST_CLEARANCE_ATTRIBUTE = "data-toast-clearance";

/** The stack's distance from the window's right edge, and its least distance from bottom and top. */
export const STACK_INSET_PX = 16;

const CLEARANCE_GAP_PX = 8;

/** The elements that toasts keep clear of. */
export function markedElements(): Iterable<Element> {
  return document.querySelectorAll(`[${TOAST_CLEARANCE_ATTRIBUTE}]`);
}

/** The bottom offset in pixels that lifts the stack above every marked element under its corner. */
export function clearedBottom(stack: Element): number {
  const { left, right, height } = stack.getBoundingClientRect();
  const restingBottom = innerHeight - STACK_INSET_PX;
  let lift = STACK_INSET_PX;
  for (const element of markedElements()) {
    const box = element.getBoundingClientRect();
    if (box.width === 0 || box.height === 0) continue;
    const overlaps =
      box.left < right &&
      box.right > left &&
      box.top < restingBottom &&
      box.bottom > restingBottom - height;
    if (overlaps) lift = Math.max(lift, innerHeight - box.top + CLEARANCE_GAP_PX);
  }
  return Math.max(STACK_INSET_PX, Math.min(lift, restingBottom - height));
}
