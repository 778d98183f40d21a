/*
 * Measures two things in layout effects: the height left above an on-screen keyboard, and the box
 * of the container that a modal is confined to. The exported hook turns them into a style for the
 * dialog and one for the area around it. A drawer is raised by the keyboard's height, while
 * another dialog moves to the top and is capped by the container's height too. Until a dialog
 * element is passed in, no height limit is set.
 */
import { themeTokenVars } from "@kyr/tokens/token-contract.ts";
import { type CSSProperties, useContext, useLayoutEffect, useMemo, useState } from "react";
import { overlayContainerContext } from "../overlays/overlay-contexts.ts";
import { willOpenKeyboard } from "../overlays/virtual-keyboard.ts";

/** The least height, in px, that the window loses to a keyboard. */
const KEYBOARD_THRESHOLD = 60;

/** How much of the visible height a drawer may take. */
const DRAWER_SHARE = 0.8;

/**
 * These three are CSS expressions, not numbers, so they can be combined with pixel values only
 * inside a calc().
 */
const GAP = themeTokenVars.spacing.xl;
const SAFE_TOP = "env(safe-area-inset-top, 0px)";
const SAFE_BOTTOM = "env(safe-area-inset-bottom, 0px)";

interface VisibleSize {
  readonly visibleHeight: number;
  readonly keyboardHeight: number;
}

/** Fits a modal's dialog, and the area that it is centred in, to the visual viewport. */
export function useDialogViewportSize(
  dialog: HTMLElement | null,
  isDrawer: boolean,
  shouldHandleVirtualKeyboard: boolean,
): { readonly dialogStyle: CSSProperties; readonly containerStyle: CSSProperties } {
  const size = useVisibleSize(dialog, shouldHandleVirtualKeyboard);
  const containerArea = useContainerArea();
  const { shouldContainOverlays, containerHeight } = useContext(overlayContainerContext);
  const isKeyboardOpen = size !== null && size.keyboardHeight > KEYBOARD_THRESHOLD;
  // The smaller height wins: 500 visible and a container of 400 give 400. A container height of 0
  // or undefined counts as no limit, so it can't collapse the dialog.
  const availableHeight = Math.min(
    size?.visibleHeight ?? 0,
    (shouldContainOverlays && containerHeight) || Number.POSITIVE_INFINITY,
  );
  const dialogStyle = useMemo(
    (): CSSProperties => ({
      ...(size && (isDrawer ? drawerFit(size) : dialogFit(availableHeight, isKeyboardOpen))),
      overflow: "auto",
      position: "relative",
    }),
    [size, isDrawer, availableHeight, isKeyboardOpen],
  );
  return {
    dialogStyle,
    containerStyle: isKeyboardOpen && !isDrawer ? { alignItems: "flex-start" } : containerArea,
  };
}

/**
 * With 800px of window and 500px visible, the keyboard takes 300px: the drawer is at most 400px
 * high and, being positioned relatively, moves up by 300px.
 */
function drawerFit({ visibleHeight, keyboardHeight }: VisibleSize): CSSProperties {
  return { maxHeight: DRAWER_SHARE * visibleHeight, bottom: keyboardHeight };
}

/**
 * Leaves a gap and the safe area free at both ends. With the keyboard open the dialog is aligned
 * to the top, so the upper gap has to come from the offset.
 */
function dialogFit(availableHeight: number, isKeyboardOpen: boolean): CSSProperties {
  return {
    maxHeight: `calc(${availableHeight}px - (2 * ${GAP} + ${SAFE_TOP} + ${SAFE_BOTTOM}))`,
    ...(isKeyboardOpen && { top: `calc(${SAFE_TOP} + ${GAP})` }),
  };
}

/** The size of the area above the on-screen keyboard; undefined while there is no dialog to fit. */
function useVisibleSize(
  dialog: HTMLElement | null,
  shouldHandleVirtualKeyboard: boolean,
): VisibleSize | null {
  const [size, setSize] = useState<VisibleSize | null>(null);
  useLayoutEffect(() => {
    const view = dialog?.ownerDocument.defaultView;
    if (!view) return setSize(null);
    // Without keyboard handling the full window height is used, which makes the keyboard height 0.
    const viewport = shouldHandleVirtualKeyboard ? view.visualViewport : null;
    const measure = () => {
      const visibleHeight = viewport?.height ?? view.innerHeight;
      const keyboardHeight = view.innerHeight - visibleHeight;
      // Returning the previous object when both numbers are equal lets React skip a render.
      setSize((last) =>
        last?.visibleHeight === visibleHeight && last.keyboardHeight === keyboardHeight
          ? last
          : { visibleHeight, keyboardHeight },
      );
      if (keyboardHeight > KEYBOARD_THRESHOLD) showFocusedField(view.document);
    };
    measure();
    view.addEventListener("resize", measure);
    view.visualViewport?.addEventListener("resize", measure);
    return () => {
      view.removeEventListener("resize", measure);
      view.visualViewport?.removeEventListener("resize", measure);
    };
  }, [dialog, shouldHandleVirtualKeyboard]);
  return size;
}

function showFocusedField({ activeElement }: Document): void {
  if (willOpenKeyboard(activeElement)) {
    activeElement?.scrollIntoView({ behavior: "smooth", block: "center" });
  }
}

/**
 * One shared object, so that setting it again is no change of state.
 */
const NO_AREA: CSSProperties = {};

/** The position of a modal that covers a single container but is rendered outside it. */
function useContainerArea(): CSSProperties {
  const { container, shouldContainOverlays, isContainerPositioned, portalContainer } =
    useContext(overlayContainerContext);
  // A missing container or portal container also counts as elsewhere, because neither can show
  // that one contains the other.
  const isElsewhere = !isContainerPositioned || !container?.contains(portalContainer ?? null);
  const isMeasured = shouldContainOverlays === true && isElsewhere;
  const [area, setArea] = useState(NO_AREA);
  useLayoutEffect(() => {
    if (!isMeasured) return setArea(NO_AREA);
    const measure = () => {
      const { x = 0, y = 0, width = 0, height = 0 } = container?.getBoundingClientRect() ?? {};
      setArea({ position: "absolute", left: x, top: y, width, height });
    };
    // The first measurement runs before the browser paints; the observer repeats it when the
    // container's size changes.
    measure();
    if (!container) return;
    const observer = new ResizeObserver(measure);
    observer.observe(container);
    return () => observer.disconnect();
  }, [container, isMeasured]);
  return area;
}
