import {
  type CanvasServices,
  createCanvasHandlers,
  createReportHandlers,
} from "./live-document-canvas.ts";
import { createDocumentHandlers } from "./live-document-methods.ts";
import type { PdfServices } from "./native-pdf-methods.ts";
import type { RpcHandler, RpcParams } from "./rpc-params.ts";
import { type RpcServerOptions, startRpcServer } from "./rpc-server.ts";

/** Everything that the host serves its methods with. */
export interface LiveDocumentHostOptions
  extends PdfServices,
    CanvasServices,
    Omit<RpcServerOptions, "dispatch"> {}

/** Serves the open documents to harnesses on a local socket. */
export interface LiveDocumentHost {
  readonly socketPath: string;
  /** Ends all connections and removes the socket. Later calls return the first call's promise. */
  close(): Promise<void>;
}

/** Resolves once the socket listens; rejects when it can't be bound. */
export async function startLiveDocumentHost(
  options: LiveDocumentHostOptions,
): Promise<LiveDocumentHost> {
  const handlers = new Map<string, RpcHandler>(
    Object.entries({
      ...createCanvasHandlers(options),
      ...createReportHandlers(options),
      ...createDocumentHandlers(options),
    }),
  );

  function dispatch(method: string, params: RpcParams): unknown {
    const handler = handlers.get(method);
    if (handler) return handler(params);
    if (method === "readText" || method === "writeText") {
      throw new Error(
        `${method} is not part of the live-document contract — read the bytes instead`,
      );
    }
    throw new Error(`unknown method: ${method}`);
  }

  const { socketPath, onRuntimeError } = options;
  const { close } = await startRpcServer({ socketPath, dispatch, onRuntimeError });
  return { socketPath, close };
}
