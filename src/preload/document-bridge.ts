import type { TavriLiveDocumentRequest } from "@kyr/desktop-protocol/ipc.ts";
import { exposeGlobal } from "@kyr/shell/page-endpoint.ts";
import { correlateRequest } from "./page-requests.ts";

/** Does the main process's work on the document that the page holds open. */
export type DocumentRequestHandler = (request: TavriLiveDocumentRequest) => Promise<unknown>;

export const correlateDocumentRequest = correlateRequest<TavriLiveDocumentRequest>;

/** What pages have as `kyrDocumentBridge`. */
export interface DocumentBridge {
  onRequest(handler: DocumentRequestHandler): () => void;
}

export function exposeDocumentBridge(onRequest: DocumentBridge["onRequest"]): void {
  exposeGlobal("kyrDocumentBridge", { onRequest } satisfies DocumentBridge);
}
