import { createContext, useContext, useLayoutEffect } from "react";

interface OverlayFocus {
  /** Whether Tab stays inside the overlay. */
  readonly contain: boolean;
  readonly setContain: (contain: boolean) => void;
}

/** The focus of the overlay around a component; nothing outside of overlays. */
export const overlayFocusContext = createContext<OverlayFocus | null>(null);

/** Keeps Tab inside the enclosing overlay from now on. */
export function useOverlayFocusContainment(): void {
  const setContain = useContext(overlayFocusContext)?.setContain;
  useLayoutEffect(() => {
    setContain?.(true);
  }, [setContain]);
}

/** An element that overlays keep to instead of the whole window. */
export interface OverlayContainer {
  readonly container?: HTMLElement;
  /** Whether modals lie over the container alone. */
  readonly shouldContainOverlays?: boolean;
  /** Whether the container is positioned, so that insets count from it. */
  readonly isContainerPositioned?: boolean;
  /** In px. */
  readonly containerHeight?: number;
  /** In px. */
  readonly containerWidth?: number;
  /** Where the container's overlays are rendered. */
  readonly portalContainer?: HTMLElement;
  /** Whether popovers stay within the container. */
  readonly shouldUseContainerAsBoundary?: boolean;
}

export const overlayContainerContext = createContext<OverlayContainer>({});
