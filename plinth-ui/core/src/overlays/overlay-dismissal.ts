import { type FocusEvent, type RefObject, useEffect, useRef } from "react";
import { useFocusWithin } from "react-aria/useFocusWithin";
import { useKeyboard } from "react-aria/useKeyboard";
import { flushSync } from "react-dom";
import { focusSafely, isElementInChildOfActiveScope } from "../utils/widget-internals.ts";
import { useOutsideInteraction } from "./outside-interaction.ts";

type OverlayRef = RefObject<HTMLElement | null>;

const FOCUSABLE =
  "a[href], :is(button, input, select, textarea):enabled, [tabindex], [contenteditable=true]";

/** The elements of the open overlays, in the order in which they opened. */
const overlayStack: OverlayRef[] = [];

export interface OverlayDismissalOptions {
  readonly isOpen: boolean;
  readonly onClose?: () => void;
  /** A press outside closes the overlay. */
  readonly isDismissable?: boolean;
  /** Gives the focus to what such a press aimed at, and not back to where it was. */
  readonly focusesPressedElement?: boolean;
  /** Escape does not close it. */
  readonly isKeyboardDismissDisabled?: boolean;
  /** Focus that moves elsewhere closes it. */
  readonly shouldCloseOnBlur?: boolean;
  /** Whether pressing or focusing an element outside may close it; any may by default. */
  readonly shouldCloseOnInteractOutside?: (element: Element) => boolean;
}

/**
 * Closes an overlay on Escape, on a press outside, or when focus leaves. With several open
 * overlays, Escape and outside presses close only the topmost, and the press reaches nothing
 * underneath.
 */
export function useOverlayDismissal(options: OverlayDismissalOptions, ref: OverlayRef) {
  const { isOpen, onClose, isDismissable, shouldCloseOnBlur = false } = options;
  const topAtPressStart = useRef<OverlayRef | undefined>(undefined);
  useOverlayStack(isOpen, ref);

  const closeIfTopmost = () => {
    if (overlayStack.at(-1) === ref) onClose?.();
  };
  const mayClose = (target: EventTarget | null) =>
    options.shouldCloseOnInteractOutside?.(target as Element) ?? true;

  useOutsideInteraction({
    ref,
    onInteractOutsideStart: (event) => {
      topAtPressStart.current = overlayStack.at(-1);
      if (mayClose(event.target) && overlayStack.at(-1) === ref) event.stopPropagation();
    },
    onInteractOutside:
      isDismissable && isOpen
        ? (event) => {
            const wasTopmost = topAtPressStart.current === ref;
            topAtPressStart.current = undefined;
            if (!mayClose(event.target)) return;
            if (overlayStack.at(-1) === ref) event.stopPropagation();
            if (!wasTopmost) return;
            const pressed = options.focusesPressedElement && focusableBehind(event);
            flushSync(closeIfTopmost);
            const beneath = overlayStack.at(-1)?.current;
            if (pressed && (!beneath || beneath.contains(pressed))) focusSafely(pressed);
          }
        : undefined,
  });
  const { keyboardProps } = useKeyboard({
    shortcuts: {
      Escape: () => {
        // Left to other listeners.
        if (options.isKeyboardDismissDisabled) return false;
        closeIfTopmost();
      },
    },
  });
  const { focusWithinProps } = useFocusWithin({
    isDisabled: !shouldCloseOnBlur,
    onBlurWithin: ({ relatedTarget }: FocusEvent) => {
      // Ignore a blur without a new target, and focus that moves into a child overlay.
      if (!relatedTarget || isElementInChildOfActiveScope(relatedTarget as Element)) return;
      if (mayClose(relatedTarget)) onClose?.();
    },
  });
  return { overlayProps: { ...keyboardProps, ...focusWithinProps }, underlayProps: {} };
}

/** The element at the place of a press that would have got the focus without an overlay over it. */
function focusableBehind({ clientX, clientY }: PointerEvent): HTMLElement | null | undefined {
  const pressed = document
    .elementsFromPoint(clientX, clientY)
    .find((element) => !element.matches(".PlinthUI-Popover-Underlay"));
  return pressed?.closest<HTMLElement>(FOCUSABLE);
}

function useOverlayStack(isOpen: boolean, ref: OverlayRef): void {
  useEffect(() => {
    if (!isOpen) return;
    overlayStack.push(ref);
    return () => {
      overlayStack.splice(overlayStack.indexOf(ref), 1);
    };
  }, [isOpen, ref]);
}
