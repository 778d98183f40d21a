import { type CSSProperties, createContext, type RefObject } from "react";
import type { OverlayTriggerAria } from "react-aria/useOverlayTrigger";
import type { OverlayTriggerState } from "react-stately/useOverlayTriggerState";

interface ModalContextValue extends Partial<OverlayTriggerAria> {
  /** Null outside a `Modal`. */
  readonly state: OverlayTriggerState | null;
}

export const modalContext = createContext<ModalContextValue>({ state: null });

/** What the surrounding overlay provides to a dialog. */
interface ModalDialogContextValue {
  /** Whether the modal slides in from the bottom. */
  readonly isDrawer: boolean;
  readonly closeDrawer: () => void;
  /** Fits the dialog to the part of the window that can be seen. */
  readonly dialogStyle: CSSProperties;
  /** Filled with the dialog's element. */
  readonly dialogRef?: RefObject<HTMLElement | null>;
  /** Receives the dialog's element, so that it can be measured. */
  readonly setDialogElement: (element: HTMLElement | null) => void;
  readonly isWithinModal: boolean;
}

export const OUTSIDE_MODAL: ModalDialogContextValue = {
  isDrawer: false,
  closeDrawer: () => {},
  dialogStyle: {},
  setDialogElement: () => {},
  isWithinModal: false,
};

export const modalDialogContext = createContext(OUTSIDE_MODAL);
