import type { ShellWindow } from "./window.ts";

/**
 * Dialogs are modal to the given window, or else to the open one; without a window they open a
 * small one of their own. Closing the window dismisses the dialog.
 */
export interface Dialogs {
  /** Resolves to the index of the chosen button. */
  showMessageBox(options: MessageBoxOptions, window?: ShellWindow): Promise<number>;
  showOpenDialog(options: OpenDialogOptions, window?: ShellWindow): Promise<OpenDialogAnswer>;
  /** Shows a failure and waits until it is dismissed. May be called before the app is ready. */
  showErrorBox(title: string, text: string): Promise<void>;
}

export interface MessageBoxOptions {
  type: "warning" | "info" | "error";
  buttons: string[];
  /** Index of the button that has the focus at first. */
  defaultButton: number;
  /** The box can appear while the person does something else, which must not answer it. */
  interrupts?: boolean;
  /** The index that is returned when the box is dismissed. */
  cancelButton: number;
  message: string;
  /** Smaller text below the message; its line feeds are kept. */
  detail?: string;
}

export interface OpenDialogOptions {
  title: string;
  /** Whether to pick one folder, which the person may create in the picker, or one file. */
  pick: "folder" | "file";
}

export interface OpenDialogAnswer {
  cancelled: boolean;
  /** Absolute paths; empty when cancelled. */
  paths: string[];
}
