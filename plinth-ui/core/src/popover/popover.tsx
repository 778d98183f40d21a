/*
 * Builds a popover from a root, a trigger and a content that meet in one context. The root holds
 * the open state and a ref, the trigger passes that ref to a button or an invisible anchor, and
 * the content is placed against the element in it. While open, the surface is rendered through a
 * portal, and its position is reported back up to the click prevention layer. That layer outlasts
 * the surface, so what it needs is kept in `PopoverContent`, which stays mounted when the surface
 * goes.
 */
import { propertyOf } from "@kyr/tokens/token-contract.ts";
import {
  type CSSProperties,
  isValidElement,
  type ReactNode,
  type Ref,
  type RefObject,
  useContext,
  useEffect,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
} from "react";
import { DismissButton } from "react-aria/Overlay";
import type { OverlayTriggerAria } from "react-aria/useOverlayTrigger";
import type {
  OverlayTriggerProps,
  OverlayTriggerState,
} from "react-stately/useOverlayTriggerState";
import { modalDialogContext, OUTSIDE_MODAL } from "../overlays/modal-contexts.ts";
import { enterAnimation } from "../overlays/overlay-animation.css.ts";
import { overlayContainerContext } from "../overlays/overlay-contexts.ts";
import type { TargetRect } from "../overlays/overlay-position.ts";
import { popoverContext, popoverTriggerContext } from "../overlays/popover-contexts.ts";
import { Portal, usePortalContainer } from "../overlays/portal.tsx";
import { useFocusBeyondFrame } from "../overlays/use-focus-beyond-frame.ts";
import { type OverlayKind, useOverlayOpening } from "../overlays/use-overlay-opening.ts";
import { arrowSideOf } from "../overlays/use-overlay-position.ts";
import { joinClassNames } from "../styles/join-class-names.ts";
import { resolveValue } from "../utils/resolve-value.ts";
import type { BlockProps } from "../utils/root-props.ts";
import { useElementSize } from "../utils/use-element-size.ts";
import { PopoverArrow } from "./popover-arrow.tsx";
import { PopoverClickPreventionLayer } from "./popover-click-prevention-layer.tsx";
import {
  anchorClass,
  containerVariants,
  contentClass,
  triggerWidthVar,
  underlayClass,
} from "./popover-styles.css.ts";
import {
  type PopoverBehaviorProps,
  usePopoverOverlay,
  useRepositionOnScroll,
} from "./use-popover-overlay.ts";

export interface PopoverProps extends OverlayTriggerProps {
  /** What opens, as screen readers are to announce it at the trigger. */
  readonly type: OverlayKind;
  readonly children?: ReactNode;
}

/** Holds whether a popover is open, for the trigger and the content within. */
export function Popover({ type, children, ...stateProps }: PopoverProps) {
  const [state, overlayTriggerAria] = useOverlayOpening(type, stateProps);
  const triggerRef = useRef<HTMLElement>(null);
  // Keeps the context value the same until the state or the ARIA props change, so that a render of
  // the root alone doesn't render its consumers again. The ref is stable and needs no place in the
  // dependencies.
  const context = useMemo(
    () => ({ state, overlayTriggerAria, triggerRef }),
    [state, overlayTriggerAria],
  );
  return <popoverContext.Provider value={context}>{children}</popoverContext.Provider>;
}

interface PopoverTriggerRenderProps {
  readonly isOpen: boolean;
  readonly triggerProps: OverlayTriggerAria["triggerProps"] | undefined;
  readonly triggerRef: RefObject<HTMLElement | null> | undefined;
}

export interface PopoverTriggerProps {
  /** The button that opens the popover, or a function that gives it the trigger's props itself. */
  readonly children?: ReactNode | ((trigger: PopoverTriggerRenderProps) => ReactNode);
  /** An anchor for a popover that has no trigger button. */
  readonly anchorRect?: TargetRect;
}

