import type { CanvasHostRequest } from "@kyr/desktop-protocol/ipc.ts";
import { correlateRequest } from "./page-requests.ts";

/** Does the main process's work on the canvas of the main window's page. */
export type CanvasRequestHandler = (request: CanvasHostRequest) => Promise<unknown>;

export const correlateCanvasRequest = correlateRequest<CanvasHostRequest>;

/** What pages have as `kyrCanvasBridge`. */
export interface CanvasBridge {
  onRequest(handler: CanvasRequestHandler): () => void;
}
