import type { ShellWindow } from "./window.ts";

/**
 * Questions to the person. They are modal to the window that is given, or else to the one that is
 * open; without any they stand in a small window of their own. A dialog whose window is closed counts
 * as dismissed.
 */
export interface Dialogs {
  /** Gives the index of the chosen button. */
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
  /** Index that a dismissed box answers. */
  cancelButton: number;
  message: string;
  /** Smaller text below the message; its line feeds are kept. */
  detail?: string;
}

export interface OpenDialogOptions {
  title: string;
  /** Whether one folder is asked for, which the person may create here, or one file. */
  pick: "folder" | "file";
}

export interface OpenDialogAnswer {
  cancelled: boolean;
  /** Absolute paths; empty when cancelled. */
  paths: string[];
}