export function PopoverTrigger({ children, anchorRect }: PopoverTriggerProps) {
  const { state, overlayTriggerAria, triggerRef } = useContext(popoverContext);
  // Runs before the checks below because hooks may not follow a conditional exit. It therefore has
  // to cope with an empty context, hence the optional chaining.
  const trigger = useMemo(
    () => ({
      ...overlayTriggerAria?.triggerProps,
      isSelected: state?.isOpen ?? false,
      ref: triggerRef,
    }),
    [overlayTriggerAria, state, triggerRef],
  );
  if (!state) throw new Error("PopoverTrigger must be used within a Popover");
  // Both sides are booleans, so they are equal exactly when children and anchor are both given or
  // both left out. Empty children such as `null` count as left out.
  if (Boolean(children) === (anchorRect !== undefined)) {
    throw new Error("Either one of anchorRect or children has to be provided.");
  }
  if (anchorRect !== undefined) {
    // The key is made of the rectangle's values: a new object with the same numbers keeps the
    // element, while a move from `left: 30` to `left: 90` mounts a new one.
    return <Anchor key={JSON.stringify(anchorRect)} rect={anchorRect} triggerRef={triggerRef} />;
  }
  const { isOpen } = state;
  const triggerProps = overlayTriggerAria?.triggerProps;
  // A function places the props and the ref itself. An element gets them through
  // `popoverTriggerContext` instead, so it has to be a component that reads that context; children
  // that are neither, such as plain text, render nothing.
  if (typeof children === "function") return children({ isOpen, triggerProps, triggerRef });
  if (!isValidElement(children)) return null;
  return (
    <popoverTriggerContext.Provider value={trigger}>{children}</popoverTriggerContext.Provider>
  );
}

interface AnchorProps {
  readonly rect: TargetRect;
  readonly triggerRef: RefObject<HTMLElement | null> | undefined;
}

function Anchor({ rect, triggerRef }: AnchorProps) {
  if (!isAnchorRect(rect)) {
    throw new Error(
      "If provided, the anchorRect prop must be an object with left and top number values, and optionally width and height.",
    );
  }
  // A width or height left out stays undefined here, and React then sets no such style. The zeros
  // in `isAnchorRect` serve the check alone.
  const { left, top, width, height } = rect;
  return (
    <div
      ref={triggerRef as RefObject<HTMLDivElement | null>}
      className={joinClassNames(anchorClass, "PlinthUI-PopoverTrigger-Hidden")}
      style={{ left, top, width, height }}
      tabIndex={-1}
    />
  );
}

/**
 * Takes unknown input, since callers may bypass the types. The defaults apply to undefined alone:
 * `{ left: 10, top: 5 }` passes, but a `top` of "20" or a `width` of null fails.
 */
function isAnchorRect(value: unknown): value is TargetRect {
  if (typeof value !== "object" || value === null) return false;
  const { left, top, width = 0, height = 0 } = value as Record<string, unknown>;
  return [left, top, width, height].every((length) => typeof length === "number");
}

interface RenderState {
  readonly isOpen: boolean;
}

type ByRenderState<Value> = Value | ((state: RenderState) => Value);

/** A value, or a function that computes it from the popover's state. */
function renderStateValue<Value>(value: ByRenderState<Value>, state: RenderState): Value {
  return resolveValue(value, state);
}

interface PopoverSurfaceProps extends PopoverBehaviorProps, BlockProps {
  readonly includeArrow?: boolean;
  /** Keeps the popover at a trigger that is scrolled, in place of closing it. */
  readonly shouldRepositionOnScroll?: boolean;
  readonly shouldContainFocus?: boolean;
  readonly disableFocusManagement?: boolean;
  readonly disableAnimation?: boolean;
  readonly className?: ByRenderState<string | undefined>;
  readonly style?: ByRenderState<CSSProperties | undefined>;
  readonly contentContainerClassName?: ByRenderState<string | undefined>;
  readonly contentContainerStyle?: ByRenderState<CSSProperties | undefined>;
  readonly underlayClassName?: ByRenderState<string | undefined>;
  readonly arrowClassName?: ByRenderState<string | undefined>;
  readonly arrowStyle?: ByRenderState<CSSProperties | undefined>;
  readonly portalClassName?: string;
  readonly portalStyle?: CSSProperties;
  /** Receives the popover's imperative methods. */
  readonly elementHandle?: Ref<{ readonly updatePosition: () => void }>;
  readonly ref?: Ref<HTMLDivElement>;
}

