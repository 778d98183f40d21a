import type { KeepFocus } from "./focus-keeper.ts";

/** Shows a dialog over the window's pages, with the keyboard, and gives the function that ends it. */
export type OpenDialog = (dialog: HTMLDialogElement, dismiss: () => void) => () => void;

/**
 * The window's document gets the source text of this function, so it may use nothing from outside of
 * itself.
 */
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
