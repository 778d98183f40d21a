/*
 * Shows content above the page while a modal is open, with an underlay, animation, focus handling
 * and rules for closing. The outer component keeps the open state in a context; the content reads
 * it and stays mounted until its closing animation has ended. While mounted, it settles whether it
 * is a drawer, which part of the page it covers and whether a press outside may close it. A second
 * context tells the dialog inside its mode and size limits and brings back its element, and a
 * third lets popovers inside report whether they are open.
 */
import { AnimatePresence, type HTMLMotionProps, motion, useIsPresent } from "motion/react";
import {
  type ReactNode,
  type Ref,
  useCallback,
  useContext,
  useMemo,
  useRef,
  useState,
} from "react";
import type {
  OverlayTriggerProps,
  OverlayTriggerState,
} from "react-stately/useOverlayTriggerState";
import { modalContext, modalDialogContext } from "../overlays/modal-contexts.ts";
import { type OverlayContainer, overlayContainerContext } from "../overlays/overlay-contexts.ts";
import { popoverSafetyContext } from "../overlays/popover-contexts.ts";
import { Portal, usePortalContainer } from "../overlays/portal.tsx";
import { useFocusBeyondFrame } from "../overlays/use-focus-beyond-frame.ts";
import { useOverlayOpening } from "../overlays/use-overlay-opening.ts";
import { joinClassNames } from "../styles/join-class-names.ts";
import { ThemeContext } from "../theme/theme-context.ts";
import { useDevice } from "../theme/use-device.ts";
import { resolveValue } from "../utils/resolve-value.ts";
import type { RootProps } from "../utils/root-props.ts";
import { areaVariants, contentVariants, underlayVariants } from "./modal-styles.css.ts";
import { useDialogViewportSize } from "./use-dialog-viewport-size.ts";
import { useModalBehavior, usePortalBoundRef } from "./use-modal-behavior.ts";

export interface ModalProps extends OverlayTriggerProps {
  readonly children?: ReactNode;
}

/** Holds whether a modal is open, for the content within. */
export function Modal({ children, ...stateProps }: ModalProps) {
  const [state, aria] = useOverlayOpening("dialog", stateProps);
  const context = useMemo(() => ({ state, ...aria }), [state, aria]);
  return <modalContext.Provider value={context}>{children}</modalContext.Provider>;
}

/**
 * A setting that is either fixed or worked out from whether the modal is a drawer at the moment.
 */
type ByDrawerMode = boolean | ((isDrawer: boolean) => boolean);

interface ModalContentCoreProps extends RootProps {
  /** The content, normally a `Dialog`. */
  readonly children?: ReactNode | ((state: OverlayTriggerState) => ReactNode);
  /** Whether a press outside closes the modal; true by default. */
  readonly isDismissable?: ByDrawerMode;
  readonly isKeyboardDismissDisabled?: ByDrawerMode;
  /** Slides the content in from the bottom: always, or with "auto" on mobile devices. */
  readonly enableDrawer?: boolean | "auto";
  /** Whether pressing an element outside may close the modal; any may by default. */
  readonly shouldCloseOnInteractOutside?: (element: Element) => boolean;
  /** Also sets the `inert` attribute on the page behind. */
  readonly UNSAFE_enableInert?: ByDrawerMode;
  readonly disableAnimation?: boolean;
  readonly disableFocusManagement?: boolean;
  readonly portalContainer?: HTMLElement;
  readonly ref?: Ref<HTMLDivElement>;
}

export interface ModalContentProps extends ModalContentCoreProps {
  /** Whether a modal that is initially open plays its opening animation; true by default. */
  readonly shouldAnimateOnMount?: boolean;
}

/** A surface above the page, rendered while the enclosing `Modal` is open. */
export function ModalContent({ shouldAnimateOnMount = true, ...props }: ModalContentProps) {
  // AnimatePresence keeps the content mounted after isOpen turns false, until its exit animation
  // ends. Only an explicit false leaves the content out: with no modal around, there is no state,
  // and the core has to render so that it can throw its error.
  const { state } = useContext(modalContext);
  return (
    <AnimatePresence initial={shouldAnimateOnMount && !props.disableAnimation}>
      {state?.isOpen !== false && <ModalContentCore key="content" {...props} />}
    </AnimatePresence>
  );
}

