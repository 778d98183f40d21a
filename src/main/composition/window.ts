import { createChatOverlayView } from "../window/chat-overlay-view.ts";
import { createOverlayView, type PageParts } from "../window/main-window.ts";
import type { Base } from "./base.ts";

/** The view of the floating chat, and the zoom by which views are placed. */
export function composeWindow(parts: Base & PageParts & { appRendererUrl: string }) {
  return {
    chatOverlay: createChatOverlayView({
      createView: (window) => createOverlayView(parts, window),
      rendererUrl: () => parts.appRendererUrl,
    }),
    pageZoomFactor(): number {
      const window = parts.mainWindow();
      if (!window) throw new Error("no window to read the page zoom from");
      return window.page.zoomFactor;
    },
  };
}
