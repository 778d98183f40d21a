import type { PointerEvent as ReactPointerEvent } from "react";

/** Follows a drag from its pointer-down event, until the pointer is released or the window loses focus. */
export function followPointerDrag(
  event: ReactPointerEvent,
  onMove: (clientX: number) => void,
  onEnd: () => void,
): void {
  // Without both, the drag would end where the pointer crosses a viewer view.
  event.preventDefault();
  event.currentTarget.setPointerCapture(event.pointerId);

  const drag = new AbortController();
  const { signal } = drag;
  const end = () => {
    drag.abort();
    onEnd();
  };
  addEventListener("pointermove", ({ clientX }) => onMove(clientX), { signal });
  for (const type of ["pointerup", "pointercancel", "blur"])
    addEventListener(type, end, { signal });
}
