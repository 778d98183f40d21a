import { createCanvasContextRegistry } from "../canvas/canvas-context.ts";
import { createCanvasRequester } from "../canvas/canvas-requests.ts";
import { canvasPageOrigin, canvasPageUrl, createCanvasStore } from "../canvas/canvas-store.ts";
import type { ShellServerTransport } from "../pages/shell-server-transport.ts";
import type { Base } from "./base.ts";

export type Canvas = ReturnType<typeof composeCanvas>;

/** The pages that agents write, and what the main page reports about each job's canvas. */
export function composeCanvas({ shell, mainWindow }: Base, transport: ShellServerTransport) {
  const canvasStore = createCanvasStore();
  return {
    canvasStore,
    canvasContexts: createCanvasContextRegistry(),
    requestCanvasOp: createCanvasRequester(transport),
    /** The frame that shows a canvas page. A link within the page adds a fragment to its address. */
    canvasFrameFor: (pageId: string) =>
      mainWindow()
        ?.page.frames()
        .find(({ url }) => url.split("#")[0] === canvasPageUrl(pageId)),
    /** Starts to clear what canvas pages have stored in the browser. Failures are logged. */
    clearCanvasStorage(): void {
      for (const pageId of canvasStore.ids()) {
        shell.session.clearStoredData(canvasPageOrigin(pageId)).catch((error) => {
          console.error("[main] canvas page storage teardown failed", error);
        });
      }
    },
  };
}
