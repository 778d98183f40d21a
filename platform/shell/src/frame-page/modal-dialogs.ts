import type { KeepFocus } from "./focus-keeper.ts";

/** Shows a modal dialog, and returns the function that closes it and restores the focus. */
export type OpenDialog = (dialog: HTMLDialogElement, dismiss: () => void) => () => void;

/** Injected as source text: it must not refer to anything outside itself. */
export function createDialogOpener(keepFocus: KeepFocus): OpenDialog {
  return (dialog, dismiss) => {
    const giveFocusBack = keepFocus();
    dialog.oncancel = (event) => {
      event.preventDefault();
      dismiss();
    };
    document.body.append(dialog);
    window.focus();
    dialog.showModal();
    return () => {
      dialog.close();
      dialog.remove();
      giveFocusBack();
    };
  };
}
