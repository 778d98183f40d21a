/*
 * Connects a page to the main process and checks what arrives against a schema before anything
 * else sees it. Calls go out through `invoke`, which turns the reply into a value or an error.
 * Events and requests come in through `listen`; a request goes to the handler installed last, and
 * the answer leaves on the reply channel of its kind.
 */
import { describeMismatch } from "@kyr/agent-protocol/errors.ts";
import type { DesktopClientTransport } from "@kyr/desktop-protocol/client.ts";
import { DESKTOP_EVENT_SCHEMA } from "@kyr/desktop-protocol/events.ts";
import {
  CanvasHostRequestSchema,
  IPC,
  IpcResultSchema,
  TavriLiveDocumentRequestSchema,
} from "@kyr/desktop-protocol/ipc.ts";
import { IpcError } from "@kyr/desktop-protocol/ipc-errors.ts";
import type { ViewerEvent } from "@kyr/desktop-protocol/viewer-attention.ts";
import { type PageEndpoint, pageEndpoint } from "@kyr/shell/page-endpoint.ts";
import type { z } from "zod";
import { type CanvasRequestHandler, correlateCanvasRequest } from "./canvas-bridge.ts";
import { correlateDocumentRequest, type DocumentRequestHandler } from "./document-bridge.ts";
import type { SendReply } from "./page-requests.ts";

/** The page's end of the channels to the main process. */
export interface ShellClientTransport extends DesktopClientTransport {
  /** Installs the page's one handler of document requests; returns the function that removes it. */
  serveDocumentRequests(handler: DocumentRequestHandler): () => void;
  /** The same for canvas requests. */
  serveCanvasRequests(handler: CanvasRequestHandler): () => void;
  sendViewerEvent(event: ViewerEvent): void;
}

export function createShellClientTransport(
  endpoint: PageEndpoint = pageEndpoint(),
): ShellClientTransport {
  return {
    async invoke(method, args) {
      // Checked without throwing, so that the error below can name the method. If the endpoint
      // itself rejects, that error reaches the caller unchanged.
      const reply = IpcResultSchema.safeParse(await endpoint.invoke(IPC.invoke, method, ...args));
      if (!reply.success) {
        const detail = describeMismatch(reply.error);
        throw new Error(
          `invoke(${method}): main returned something that is not an IpcResult — ${detail}`,
        );
      }
      // Callers can tell a failure that the main process reported, an `IpcError`, from a malformed
      // reply, a plain `Error`.
      if (!reply.data.ok) throw new IpcError(reply.data.error);
      return reply.data.value;
    },

    onEvent(handler) {
      return listen(endpoint, IPC.event, (message) => {
        const event = DESKTOP_EVENT_SCHEMA.safeParse(message);
        // An event that doesn't fit is dropped silently.
        if (event.success) handler(event.data);
      });
    },

    serveDocumentRequests: requestServer(endpoint, {
      label: "documentRequest",
      requestChannel: IPC.documentRequest,
      replyChannel: IPC.documentReply,
      schema: TavriLiveDocumentRequestSchema,
      correlate: correlateDocumentRequest,
    }),

    serveCanvasRequests: requestServer(endpoint, {
      label: "canvasRequest",
      requestChannel: IPC.canvasRequest,
      replyChannel: IPC.canvasReply,
      schema: CanvasHostRequestSchema,
      correlate: correlateCanvasRequest,
    }),

    // The outcome is dropped, so the caller doesn't learn whether the event was sent.
    sendViewerEvent: (event) => void endpoint.send(IPC.viewerEvent, event),
  };
}

/**
 * `Request` ties the schema to `correlate`, which therefore gets just what the check lets through.
 */
interface RequestKind<Request, Handler> {
  label: string;
  requestChannel: string;
  replyChannel: string;
  schema: z.ZodType<Request>;
  correlate(request: Request, handler: Handler, send: SendReply): Promise<void>;
}

/** Serves one kind of request: a new handler takes the place of the one before. */
function requestServer<Request, Handler>(
  endpoint: PageEndpoint,
  { label, requestChannel, replyChannel, schema, correlate }: RequestKind<Request, Handler>,
): (handler: Handler) => () => void {
  // Kept for each kind of request, so a new document handler doesn't end the canvas handler. Does
  // nothing until the first handler is there.
  let stopCurrent = () => {};
  const send: SendReply = (reply) => endpoint.send(replyChannel, reply);
  return (handler) => {
    // Has to come before the new listener, or two handlers would answer the same request.
    stopCurrent();
    const stop = listen(endpoint, requestChannel, (message) => {
      const request = schema.safeParse(message);
      // Not awaited, so requests can overlap. One that has begun keeps its handler, even if
      // another is installed meanwhile.
      if (request.success) void correlate(request.data, handler, send);
      else refuseUnparsable(message, label, describeMismatch(request.error), send);
    });
    stopCurrent = stop;
    // Removes this handler's listener alone, so calling it after a replacement leaves the newer
    // handler in place.
    return stop;
  };
}

function listen(
  endpoint: PageEndpoint,
  channel: string,
  listener: (message: unknown) => void,
): () => void {
  endpoint.addListener(channel, listener);
  return () => endpoint.removeListener(channel, listener);
}

/** Refuses a request that failed its check, if its id can still be read. */
function refuseUnparsable(raw: unknown, label: string, detail: string, send: SendReply): void {
  // `in` throws on a value that isn't an object, so the type is checked first.
  const id = typeof raw === "object" && raw !== null && "id" in raw ? raw.id : undefined;
  // Without a usable id the reply couldn't be matched to its request, so none is sent.
  if (typeof id !== "string" || id === "") return;
  void send({ id, ok: false, error: `${label}: payload did not match its schema — ${detail}` });
}