export interface PopoverContentProps extends PopoverSurfaceProps {
  /** Replaces the state of the `Popover` around. */
  readonly state?: OverlayTriggerState;
  readonly overlayProps?: OverlayTriggerAria["overlayProps"];
  /** The element to lie beside, where it isn't the trigger. */
  readonly triggerRef?: RefObject<HTMLElement | null>;
  readonly portalContainer?: Element;
  readonly children?: ReactNode | ((state: OverlayTriggerState) => ReactNode);
}

/** The floating surface of a popover, rendered while it is open. */
export function PopoverContent(props: PopoverContentProps) {
  // Props take precedence over the context, so the content can also work without a `Popover`
  // around it if it is given a state and a ref. Without a state it counts as closed, but without a
  // ref it can't be placed and throws.
  const context = useContext(popoverContext);
  const state = props.state ?? context.state;
  const triggerRef = props.triggerRef ?? context.triggerRef;
  if (!triggerRef) throw new Error("Invariant failed");
  // Resolved once for both the layer and the surface, so that they end up in the same container.
  const portalContainer = usePortalContainer(props.portalContainer);
  // Kept here and not in `PopoverContentCore`, which unmounts on closing, just when the layer
  // needs the last position.
  const [popoverStyle, setPopoverStyle] = useState<CSSProperties>({});
  const popoverContainerRef = useRef<HTMLDivElement>(null);
  return (
    <PopoverClickPreventionLayer
      isOpen={state?.isOpen ?? false}
      popoverContent={popoverContainerRef}
      portalContainer={portalContainer}
      style={popoverStyle}
    >
      {state?.isOpen && (
        <PopoverContentCore
          {...props}
          state={state}
          triggerRef={triggerRef}
          overlayProps={props.overlayProps ?? context.overlayTriggerAria?.overlayProps}
          portalContainer={portalContainer}
          setPopoverStyle={setPopoverStyle}
          popoverContainerRef={popoverContainerRef}
        />
      )}
    </PopoverClickPreventionLayer>
  );
}

/**
 * Narrows what is optional on `PopoverContent`: the core is mounted just while the popover is
 * open, so a state and a trigger ref are certain.
 */
interface PopoverContentCoreProps extends PopoverContentProps {
  readonly state: OverlayTriggerState;
  readonly triggerRef: RefObject<HTMLElement | null>;
  /** Called with the position of the surface. */
  readonly setPopoverStyle: (style: CSSProperties) => void;
  readonly popoverContainerRef: RefObject<HTMLDivElement | null>;
}

function PopoverContentCore({
  state,
  triggerRef,
  overlayProps,
  portalContainer,
  setPopoverStyle,
  popoverContainerRef,
  children,
  ref,
  ...props
}: PopoverContentCoreProps) {
  const { includeArrow = false, isNonModal = false } = props;
  // Shared with the content through the dialog context, and used as the scroll element where the
  // caller names none.
  const dialogRef = useRef<HTMLElement>(null);
  // A popover inside a modal has its own dialog, which must not use the modal's context.
  const dialogContext = useMemo(() => ({ ...OUTSIDE_MODAL, dialogRef }), []);
  const { popoverProps, underlayProps, arrowProps, placement } = usePlacedSurface(
    { ...props, scrollRef: props.scrollRef ?? dialogRef },
    state,
    triggerRef,
    popoverContainerRef,
  );
  useFocusBeyondFrame(popoverContainerRef);
  const { isOpen } = state;
  const { width } = useElementSize(triggerRef, isOpen);
  const side = arrowSideOf(placement);
  // The caller's style comes last and can override both the position and the trigger's width. A
  // trigger of 200 px sets the variable to "200px", which the stylesheet reads above and below the
  // trigger.
  const style: CSSProperties = {
    ...popoverProps.style,
    [propertyOf(triggerWidthVar)]: `${width}px`,
    ...renderStateValue(props.style, { isOpen }),
  };
  // Reports the merged style, so the layer also follows a position that the caller has overridden.
  useReport(style, setPopoverStyle);
  // Only a modal popover gets an underlay, so the page stays in use behind a non-modal one. The
  // dismiss buttons before and after the content let screen reader users close the popover from
  // either end.
  return (
    <Portal
      ref={ref}
      portalContainer={portalContainer}
      className={props.portalClassName}
      style={props.portalStyle}
      data-block-id={props["data-block-id"]}
      data-block-class={props["data-block-class"]}
      shouldContainFocus={props.shouldContainFocus}
      disableFocusManagement={props.disableFocusManagement}
    >
      {!isNonModal && (
        <div
          {...underlayProps}
          className={joinClassNames(
            underlayClass,
            "PlinthUI-Popover-Underlay",
            renderStateValue(props.underlayClassName, { isOpen }),
          )}
        />
      )}
      <div
        {...popoverProps}
        ref={popoverContainerRef}
        className={joinClassNames(
          containerVariants({ placement: placement ?? "bottom" }),
          !props.disableAnimation && enterAnimation({ placement: side }),
          "PlinthUI-Popover-ContentContainer",
          renderStateValue(props.className, { isOpen }),
        )}
        style={style}
        data-placement={placement === "center" ? "" : (placement ?? "")}
      >
        {includeArrow && (
          <PopoverArrow
            arrowProps={arrowProps}
            placement={side}
            className={renderStateValue(props.arrowClassName, { isOpen })}
            style={renderStateValue(props.arrowStyle, { isOpen })}
          />
        )}
        <DismissButton onDismiss={state.close} />
        <div
          {...overlayProps}
          className={joinClassNames(
            contentClass,
            "PlinthUI-Popover-Content",
            renderStateValue(props.contentContainerClassName, { isOpen }),
          )}
          style={renderStateValue(props.contentContainerStyle, { isOpen })}
        >
          <modalDialogContext.Provider value={dialogContext}>
            {resolveValue(children, state)}
          </modalDialogContext.Provider>
        </div>
        <DismissButton onDismiss={state.close} />
      </div>
    </Portal>
  );
}

