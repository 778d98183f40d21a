import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import type { CanvasHostRequest, TavriLiveDocumentRequest } from "@kyr/desktop-protocol/ipc.ts";
import type { ViewerPageReport } from "@kyr/desktop-protocol/viewer-attention.ts";

/** Hands the main process's requests to one handler, whose result or error becomes the reply. */
interface RequestBridge<Request> {
  onRequest(handler: (request: Request) => Promise<unknown>): () => void;
}

// What the bridge script gives the app's own pages.
declare global {
  var kyrIpc: DesktopClient;
  /** `inlineTitleBar`: the system's window buttons lie over the page's top left corner. */
  var kyrChrome: { readonly inlineTitleBar: boolean } | undefined;
  var kyrDroppedFiles: { pathForFile(file: File): Promise<string> } | undefined;
  var kyrDocumentBridge: RequestBridge<TavriLiveDocumentRequest>;
  var kyrCanvasBridge: RequestBridge<CanvasHostRequest>;
  /** Takes a crash event as JSON text. Only the crash client uses it. */
  var kyrCrashRelay: { send(event: string): void } | undefined;
  /** Only viewer pages have this one. */
  var kyrViewerEvents: {
    pageChanged(page: ViewerPageReport): void;
    documentEdited(): void;
    documentReviewed(isReviewed: boolean): void;
  };
}
