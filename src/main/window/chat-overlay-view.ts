import type { ShellPage } from "@kyr/shell/page.ts";
import type { EmbeddedView, Rectangle, ShellWindow } from "@kyr/shell/window.ts";
import { withRejectionOrigin } from "../diagnostics/rejection-origin.ts";
import { recoverFromCrashes } from "./crash-recovery.ts";
import { crashIfHung } from "./viewer-page.ts";

/** How long the page may be busy, as with a long chat on a slow machine, until it counts as hung. */
const PATIENCE_MS = 30_000;

/** The transparent view in which the selected job's chat floats over the documents. */
export interface ChatOverlayView {
  /** Undefined while no view is attached. */
  readonly page: ShellPage | undefined;
  /** Creates the view in a new window, hidden. Its page loads when the window's first screen is `drawn`. */
  attach(window: ShellWindow, drawn: Promise<void>): ShellPage;
  /** Shows the view at these window pixels, or hides it with null. */
  place(bounds: Rectangle | null): void;
  /** Closes the view, after which another can be attached. */
  destroy(): void;
}

interface ChatOverlayParts {
  /** Adds a view on top of the window's others, whose page gets desktop events. */
  createView(window: ShellWindow): EmbeddedView;
  rendererUrl(): string;
}

/** Makes the overlay, which has no view until it is attached. */
export function createChatOverlayView(parts: ChatOverlayParts): ChatOverlayView {
  let view: EmbeddedView | undefined;
  let isShown = false;

  async function load({ page }: EmbeddedView): Promise<void> {
    const url = new URL(parts.rendererUrl());
    url.searchParams.set("overlay", "chat");
    if (!page.isDestroyed())
      await withRejectionOrigin(page.loadUrl(url.href), "chat-overlay.loadURL");
  }

  return {
    get page() {
      return view?.page;
    },

    attach(window, drawn) {
      if (view) throw new Error("the chat overlay view is already attached");
      const created = parts.createView(window);
      view = created;
      view.setBackgroundColor("#00000000");
      view.setVisible(false);
      isShown = false;
      void drawn.then(() => load(created));
      recoverFromCrashes(created.page, {
        load: () => load(created),
        // A crashed view would cover the document. The next placement loads it again.
        giveUp: () => created.setVisible(false),
      });
      return created.page;
    },

    place(bounds) {
      if (!view) throw new Error("the chat overlay view is not attached to a window");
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
      view = undefined;
      if (page && !page.isDestroyed()) page.close();
    },
  };
}
