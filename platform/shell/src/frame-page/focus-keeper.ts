import type { Views } from "./views.ts";

/** Takes the focus from whatever has it, and returns the function that restores it. */
export type KeepFocus = () => () => void;

/** Injected as source text: it must not refer to anything outside itself. */
export function createFocusKeeper(views: Pick<Views, "isInPage" | "restoreFocus">): KeepFocus {
  return () => {
    const before = document.activeElement as HTMLElement | null;
    const wasInPage = views.isInPage();
    // A closing dialog would restore the focus by itself, and not always to the right page.
    before?.blur();
    return () => (wasInPage ? views.restoreFocus() : before?.focus());
  };
}
