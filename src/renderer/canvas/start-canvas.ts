/*
 * Starts the canvas's background effects together and gives back one function that ends them.
 */
import { stopAll } from "../shared/store.ts";
import { startPagePruning } from "./canvas-messages.ts";
import { handleCanvasRequest } from "./canvas-request-handler.ts";
import { startContextAnnouncer } from "./context-announcer.ts";
import { startDocumentKeyboard } from "./document-keyboard.ts";
import { startDocumentSave } from "./save-events.ts";
import { startViewerMount } from "./viewer-mount.ts";

/** Starts the canvases' background effects. Returns the function that stops them. */
export function startCanvas(): () => void {
  // The arguments are evaluated in order, so each effect is already running, in the order listed,
  // before `stopAll` is called.
  return stopAll(
    startContextAnnouncer(),
    startPagePruning(),
    startDocumentSave(),
    startViewerMount(),
    startDocumentKeyboard(),
    kyrCanvasBridge.onRequest(handleCanvasRequest),
  );
}
