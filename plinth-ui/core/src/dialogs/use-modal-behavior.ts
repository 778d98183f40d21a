import { createRef, type RefObject, useLayoutEffect, useMemo } from "react";
import type { OverlayTriggerState } from "react-stately/useOverlayTriggerState";
import { hideOutside, keepExposed } from "../overlays/assistive-exposure.ts";
import {
  type OverlayDismissalOptions,
  useOverlayDismissal,
} from "../overlays/overlay-dismissal.ts";
import { useScrollLock } from "../overlays/scroll-lock.ts";
import { useOverlayFocusContain } from "../utils/widget-internals.ts";

interface ModalBehaviorOptions
  extends Pick<
    OverlayDismissalOptions,
    "isDismissable" | "isKeyboardDismissDisabled" | "shouldCloseOnInteractOutside"
  > {
  /** What the modal covers: it neither scrolls nor can be read while the modal is open. */
  readonly root?: HTMLElement;
  /** Hides the rest of the page by the inert attribute too. */
  readonly shouldUseInert?: boolean;
  readonly UNSTABLE_overrideFocus?: boolean;
  /** The modal is still on its way in, and the page behind can still be read. */
  readonly isEntering?: boolean;
}

/** Makes an element the one thing on the page to see to, until it closes. */
export function useModalBehavior(
  options: ModalBehaviorOptions,
  { isOpen, close }: Pick<OverlayTriggerState, "isOpen" | "close">,
  ref: RefObject<HTMLElement | null>,
) {
  const { root, shouldUseInert, isEntering = false, UNSTABLE_overrideFocus } = options;
  const { overlayProps, underlayProps } = useOverlayDismissal(
    {
      isOpen,
      onClose: close,
      isDismissable: options.isDismissable,
      isKeyboardDismissDisabled: options.isKeyboardDismissDisabled,
      shouldCloseOnInteractOutside: options.shouldCloseOnInteractOutside,
    },
    ref,
  );
  useScrollLock({ isDisabled: !isOpen, root, UNSTABLE_overrideFocus }, ref);
  useOverlayFocusContain();
  useLayoutEffect(() => {
    if (!isOpen || !ref.current) return;
    return isEntering
      ? keepExposed(ref.current)
      : hideOutside(ref.current, { root, shouldUseInert });
  }, [isOpen, ref, isEntering, root, shouldUseInert]);
  return { modalProps: overlayProps, underlayProps };
}

/**
 * A ref for an element in a portal. There is a new one for each container, since moving to another
 * makes a new element, and what the old one was used for has to be done again.
 */
export function usePortalBoundRef<E extends HTMLElement>(
  portalContainer: Element | undefined,
): RefObject<E | null> {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the container is what the ref is bound to
  return useMemo(() => createRef<E>(), [portalContainer]);
}
