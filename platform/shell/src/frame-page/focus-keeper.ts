import type { Views } from "./views.ts";

/**
 * Takes the focus from whatever has it, for a dialog or menu over the pages. Returns the function that
 * restores it once that has closed.
 */
export type KeepFocus = () => () => void;

/** Injected as source text: it must not refer to anything outside itself. */
export function createFocusKeeper(views: Pick<Views, "isInPage" | "restoreFocus">): KeepFocus {
  return () => {
    const before = document.activeElement as HTMLElement | null;
    const wasInPage = views.isInPage();
    // A closing dialog would restore the focus by itself, and not always to the right page.
    before?.blur();
    return () => {
      if (wasInPage) views.restoreFocus();
      else before?.focus();
      // What was covered must not take a press that was meant for the cover; see `guardFromStrayPresses`.
      const data = "kyr-uncovered";
      for (const { contentWindow } of document.querySelectorAll("iframe"))
        contentWindow!.postMessage(data, "*");
      // The window's own dialogs are told at once, because a press can overtake a message.
      window.dispatchEvent(new MessageEvent("message", { source: window, data }));
    };
  };
}