/** How far the arrow stands out of the popover, in px. */
const ARROW_HEIGHT = 8;

function usePlacedSurface(
  props: PopoverSurfaceProps,
  state: OverlayTriggerState,
  triggerRef: RefObject<HTMLElement | null>,
  popoverRef: RefObject<HTMLDivElement | null>,
) {
  const { includeArrow = false, shouldRepositionOnScroll = false, offset = 2 } = props;
  const { container, shouldUseContainerAsBoundary } = useContext(overlayContainerContext);
  // An element given by the caller wins, and so does an explicit null. The container from the
  // context steps in just where the prop is undefined and the container is marked as a boundary.
  const boundaryElement =
    props.boundaryElement === undefined && shouldUseContainerAsBoundary
      ? container
      : props.boundaryElement;
  // The order of the spreads matters: the arrow's sizes come before `props` and can be overridden,
  // while what follows is settled here. With an arrow the default offset of 2 becomes 10, which
  // makes room for the arrow between trigger and surface.
  const surface = usePopoverOverlay(
    {
      ...(includeArrow && { arrowSize: 15, arrowBoundaryOffset: 4 }),
      ...props,
      containerPadding: props.containerPadding ?? 0,
      boundaryElement,
      offset: includeArrow ? offset + ARROW_HEIGHT : offset,
      triggerRef,
      popoverRef,
      shouldCloseOnScroll: !shouldRepositionOnScroll,
    },
    state,
  );
  const { updatePosition } = surface;
  // Disabled exactly when `shouldCloseOnScroll` is on, so a scroll either closes the popover or
  // moves it, never both.
  useRepositionOnScroll({
    triggerRef,
    updatePosition,
    isOpen: state.isOpen,
    boundaryElement,
    isDisabled: !shouldRepositionOnScroll,
  });
  useImperativeHandle(props.elementHandle, () => ({ updatePosition }), [updatePosition]);
  return surface;
}

/**
 * The style is a new object on each render, and reporting it sets state in the parent, which
 * renders this component again. Comparing the five values one by one ends that circle: the effect
 * runs again only when one of them, or `report`, changes. Size is left out because the layer
 * measures the surface itself.
 */
function useReport(style: CSSProperties, report: (style: CSSProperties) => void): void {
  const { left, right, top, bottom, zIndex } = style;
  const place = useMemo(
    () => ({ left, right, top, bottom, zIndex }),
    [left, right, top, bottom, zIndex],
  );
  useEffect(() => report(place), [place, report]);
}
