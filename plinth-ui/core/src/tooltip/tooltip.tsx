/*
 * Opens a small surface beside an element on hover or keyboard focus. Tooltip owns the open state
 * and the trigger's ref, hands both the trigger's props and the ref down through renderTrigger,
 * and mounts TooltipContent in a portal only while there is something to show. TooltipContent
 * positions itself against the trigger and reports the side it got, which Tooltip keeps for the
 * next opening. Small hooks around them handle a change of availability, screen readers within
 * modals, and clipping.
 */
import {
  type AriaAttributes,
  type ContextType,
  isValidElement,
  type ReactNode,
  type Ref,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { mergeProps } from "react-aria/mergeProps";
import { useObjectRef } from "react-aria/useObjectRef";
import {
  type TooltipTriggerAria,
  useTooltip,
  useTooltipTrigger,
} from "react-aria/useTooltipTrigger";
import {
  type TooltipTriggerProps,
  type TooltipTriggerState,
  useTooltipTriggerState,
} from "react-stately/useTooltipTriggerState";
import { keepExposed } from "../overlays/assistive-exposure.ts";
import { enterAnimation } from "../overlays/overlay-animation.css.ts";
import type { PlacementAxis } from "../overlays/placement-solver.ts";
import { Portal } from "../overlays/portal.tsx";
import {
  arrowSideOf,
  type OverlayPlacementProps,
  useOverlayPosition,
} from "../overlays/use-overlay-position.ts";
import { resolveOptionWithDefaults } from "../primitives/attributes.ts";
import { joinClassNames } from "../styles/join-class-names.ts";
import type { RootProps } from "../utils/root-props.ts";
import { useStableProps } from "../utils/use-stable-props.ts";
import { warnOnce } from "../utils/warn-once.ts";
import { FocusableContext, isFocusVisible } from "../utils/widget-internals.ts";
import { arrowVariants, bodyVariants, surfaceClass } from "./tooltip-styles.css.ts";

type FocusableValue = ContextType<typeof FocusableContext>;

interface TooltipLook {
  readonly variant?: "default" | "inverse";
  readonly size?: "sm" | "md";
  readonly includeArrow?: boolean;
}

type TooltipAttributes = Pick<
  AriaAttributes,
  "aria-label" | "aria-labelledby" | "aria-describedby" | "aria-details"
> & { readonly id?: string };

/**
 * What a render function receives. The ref has to land on the element as well as the props, since
 * the positioning, the focus check and the exposure all find the trigger through it.
 */
interface TooltipTrigger {
  readonly triggerProps: TooltipTriggerAria["triggerProps"];
  readonly triggerRef: RefObject<HTMLElement | null>;
}

export interface TooltipProps
  extends RootProps,
    TooltipLook,
    TooltipAttributes,
    OverlayPlacementProps,
    Pick<
      TooltipTriggerProps,
      "delay" | "closeDelay" | "trigger" | "isOpen" | "defaultOpen" | "onOpenChange" | "isDisabled"
    > {
  /** What the tooltip says. Without it the tooltip never opens. */
  readonly text?: ReactNode;
  /** The element that the text is about, or a function that gives it the trigger's props itself. */
  readonly children?: ReactNode | ((trigger: TooltipTrigger) => ReactNode);
  readonly portalContainer?: Element;
  readonly ref?: Ref<HTMLSpanElement>;
}

/** Explains an element while it is hovered or has the keyboard's focus. */
export function Tooltip({
  text,
  children,
  isDisabled: isSwitchedOff = false,
  delay = 1000,
  closeDelay = 500,
  variant,
  size,
  includeArrow,
  trigger,
  isOpen,
  defaultOpen,
  onOpenChange,
  id,
  ref,
  ...props
}: TooltipProps) {
  // Falsy text such as "", null or 0 counts as none. It disables the trigger, but a controlled
  // `isOpen` stays true all the same, which is why the render below asks for hasText too.
  const hasText = Boolean(text);
  const isDisabled = !hasText || isSwitchedOff;
  const triggerRef = useRef<HTMLElement>(null);
  const options = { isDisabled, delay, closeDelay, trigger, isOpen, defaultOpen, onOpenChange };
  const state = useTooltipTriggerState(options);
  const { triggerProps, tooltipProps } = useTooltipTrigger(options, state, triggerRef);
  const focusable = useStableProps({ ...triggerProps, ref: triggerRef });
  // Kept here because TooltipContent is unmounted at each closing and would forget it. "bottom" is
  // merely the guess for the first opening.
  const [lastPlacement, setLastPlacement] = useState<PlacementAxis>("bottom");
  useSwitching({ isDisabled, hasText }, state, triggerRef);
  // These four go to the portal's element, while the ref, the id and the ARIA attributes go to the
  // content.
  const { className, style, "data-block-id": blockId, "data-block-class": blockClass } = props;
  return (
    <>
      {renderTrigger(children, focusable)}
      {state.isOpen && hasText && (
        <Portal
          disableFocusManagement
          portalContainer={props.portalContainer}
          className={className}
          style={style}
          data-block-id={blockId}
          data-block-class={blockClass}
        >
          <TooltipContent
            ref={ref}
            id={id}
            aria-label={props["aria-label"]}
            aria-labelledby={props["aria-labelledby"]}
            aria-describedby={props["aria-describedby"]}
            aria-details={props["aria-details"]}
            state={state}
            triggerRef={triggerRef}
            tooltipProps={tooltipProps}
            positionProps={props}
            lastPlacement={lastPlacement}
            onPlacementChange={setLastPlacement}
            variant={variant}
            size={size}
            includeArrow={includeArrow}
          >
            {text}
          </TooltipContent>
        </Portal>
      )}
    </>
  );
}

interface TooltipContentProps extends TooltipLook, TooltipAttributes {
  readonly state: TooltipTriggerState;
  readonly triggerRef: RefObject<HTMLElement | null>;
  readonly tooltipProps: TooltipTriggerAria["tooltipProps"];
  readonly positionProps: OverlayPlacementProps;
  /** The side to start from before this tooltip is measured. */
  readonly lastPlacement: PlacementAxis;
  readonly onPlacementChange: (placement: PlacementAxis) => void;
  readonly children: ReactNode;
  readonly ref?: Ref<HTMLSpanElement>;
}

/**
 * Defaults for the placement options that the caller leaves out. The arrow is a square of 13 / √2
 * px on its corner, so it is 13 across and half of it, 6.5, stands out of the body. An offset of
 * 12 thus leaves 5.5 px between its tip and the trigger. A change of the arrow's size in the
 * styles has to be made here too.
 */
const WITH_ARROW: OverlayPlacementProps = { arrowSize: 13, offset: 12, arrowBoundaryOffset: 8 };
/**
 * No arrow needs room, so the body comes as close as 2 px.
 */
const WITHOUT_ARROW: OverlayPlacementProps = { arrowSize: 0, offset: 2, arrowBoundaryOffset: 0 };

/** The surface of an open tooltip. */
function TooltipContent({
  state,
  triggerRef,
  tooltipProps: triggerTooltipProps,
  positionProps,
  lastPlacement,
  onPlacementChange,
  variant = "default",
  size = "md",
  includeArrow = true,
  children,
  ref,
  ...attributes
}: TooltipContentProps) {
  // Gives the hooks below an object ref to read, whether the caller passed a function, an object
  // or nothing.
  const surfaceRef = useObjectRef(ref);
  // Adds the tooltip role and the hover handlers that keep the tooltip open while the pointer is
  // on it. The props from the trigger hook, merged in below, carry the id that the trigger's
  // description refers to.
  const { tooltipProps } = useTooltip(attributes, state);
  // The component is mounted only while the tooltip is open, so `isOpen` can be constant.
  const { overlayProps, arrowProps, placement, updatePosition } = useOverlayPosition({
    ...resolveOptionWithDefaults(positionProps, includeArrow ? WITH_ARROW : WITHOUT_ARROW),
    targetRef: triggerRef,
    overlayRef: surfaceRef,
    isOpen: true,
  });
  // There is no placement before the surface has been measured. Starting from the last side keeps
  // the arrow and the entrance from switching sides when the new placement is the same.
  const side = arrowSideOf(placement ?? lastPlacement);
  useExposure(surfaceRef, triggerRef);
  useUpdateWhenClipped(surfaceRef, updatePosition);
  // Sets state of the parent, so it has to wait until rendering is over. A missing placement is
  // not reported, or it would wipe out the side remembered so far.
  useEffect(() => {
    if (placement) onPlacementChange(placement);
  }, [placement, onPlacementChange]);
  // The outer span carries the position and the entrance, the inner one the role and the text, so
  // the arrow is no part of what is read out. The body comes after the arrow to be painted over
  // its inner half.
  return (
    <span
      {...overlayProps}
      ref={surfaceRef}
      className={joinClassNames(
        surfaceClass,
        !state.shouldSkipAnimation && enterAnimation({ placement: side }),
        "PlinthUI-Tooltip",
      )}
      data-placement={side}
    >
      {includeArrow && (
        <span {...arrowProps} className={arrowVariants({ placement: side, variant })} />
      )}
      <span
        {...mergeProps(triggerTooltipProps, tooltipProps)}
        className={bodyVariants({ variant, size })}
      >
        {children}
      </span>
    </span>
  );
}

/**
 * Connects the children in one of two ways: a function gets the trigger's props as arguments, and
 * an element finds them in FocusableContext. Anything else is returned without a connection.
 */
function renderTrigger(
  children: TooltipProps["children"],
  focusable: TooltipTrigger["triggerProps"] & { readonly ref: TooltipTrigger["triggerRef"] },
): ReactNode {
  if (typeof children === "function") {
    // Separated so that the function can spread triggerProps and place the ref on its own.
    const { ref: triggerRef, ...triggerProps } = focusable;
    return children({ triggerProps, triggerRef });
  }
  // False for an array, so two sibling elements also end up at the warning below.
  if (isValidElement(children)) {
    return <FocusableContext value={focusable as FocusableValue}>{children}</FocusableContext>;
  }
  // Children that draw nothing are passed over silently, which allows `condition && <Button />`.
  // The number 0 does get the warning, because React draws it.
  if (
    children !== undefined &&
    children !== null &&
    children !== "" &&
    typeof children !== "boolean"
  ) {
    warnOnce(
      "Tooltip:non-element-children",
      "Tooltip: children must be a single element or a render function to trigger the tooltip. Other children render without a trigger, so the tooltip never opens.",
    );
  }
  return children;
}

interface Availability {
  readonly isDisabled: boolean;
  readonly hasText: boolean;
}

/**
 * Closes an open tooltip that loses its text or is disabled. It stays open if it is enabled again
 * during the close delay while its trigger has the keyboard focus.
 */
function useSwitching(
  now: Availability,
  state: TooltipTriggerState,
  triggerRef: RefObject<HTMLElement | null>,
): void {
  const last = useRef(now);
  // Has no dependency list, since `now` is a new object at each render. The comparison with the
  // previous values decides whether there is anything to do.
  useEffect(() => {
    const before = last.current;
    // Stored before the early return, so that a change made while the tooltip is closed isn't
    // mistaken for a new one after it opens.
    last.current = now;
    if (!state.isOpen) return;
    // Lost text must be tested first, because it disables the tooltip as well: going from text to
    // none fits both conditions, and the second would wait for the close delay. Passing true
    // closes at once.
    if (before.hasText && !now.hasText) state.close(true);
    else if (!before.isDisabled && now.isDisabled) state.close();
    else if (before.isDisabled && !now.isDisabled) {
      // A closing may still be pending from when it was disabled, and open(true) cancels it.
      // Without visible keyboard focus on the trigger, the pending closing runs its course.
      const trigger = triggerRef.current;
      // Asks the trigger's own document, which may be that of another window or frame.
      const hasFocus = trigger !== null && trigger === trigger.ownerDocument.activeElement;
      if (hasFocus && isFocusVisible()) state.open(true);
    }
  });
}

/**
 * A modal hides the rest of the page from screen readers, but its own tooltips must stay readable.
 */
function useExposure(
  surfaceRef: RefObject<HTMLElement | null>,
  triggerRef: RefObject<HTMLElement | null>,
): void {
  // A layout effect, so the surface is exposed before it is first painted. What keepExposed
  // returns serves as the cleanup.
  useLayoutEffect(() => {
    // A trigger that is itself hidden or inert, or lies within such an element, gets no exposed
    // tooltip. With no trigger in the ref the result is undefined, and the surface is exposed.
    const isTriggerHidden = triggerRef.current?.closest('[aria-hidden="true"], [inert]');
    if (surfaceRef.current && !isTriggerHidden) return keepExposed(surfaceRef.current);
  }, [surfaceRef, triggerRef]);
}

function useUpdateWhenClipped(
  ref: RefObject<HTMLElement | null>,
  updatePosition: () => void,
): void {
  useEffect(() => {
    if (!ref.current) return;
    // With a threshold of 1 it reports when the surface stops or starts being wholly visible. An
    // observer also reports once when it begins to observe, so the position is updated soon after
    // mounting in either case.
    const observer = new IntersectionObserver(updatePosition, { threshold: 1 });
    observer.observe(ref.current);
    return () => observer.disconnect();
  }, [ref, updatePosition]);
}
