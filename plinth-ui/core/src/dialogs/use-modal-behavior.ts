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
  /** True during the opening animation, while screen readers can still read the page behind. */
  readonly isEntering?: boolean;
}

/** Makes an element modal: the rest of the page can't be used until it closes. */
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
 * A ref for an element in a portal. Changing the container remounts the element, so the ref is
 * replaced too, which reruns the effects that depend on it.
 */
export function usePortalBoundRef<E extends HTMLElement>(
  portalContainer: Element | undefined,
): RefObject<E | null> {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the container is what the ref is bound to
  return useMemo(() => createRef<E>(), [portalContainer]);
}
