/** Takes the focus from whoever has it, and gives the function that gives it back. */
export type KeepFocus = () => () => void;

export interface FocusKeeperOptions {
  /** The page that has the keyboard. */
  focusedPage(): HTMLIFrameElement | undefined;
  /** A page has the keyboard again, but not the element in it that had it before. */
  pageFocused(frame: HTMLIFrameElement): void;
}

/**
 * The window's document gets the source text of this function, so it may use nothing from outside of
 * itself.
 */
export function createFocusKeeper({ focusedPage, pageFocused }: FocusKeeperOptions): KeepFocus {
  return () => {
    const { activeElement } = document;
    const before = focusedPage() ?? activeElement;
    // A dialog that closes would give it back by itself, and not always to the right page.
    if (activeElement instanceof HTMLElement) activeElement.blur();
    return () => {
      if (!(before instanceof HTMLElement)) return;
      before.focus();
      if (before instanceof HTMLIFrameElement) pageFocused(before);
    };
  };
}
