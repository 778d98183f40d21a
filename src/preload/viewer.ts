import type { ViewerPageReport } from "@kyr/desktop-protocol/viewer-attention.ts";
import { exposeGlobal } from "@kyr/shell/page-endpoint.ts";
import { createShellClientTransport } from "./client-transport.ts";
import { exposeDocumentBridge } from "./document-bridge.ts";

/**
 * The bridge of the native viewer views, which can neither call desktop methods nor receive events.
 */

const transport = createShellClientTransport();

exposeDocumentBridge(transport.serveDocumentRequests);
exposeGlobal("kyrViewerEvents", {
  pageChanged: (page: ViewerPageReport) =>
    transport.sendViewerEvent({ type: "page-changed", page }),
  documentEdited: () => transport.sendViewerEvent({ type: "document-edited" }),
});
