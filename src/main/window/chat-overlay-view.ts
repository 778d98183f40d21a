import type { ShellPage } from "@kyr/shell/page.ts";
import type { EmbeddedView, Rectangle, ShellWindow } from "@kyr/shell/window.ts";
import { withRejectionOrigin } from "../diagnostics/rejection-origin.ts";
import { recoverFromCrashes } from "./crash-recovery.ts";
import { crashIfHung } from "./viewer-page.ts";

/** How long the page may be busy, as with a long chat on a slow machine, until it counts as hung. */
const PATIENCE_MS = 30_000;

/** The transparent view in which the selected job's chat floats over the documents. */
export interface ChatOverlayView {
  /** Undefined while there is no view. */
  readonly page: ShellPage | undefined;
  /** Moves into a new window. The view is created when its first screen is `drawn`, or needed before. */
  attach(window: ShellWindow, drawn: Promise<void>): void;
  /** Shows the view at these window pixels, or hides it with null. */
  place(bounds: Rectangle | null): void;
  /** Closes the view and leaves the window, after which the overlay can move into another. */
  destroy(): void;
}

interface ChatOverlayParts {
  /** Adds a view on top of the window's others, whose page gets desktop events. */
  createView(window: ShellWindow): EmbeddedView;
  rendererUrl(): string;
}

/** Makes the overlay, which has no view until it is attached. */
export function createChatOverlayView(parts: ChatOverlayParts): ChatOverlayView {
  let window: ShellWindow | undefined;
  let view: EmbeddedView | undefined;
  let isShown = false;

  async function load({ page }: EmbeddedView): Promise<void> {
    const url = new URL(parts.rendererUrl());
    url.searchParams.set("overlay", "chat");
    await withRejectionOrigin(page.loadUrl(url.href), "chat-overlay.loadURL");
  }

  /** Creates the view, hidden. */
  function open(home: ShellWindow): EmbeddedView {
    const created = parts.createView(home);
    created.setBackgroundColor("#00000000");
    created.setVisible(false);
    isShown = false;
    void load(created);
    recoverFromCrashes(created.page, {
      load: () => load(created),
      // A crashed view would cover the document. The next placement loads it again.
      giveUp: () => created.setVisible(false),
    });
    return created;
  }

  return {
    get page() {
      return view?.page;
    },

    attach(home, drawn) {
      if (window) throw new Error("the chat overlay view is already attached");
      window = home;
      void drawn.then(() => {
        if (window === home) view ??= open(home);
      });
    },

    place(bounds) {
      if (!window) throw new Error("the chat overlay view is not attached to a window");
      if (!bounds && !view) return;
      view ??= open(window);
      // This page has been seen to hang for good on a busy machine, for an unknown reason in the browser.
      // The person still has the docked chat, and finds a working page when this one is shown again.
      if (!bounds && isShown) void crashIfHung(view.page, PATIENCE_MS);
      isShown = bounds !== null;
      if (!bounds) return view.setVisible(false);
      if (view.page.hasCrashed()) void load(view);
      const { x, y, width, height } = bounds;
      view.setBounds({ x, y, width, height });
      view.setVisible(true);
    },

    destroy() {
      const page = view?.page;
      window = undefined;
      view = undefined;
      if (page && !page.isDestroyed()) page.close();
    },
  };
}
