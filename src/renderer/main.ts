// First, because it orders the layers of all styles.
import "./styles.css";
import { startFollowingSystemColourScheme } from "./colour-scheme.ts";
import { loadPdfSdk } from "./viewer-engines.ts";
import { isChatOverlayMode, isViewerServiceMode } from "./viewer-mode.ts";
import { startViewerService } from "./viewer-service.ts";

// Each mode loads only its own code. The viewer's service must listen before the page has loaded,
// so it is the one that is imported statically.

startFollowingSystemColourScheme(document, window);

if (isViewerServiceMode(location.search)) {
  loadPdfSdk();
  startViewerService();
} else void startComponentTree(isChatOverlayMode(location.search));

async function startComponentTree(isOverlay: boolean): Promise<void> {
  const [{ renderPage }, Page] = await Promise.all([
    import("./render-page.tsx"),
    isOverlay
      ? import("./chat-overlay.tsx").then(({ ChatOverlayApp }) => ChatOverlayApp)
      : import("./app.tsx").then(({ App }) => App),
  ]);
  renderPage(Page, { transparent: isOverlay });
}
