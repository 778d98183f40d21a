import { createDesktopClient } from "@kyr/desktop-protocol/client.ts";
import { exposeGlobal, pathForFile, platform } from "@kyr/shell/page-endpoint.ts";
import type { CanvasBridge } from "./canvas-bridge.ts";
import { createShellClientTransport } from "./client-transport.ts";
import { exposeDocumentBridge } from "./document-bridge.ts";

/** The bridge of the main window's page and of the chat overlay. */

const transport = createShellClientTransport();

exposeGlobal("kyrIpc", createDesktopClient(transport));
// On macOS the window's buttons lie over the page, which leaves room for them.
exposeGlobal("kyrChrome", { inlineTitleBar: platform() === "darwin" });
exposeGlobal("kyrDroppedFiles", { pathForFile });
exposeDocumentBridge(transport.serveDocumentRequests);
exposeGlobal("kyrCanvasBridge", {
  onRequest: transport.serveCanvasRequests,
} satisfies CanvasBridge);
