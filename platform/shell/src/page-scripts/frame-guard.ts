export interface FrameGuardOptions {
  /** The key combinations of the application menu, as `keysOf` in this function writes them. */
  accelerators: string[];
  devTools: boolean;
}

declare global {
  /** Replaces the key combinations of the application menu. */
  var kyrSetAccelerators: (accelerators: string[]) => void;
  /**
   * Gives the focus back to the element that had it when the frame lost it, as soon as the frame has
   * it again. Resolves to true when that element is a frame itself.
   */
  var kyrRestoreFocus: () => Promise<boolean>;
}

/**
 * Keeps a frame of the app from behaving like one of a browser: the application menu's keys reach
 * the app, and the browser's own keys, its context menu, its handling of dropped files and
 * addresses that hold a document themselves do nothing. Whatever the page handles itself is left to
 * it.
 *
 * Pages get the source text of this function, so it may use nothing from outside of itself.
 */
export function startFrameGuard({ accelerators, devTools }: FrameGuardOptions): void {
  const EDITING =
    /^(Control|Meta)\+([acvxyzbiu]|Shift\+[vzu]|(Shift\+)?(Arrow.*|Home|End|Backspace|Delete|Enter|Insert))$/;
  const DEV_TOOLS = /^(F12|(Control|Meta)\+(Shift|Alt)\+[ijc])$/;
  const BROWSER_KEYS =
    /^((Shift\+)?F(1|3|5|6|7|11|12)|Shift\+Escape|Browser.*|Alt\+(Shift\+)?(Arrow.*|Home|[a-z])|(Control|Meta)\+.*)$/;
  let current = new Set(accelerators);
  globalThis.kyrSetAccelerators = (changed) => {
    current = new Set(changed);
  };

  let lostFocus: Element | null = null;
  document.addEventListener("focusin", () => {
    lostFocus = null;
  });
  document.addEventListener("focusout", (event) => {
    lostFocus = event.target as Element;
  });
  globalThis.kyrRestoreFocus = async () => {
    const element = lostFocus;
    if (!(element instanceof HTMLElement)) return false;
    for (let tries = 0; !document.hasFocus() && tries < 20; tries++) {
      await new Promise((resolve) => setTimeout(resolve, 5));
    }
    if (document.hasFocus()) element.focus({ preventScroll: true });
    return element instanceof HTMLIFrameElement;
  };

  // The window's document can't see to which of its pages the keyboard goes.
  if (window !== window.top) {
    window.addEventListener("focus", () => kyrPost("^focus"));
    window.addEventListener("blur", () => kyrPost("^blur"));
  }

  function keysOf(event: KeyboardEvent): string {
    const key = event.key.length === 1 ? event.key.toLowerCase() : event.key;
    // The sign on a key says already whether Shift was needed for it.
    const isSign = key.length === 1 && key.toUpperCase() === key;
    const held = [
      event.ctrlKey && "Control",
      event.metaKey && "Meta",
      event.altKey && "Alt",
      event.shiftKey && !isSign && "Shift",
    ];
    return [...held.filter(Boolean), key].join("+");
  }

  window.addEventListener("keydown", (event) => {
    // Only the person chooses from the menu, and no script of a page in their place.
    if (!event.isTrusted || event.defaultPrevented || event.isComposing) return;
    const keys = keysOf(event);
    if (current.has(keys)) {
      event.preventDefault();
      kyrPost(`!${keys}`);
    } else if (
      BROWSER_KEYS.test(keys) &&
      !EDITING.test(keys) &&
      !(devTools && DEV_TOOLS.test(keys))
    ) {
      event.preventDefault();
    }
  });

  window.addEventListener("contextmenu", (event) => event.preventDefault());

  // The browser would go back and forward with a mouse's side buttons, and zoom the whole window.
  window.addEventListener("mouseup", (event) => {
    if (event.button > 2) event.preventDefault();
  });
  // The browser sometimes forgets to ask a listener about the wheel that is older than the document.
  window.addEventListener("DOMContentLoaded", () => {
    window.addEventListener("wheel", (event) => event.ctrlKey && event.preventDefault(), {
      passive: false,
    });
  });

  for (const type of ["dragover", "drop"] as const) {
    window.addEventListener(type, (event) => {
      if (event.defaultPrevented || !event.dataTransfer?.types.includes("Files")) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = "none";
    });
  }

  window.navigation?.addEventListener("navigate", (event) => {
    const isDocumentItself = /^(data|blob|javascript|filesystem|about):/i.test(
      event.destination.url,
    );
    if (isDocumentItself && !event.hashChange && event.cancelable) event.preventDefault();
  });
}
