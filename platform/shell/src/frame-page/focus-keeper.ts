/** Notes who has the focus, and gives the function that gives it back. */
export type KeepFocus = () => () => void;

export interface FocusKeeperOptions {
  /** A page has the keyboard again, but not the element in it that had it before. */
  pageFocused(frame: HTMLIFrameElement): void;
}

/**
 * The window's document gets the source text of this function, so it may use nothing from outside of
 * itself.
 */
export function createFocusKeeper({ pageFocused }: FocusKeeperOptions): KeepFocus {
  return () => {
    const before = document.activeElement;
    return () => {
      if (!(before instanceof HTMLElement)) return;
      before.focus();
      if (before instanceof HTMLIFrameElement) pageFocused(before);
    };
  };
}
