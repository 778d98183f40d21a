/*
 * Builds the chat overlay, the thumbnail renderer and the zoom reader from the same parts. Views
 * and the zoom are asked for on demand, as the main window need not exist while this runs.
 */
import { createChatOverlayView } from "../window/chat-overlay-view.ts";
import { createOverlayView, type PageParts } from "../window/main-window.ts";
import { createThumbnailPage } from "../window/thumbnail-page.ts";
import { createThumbnailRenderer } from "../window/thumbnails.ts";
import type { Base } from "./base.ts";

/** The views of the floating chat and of thumbnails, and the zoom by which views are placed. */
export function composeWindow(parts: Base & PageParts & { appRendererUrl: string }) {
  return {
    chatOverlay: createChatOverlayView({
      // The window comes from the overlay at the time of the call; the parts are those given at
      // composition.
      createView: (window) => createOverlayView(parts, window),
      rendererUrl: () => parts.appRendererUrl,
    }),
    renderThumbnail: createThumbnailRenderer({
      page: createThumbnailPage({ session: parts.shell.session, mainWindow: parts.mainWindow }),
      system: parts.shell.system,
    }),
    pageZoomFactor(): number {
      const window = parts.mainWindow();
      // Throws rather than assuming a zoom of 1, which could put views in the wrong place.
      if (!window) throw new Error("no window to read the page zoom from");
      return window.zoomFactor;
    },
  };
}
