import type { KeyboardEvent, PointerEvent } from "react";
import { followPointerDrag } from "./pointer-drag.ts";
import {
  clampSidebarWidth,
  SIDEBAR_ID,
  SIDEBAR_MAX_WIDTH_PX,
  SIDEBAR_MIN_WIDTH_PX,
  useSidebarMaxWidth,
} from "./sidebar-size.ts";

const KEYBOARD_STEP_PX = 16;

/** A strip over an edge that can be dragged. It lights up while hovered, focused or `data-dragging`. */
export const EDGE_HANDLE_CLASSES =
  "absolute inset-y-0 z-20 w-1.5 cursor-col-resize touch-none outline-none transition-colors hover:bg-border-strong focus-visible:bg-ring data-dragging:bg-border-strong";

interface ResizeHandleProps {
  width: number;
  /** Called with the width under the pointer during a drag, and with null at its end. */
  onDrag(width: number | null): void;
  /** Called with the width that the person has settled on. */
  onResize(width: number): void;
}

/** The sidebar's right edge, which the pointer and the arrow keys move. */
export function ResizeHandle({ width, onDrag, onResize }: ResizeHandleProps) {
  const maxWidth = useSidebarMaxWidth();

  const startDrag = (event: PointerEvent) => {
    if (event.button !== 0) return;
    let dragged: number | undefined;
    const move = (clientX: number) => {
      dragged = clampSidebarWidth(width + clientX - event.clientX);
      onDrag(dragged);
    };
    onDrag(width);
    followPointerDrag(event, move, () => {
      onDrag(null);
      if (dragged !== undefined) onResize(dragged);
    });
  };

  const resizeByKey = (event: KeyboardEvent) => {
    const next = {
      ArrowLeft: width - KEYBOARD_STEP_PX,
      ArrowRight: width + KEYBOARD_STEP_PX,
      Home: SIDEBAR_MIN_WIDTH_PX,
      End: SIDEBAR_MAX_WIDTH_PX,
    }[event.key];
    if (next === undefined) return;
    event.preventDefault();
    onResize(next);
  };

  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule is no control that can be moved
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label="Resize sidebar"
      aria-controls={SIDEBAR_ID}
      aria-valuenow={width}
      aria-valuemin={SIDEBAR_MIN_WIDTH_PX}
      aria-valuemax={maxWidth}
      tabIndex={0}
      data-testid="sidebar-resize-handle"
      className={`${EDGE_HANDLE_CLASSES} -right-[3px]`}
      onPointerDown={startDrag}
      onKeyDown={resizeByKey}
    />
  );
}