function ModalContentCore(props: ModalContentCoreProps) {
  const { state } = useContext(modalContext);
  if (!state) throw new Error("ModalContent must be a child of Modal");
  const { children, enableDrawer = false, disableAnimation = false } = props;
  // False once the modal is closed and the content is only still there to animate out.
  const isPresent = useIsPresent();
  const device = useDevice();
  // With "auto" this follows the device, so an open modal can change its form when the device
  // class changes; true makes a drawer everywhere.
  const isDrawer = enableDrawer === "auto" ? device === "mobile" : enableDrawer;
  const overlayContainer = useContext(overlayContainerContext);
  const isContained = overlayContainer.shouldContainOverlays ?? false;
  const portalContainer = usePortalContainer(props.portalContainer);
  const modalRef = usePortalBoundRef<HTMLDivElement>(portalContainer);
  const [popoverSafety, areAllPopoversClosed] = usePopoverSafety();
  // Presses outside are ignored for as long as a popover inside counts as open, whatever the props
  // say. The settings given per mode are resolved here, so the hook sees plain values.
  const { modalProps, underlayProps } = useModalBehavior(
    {
      isDismissable: areAllPopoversClosed && resolveValue(props.isDismissable ?? true, isDrawer),
      isKeyboardDismissDisabled: resolveValue(props.isKeyboardDismissDisabled ?? false, isDrawer),
      // The reach is tested first, so the caller's function is not asked about elements that a
      // contained modal ignores anyway.
      shouldCloseOnInteractOutside: (element) =>
        isWithinReach(element, overlayContainer, portalContainer) &&
        (props.shouldCloseOnInteractOutside?.(element) ?? true),
      root: coveredRoot(overlayContainer, portalContainer),
      shouldUseInert: resolveValue(props.UNSAFE_enableInert ?? false, isDrawer),
    },
    state,
    modalRef,
  );
  useFocusBeyondFrame(modalRef);
  // The container's style goes to the portal below, after the caller's style and thus overriding
  // it; the dialog's own part travels in the context.
  const { dialogContext, containerStyle } = useDialogContext(isDrawer, state.close);
  const motionOf = disableAnimation ? STILL : isDrawer ? DRAWER_MOTION : DIALOG_MOTION;
  return (
    <modalDialogContext.Provider value={dialogContext}>
      <popoverSafetyContext.Provider value={popoverSafety}>
        <Portal
          ref={props.ref}
          portalContainer={portalContainer}
          isExiting={!isPresent}
          disableFocusManagement={props.disableFocusManagement}
          className={joinClassNames(areaVariants({ isContained, isDrawer }), props.className)}
          // While it animates out, it lets pointer events through.
          style={{
            ...props.style,
            ...containerStyle,
            ...(!isPresent && { pointerEvents: "none" }),
          }}
          data-block-id={props["data-block-id"]}
          data-block-class={props["data-block-class"]}
        >
          <motion.div
            {...underlayProps}
            {...(disableAnimation ? STILL : UNDERLAY_MOTION)}
            className={joinClassNames(underlayVariants({ isContained }), "PlinthUI-Modal-Underlay")}
            data-testid="underlay"
          />
          <motion.div
            {...(modalProps as object)}
            {...motionOf}
            ref={modalRef}
            className={joinClassNames(contentVariants({ isDrawer }), "PlinthUI-Modal-Content")}
            data-drawer={isDrawer || undefined}
          >
            {resolveValue(children, state)}
          </motion.div>
        </Portal>
      </popoverSafetyContext.Provider>
    </modalDialogContext.Provider>
  );
}

type Motion = Pick<HTMLMotionProps<"div">, "initial" | "animate" | "exit" | "transition">;

