import { createContext, type RefObject } from "react";
import type { OverlayTriggerAria } from "react-aria/useOverlayTrigger";
import type { OverlayTriggerState } from "react-stately/useOverlayTriggerState";

interface PopoverContextValue {
  /** Null outside a `Popover`. */
  readonly state: OverlayTriggerState | null;
  readonly overlayTriggerAria?: OverlayTriggerAria;
  /** The element that the popover belongs to and lies beside. */
  readonly triggerRef?: RefObject<HTMLElement | null>;
}

export const popoverContext = createContext<PopoverContextValue>({ state: null });

/** The props with which a button opens the enclosing popover. */
export interface PopoverTriggerContextValue extends Partial<OverlayTriggerAria["triggerProps"]> {
  /** Whether the popover is open. */
  readonly isSelected: boolean;
  readonly ref?: RefObject<HTMLElement | null>;
}

export const popoverTriggerContext = createContext<PopoverTriggerContextValue>({
  isSelected: false,
});

interface PopoverSafety {
  /**
   * Called with `false` when a popover opens, and `true` once it has been closed for long enough
   * that the press which closed it is over.
   */
  readonly setIsPopoverSafelyClosed: (isClosed: boolean) => void;
}

/** How popovers keep the modal around them from closing together with them. */
export const popoverSafetyContext = createContext<PopoverSafety>({
  setIsPopoverSafelyClosed: () => {},
});
