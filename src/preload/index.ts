import { createDesktopClient } from "@kyr/desktop-protocol/client.ts";
import { exposeGlobal, INLINE_TITLE_BAR, pathForFile } from "@kyr/shell/page-endpoint.ts";
import type { CanvasBridge } from "./canvas-bridge.ts";
import { createShellClientTransport } from "./client-transport.ts";
import { installCrashRelay } from "./crash-relay.ts";
import { exposeDocumentBridge } from "./document-bridge.ts";

/** The bridge of the main window's page and of the chat overlay. */

installCrashRelay();
const transport = createShellClientTransport();

exposeGlobal("kyrIpc", createDesktopClient(transport));
exposeGlobal("kyrChrome", { inlineTitleBar: INLINE_TITLE_BAR });
exposeGlobal("kyrDroppedFiles", { pathForFile });
exposeDocumentBridge(transport.serveDocumentRequests);
exposeGlobal("kyrCanvasBridge", {
  onRequest: transport.serveCanvasRequests,
} satisfies CanvasBridge);