const TWEEN = { type: "tween", duration: 0.3, ease: "easeOut" } as const;
/**
 * Has no exit, so AnimatePresence removes the content at once when the modal closes.
 */
const STILL: Motion = { initial: false };
/**
 * The helper is a function declaration and can be called above its definition, but TWEEN is a
 * constant and has to stay above these lines.
 */
const UNDERLAY_MOTION = inAndOut({ opacity: 0 }, { opacity: 1 }, TWEEN);
const DRAWER_MOTION = inAndOut({ y: "100%" }, { y: 0 }, TWEEN);
const DIALOG_MOTION = inAndOut(
  { opacity: 0, scale: 0.95 },
  { opacity: 1, scale: 1 },
  { type: "spring", duration: 0.3 },
);

function inAndOut(
  closed: Extract<Motion["exit"], object>,
  open: Extract<Motion["animate"], object>,
  transition: Motion["transition"],
): Motion {
  // The closed state is both start and end, so the content leaves the way it came: a drawer rises
  // from 100% of its height to 0 and sinks back to 100%.
  return { initial: closed, animate: open, exit: closed, transition } as Motion;
}

/**
 * The element behind the modal, which is locked against scrolling and hidden from screen readers.
 */
function coveredRoot(
  { container, shouldContainOverlays }: OverlayContainer,
  portalContainer: Element | undefined,
): HTMLElement {
  // Only a container that overlays keep to is covered alone. In the other cases the whole body is,
  // taken from the document that the portal's element belongs to, which may differ from the global
  // one.
  if (shouldContainOverlays && container) return container;
  return (portalContainer ?? container)?.ownerDocument.body ?? document.body;
}

/** A modal that covers only a container ignores presses outside that container. */
function isWithinReach(
  element: Element,
  { container, shouldContainOverlays }: OverlayContainer,
  portalContainer: Element | undefined,
): boolean {
  if (!shouldContainOverlays) return true;
  // The portal's element counts as well as the container, because the underlay is rendered there
  // and a press on it has to be able to close the modal.
  return [container, portalContainer].some((each) => each?.contains(element));
}

/**
 * Counts the popovers inside that are open, or were a moment ago. While there are any, a press outside
 * is meant for them.
 */
function usePopoverSafety() {
  const [openPopovers, setOpenPopovers] = useState(0);
  const setIsPopoverSafelyClosed = useCallback((isClosed: boolean) => {
    // Two popovers opening lead from 0 to 2, and only when both have reported their closing is it
    // 0 again. The reports must come in pairs, since a closing without an opening would make the
    // count negative and block dismissal. The updater form keeps reports made in the same batch
    // from overwriting each other.
    setOpenPopovers((count) => count + (isClosed ? -1 : 1));
  }, []);
  // Stays the same object, so a change of the count does not make popovers render again through
  // the context.
  const safety = useMemo(() => ({ setIsPopoverSafelyClosed }), [setIsPopoverSafelyClosed]);
  return [safety, openPopovers === 0] as const;
}

function useDialogContext(isDrawer: boolean, closeDrawer: () => void) {
  // State rather than a ref alone, so that the size is worked out again once the dialog has
  // mounted or been replaced.
  const [dialog, setDialogElement] = useState<HTMLElement | null>(null);
  const { shouldHandleVirtualKeyboard } = useContext(ThemeContext);
  const { dialogStyle, containerStyle } = useDialogViewportSize(
    dialog,
    isDrawer,
    shouldHandleVirtualKeyboard,
  );
  const dialogRef = useRef<HTMLElement>(null);
  // The ref and the state setter keep their identity and so are not among the dependencies. The
  // context changes with the mode, the close function or the style, and each change renders the
  // dialog again.
  const dialogContext = useMemo(
    () => ({
      isDrawer,
      closeDrawer,
      dialogStyle,
      dialogRef,
      setDialogElement,
      isWithinModal: true,
    }),
    [isDrawer, closeDrawer, dialogStyle],
  );
  return { dialogContext, containerStyle };
}
