import { stopAll } from "../shared/store.ts";
import { startPagePruning } from "./canvas-messages.ts";
import { handleCanvasRequest } from "./canvas-request-handler.ts";
import { startContextAnnouncer } from "./context-announcer.ts";
import { startDocumentSave } from "./save-events.ts";
import { startViewerMount } from "./viewer-mount.ts";

/** Starts all that the canvases do without being asked by the person. Returns the function that stops it. */
export function startCanvas(): () => void {
  return stopAll(
    startContextAnnouncer(),
    startPagePruning(),
    startDocumentSave(),
    startViewerMount(),
    kyrCanvasBridge.onRequest(handleCanvasRequest),
  );
}
