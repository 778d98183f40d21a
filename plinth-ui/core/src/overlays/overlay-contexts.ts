import { createContext } from "react";

/** An element that confines overlays, in place of the whole window. */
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
