import { type RefObject, useEffect, useEffectEvent, useLayoutEffect } from "react";
import { mergeProps } from "react-aria/mergeProps";
import { type FocusWithinProps, useFocusWithin } from "react-aria/useFocusWithin";
import type { OverlayTriggerState } from "react-stately/useOverlayTriggerState";
import { hideOutside, keepExposed } from "../overlays/assistive-exposure.ts";
import { useOverlayDismissal } from "../overlays/overlay-dismissal.ts";
import type { TargetRect } from "../overlays/overlay-position.ts";
import { useScrollLock } from "../overlays/scroll-lock.ts";
import {
  type OverlayPlacementProps,
  type PositionedOverlay,
  useOverlayPosition,
} from "../overlays/use-overlay-position.ts";
import { getInteractionModality } from "../utils/widget-internals.ts";

type ElementRef = RefObject<HTMLElement | null>;

export interface PopoverBehaviorProps
  extends OverlayPlacementProps,
    Omit<FocusWithinProps, "isDisabled"> {
  /** Keeps the rest of the page interactive. */
  readonly isNonModal?: boolean;
  readonly isKeyboardDismissDisabled?: boolean;
  /** Whether pressing or focusing an element outside may close the popover; any may by default. */
  readonly shouldCloseOnInteractOutside?: (element: Element) => boolean;
  /** An element around several popovers that close together, such as a menu and its submenus. */
  readonly groupRef?: ElementRef;
  /** The kind of component that opened the popover; "SubmenuTrigger" for a submenu. */
  readonly trigger?: string;
  /** What scrolls in the popover where it lacks room; the dialog in it by default. */
  readonly scrollRef?: RefObject<Element | null>;
  /** A place that stands in for the trigger's own rectangle. */
  readonly getTargetRect?: (target: Element) => TargetRect | null | undefined;
}

interface PopoverOverlayOptions extends PopoverBehaviorProps {
  readonly triggerRef: ElementRef;
  readonly popoverRef: ElementRef;
  /** Closes a non-modal popover when its trigger is scrolled; true by default. */
  readonly shouldCloseOnScroll?: boolean;
}

/**
 * The behaviour of a popover's surface: its position, its dismissal and its effects on the page.
 */
export function usePopoverOverlay(options: PopoverOverlayOptions, state: OverlayTriggerState) {
  const { triggerRef, popoverRef, groupRef, isNonModal = false } = options;
  const { isOpen, close, point } = state;
  const isSubmenu = options.trigger === "SubmenuTrigger";
  const { overlayProps, underlayProps } = useOverlayDismissal(
    {
      isOpen,
      onClose: close,
      shouldCloseOnBlur: true,
      isDismissable: !isNonModal || isSubmenu,
      focusesPressedElement: true,
      isKeyboardDismissDisabled: options.isKeyboardDismissDisabled,
      shouldCloseOnInteractOutside: (element) =>
        !isPressOnTrigger(element, triggerRef) &&
        (options.shouldCloseOnInteractOutside?.(element) ?? true),
    },
    groupRef ?? popoverRef,
  );
  const { overlayProps: positionProps, ...position } = useOverlayPosition({
    ...options,
    isOpen,
    targetRef: triggerRef,
    overlayRef: popoverRef,
    // A menu may open at the pointer.
    getTargetRect:
      options.getTargetRect ?? (() => (point ? { left: point.x, top: point.y } : undefined)),
  });
  const closesOnScroll = isNonModal && !isSubmenu && options.shouldCloseOnScroll !== false;
  useTriggerScroll(triggerRef, isOpen && closesOnScroll, close);
  useScrollLock({ isDisabled: !isOpen || isNonModal }, popoverRef);
  useExposure(groupRef ?? popoverRef, popoverRef, isOpen, isNonModal);
  const { focusWithinProps } = useFocusWithin(options);
  return {
    popoverProps: mergeProps(overlayProps, positionProps, focusWithinProps),
    underlayProps,
    ...position,
  };
}

/**
 * The trigger toggles the popover itself. If the outside press closed it first, it would reopen.
 */
function isPressOnTrigger(element: Element, triggerRef: ElementRef): boolean {
  const isTrigger = triggerRef.current?.contains(element) ?? false;
  return isTrigger && getInteractionModality() === "pointer";
}

interface RepositionOnScrollOptions {
  readonly triggerRef: ElementRef;
  readonly updatePosition: PositionedOverlay["updatePosition"];
  readonly isOpen: boolean;
  readonly boundaryElement?: Element | null;
  readonly isDisabled?: boolean;
}

/** Keeps an open overlay at a trigger that is scrolled, at most once a frame. */
export function useRepositionOnScroll({
  triggerRef,
  updatePosition,
  isOpen,
  boundaryElement,
  isDisabled = false,
}: RepositionOnScrollOptions): void {
  useTriggerScroll(triggerRef, isOpen && !isDisabled, updatePosition, boundaryElement);
}

/** Reports scrolls that move the trigger or the boundary, the last of each frame alone. */
function useTriggerScroll(
  triggerRef: ElementRef,
  isActive: boolean,
  onScroll: () => void,
  boundaryElement?: Element | null,
): void {
  const onFrame = useEffectEvent(onScroll);
  useEffect(() => {
    const view = triggerRef.current?.ownerDocument.defaultView;
    if (!isActive || !view) return;
    let frame = 0;
    const listener = ({ target }: Event) => {
      const trigger = triggerRef.current;
      // A text field that scrolls its own text stays where it is.
      const isMoved = target !== trigger && (target as Node).contains(trigger);
      if (!isMoved && target !== boundaryElement) return;
      view.cancelAnimationFrame(frame);
      frame = view.requestAnimationFrame(() => onFrame());
    };
    view.addEventListener("scroll", listener, true);
    return () => {
      view.cancelAnimationFrame(frame);
      view.removeEventListener("scroll", listener, true);
    };
  }, [triggerRef, isActive, boundaryElement]);
}

function useExposure(
  groupRef: ElementRef,
  popoverRef: ElementRef,
  isOpen: boolean,
  isNonModal: boolean,
): void {
  useLayoutEffect(() => {
    const [group, popover] = [groupRef.current, popoverRef.current];
    if (!isOpen || !group || !popover) return;
    return isNonModal
      ? keepExposed(group)
      : hideOutside(popover, { root: popover.ownerDocument.body });
  }, [groupRef, popoverRef, isOpen, isNonModal]);
}
