import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import {
  CanvasHostReplySchema,
  type CanvasHostRequest,
  CanvasHostRequestSchema,
  IPC,
  type IpcResult,
  type TavriLiveDocumentRequest,
} from "@kyr/desktop-protocol/ipc.ts";
import { serializeIpcError } from "@kyr/desktop-protocol/ipc-errors.ts";
import type { DesktopServerTransport, InvokeHandler } from "@kyr/desktop-protocol/server.ts";
import { type ViewerEvent, ViewerEventSchema } from "@kyr/desktop-protocol/viewer-attention.ts";
import type { ShellPage } from "@kyr/shell/page.ts";
import type { PageMessages } from "@kyr/shell/page-messages.ts";
import { EventOutbox } from "./event-outbox.ts";
import { PendingReplies } from "./pending-replies.ts";

/** How long the page may take to show a canvas page, in milliseconds. */
const CANVAS_REQUEST_TIMEOUT_MS = 10_000;
/** The same for canvas work that may wait for the person's answer. */
const CANVAS_PERSON_TIMEOUT_MS = 600_000;

/** Names a page; two ids with the same key are the same page. */
export interface PeerId {
  readonly key: string;
}

export interface Peer {
  readonly id: PeerId;
  /** Called once, when the page is gone. */
  onClose(listener: () => void): void;
}

export function peerIdOf(page: Pick<ShellPage, "id">): PeerId {
  return { key: String(page.id) };
}

/** The main process's end of the channels to its pages. */
export interface ShellServerTransport extends DesktopServerTransport {
  /** Lets the page be asked for work on its document. That alone brings it no events. */
  connectPage(page: ShellPage): void;
  /** Connects the page and subscribes it to desktop events. */
  bindPeer(page: ShellPage): void;
  onPeer(listener: (peer: Peer) => void): void;
  /** Sends the event to every bound page, but to none that runs foreign scripts. */
  publish(event: DesktopEvent): void;
  /**
   * Asks a page for work on the document that it holds. There is no time limit, but the request fails
   * when the page closes, crashes or loads another document.
   */
  requestDocument(peerId: PeerId, request: TavriLiveDocumentRequest): Promise<unknown>;
  /**
   * Asks the main window's page for work on a canvas. Fails like a document request, and also on a
   * timeout.
   */
  requestCanvas(request: CanvasHostRequest): Promise<unknown>;
  onViewerEvent(listener: (peerId: PeerId, event: ViewerEvent) => void): void;
}

export interface ShellServerTransportOptions {
  messages: PageMessages;
  /** The page that serves canvas requests, while there is one. */
  canvasSender?: () => ShellPage | undefined;
  canvasRequestTimeoutMs?: number;
}

interface BoundPeer extends Peer {
  readonly page: ShellPage;
  readonly outbox: EventOutbox;
}

export function createShellServerTransport({
  messages,
  canvasSender = () => undefined,
  canvasRequestTimeoutMs = CANVAS_REQUEST_TIMEOUT_MS,
}: ShellServerTransportOptions): ShellServerTransport {
  const connected = new Map<string, ShellPage>();
  const peers = new Map<string, BoundPeer>();
  const peerListeners: ((peer: Peer) => void)[] = [];
  const viewerListeners: ((peerId: PeerId, event: ViewerEvent) => void)[] = [];
  const documentReplies = new PendingReplies();
  const canvasReplies = new PendingReplies();
  let invoke: InvokeHandler = () => {
    throw new Error("invoke: no server handler installed — createDesktopServer was never called");
  };

  function connectPage(page: ShellPage): void {
    const { key } = peerIdOf(page);
    if (connected.has(key) || page.isDestroyed()) return;
    connected.set(key, page);
    failRequestsWhenLost(page, documentReplies, canvasReplies);
    page.on("destroyed", () => connected.delete(key));
  }

  function bindPeer(page: ShellPage): void {
    const id = peerIdOf(page);
    if (peers.has(id.key) || page.isDestroyed()) return;
    connectPage(page);
    const closeListeners: (() => void)[] = [];
    const outbox = new EventOutbox((event) => page.send(IPC.event, event));
    const onClose = (listener: () => void) => void closeListeners.push(listener);
    peers.set(id.key, { id, page, outbox, onClose });
    page.on("destroyed", () => {
      peers.delete(id.key);
      for (const listener of closeListeners) listener();
    });
    for (const listener of peerListeners) listener({ id, onClose });
  }

  messages.handle(IPC.invoke, async (sender, method, ...args): Promise<IpcResult> => {
    const name = String(method);
    try {
      if (sender.runsForeignScripts) throw new Error("This page may call no desktop method.");
      bindPeer(sender);
      return { ok: true, value: await invoke(peerIdOf(sender), name, args) };
    } catch (error) {
      return { ok: false, error: serializeIpcError(error, name) };
    }
  });

  messages.on(IPC.documentReply, settleWith(documentReplies));
  messages.on(IPC.canvasReply, settleWith(canvasReplies));

  messages.on(IPC.viewerEvent, (sender, value) => {
    const event = ViewerEventSchema.safeParse(value);
    if (!event.success) return;
    for (const listener of viewerListeners) listener(peerIdOf(sender), event.data);
  });

  return {
    connectPage,
    bindPeer,
    onPeer: (listener) => void peerListeners.push(listener),
    onInvoke: (handler) => {
      invoke = handler;
    },
    onViewerEvent: (listener) => void viewerListeners.push(listener),

    publish(event) {
      for (const { page, outbox } of peers.values()) {
        if (!page.isDestroyed() && !page.runsForeignScripts) outbox.add(event);
      }
    },

    async requestDocument({ key }, request) {
      const page = connected.get(key);
      if (!canAnswer(page)) {
        throw new Error(`requestDocument: peer ${key} is not connected`);
      }
      requireId("requestDocument", request);
      const reply = documentReplies.wait(page.id, request.id);
      void ask(page, IPC.documentRequest, request, documentReplies);
      return reply;
    },

    async requestCanvas(request) {
      const page = canvasSender();
      if (!canAnswer(page)) {
        throw new Error("the desktop window is gone, so the canvas is not reachable");
      }
      connectPage(page);
      requireId("requestCanvas", request);
      const limit = waitsForPerson(request) ? CANVAS_PERSON_TIMEOUT_MS : canvasRequestTimeoutMs;
      const reply = canvasReplies.wait(page.id, request.id);
      const timer = setTimeout(() => {
        const message = `the canvas page did not answer within ${limit}ms`;
        canvasReplies.fail(page.id, request.id, message);
      }, limit);
      void ask(page, IPC.canvasRequest, request, canvasReplies);
      return reply.finally(() => clearTimeout(timer));
    },
  };
}

/** Fails the requests that wait on a page whenever it navigates, crashes or closes. */
function failRequestsWhenLost(
  page: ShellPage,
  documentReplies: PendingReplies,
  canvasReplies: PendingReplies,
): void {
  const failRequests = (canvasFailure: string) => {
    documentReplies.failAll(
      page.id,
      "the page holding this document went away before the operation finished",
    );
    canvasReplies.failAll(page.id, canvasFailure);
  };
  page.on("navigated", () =>
    failRequests("the app's page was loaded anew before the canvas operation finished"),
  );
  page.on("crashed", () =>
    failRequests("the app's page crashed before the canvas operation finished"),
  );
  page.on("destroyed", () =>
    failRequests("the desktop window closed before the canvas operation finished"),
  );
}

/** Sends a request, and fails it when the page can't take it. */
async function ask(
  page: ShellPage,
  channel: string,
  request: { id: string },
  replies: PendingReplies,
): Promise<void> {
  if (await page.send(channel, request)) return;
  replies.fail(page.id, request.id, "the page could not take the request");
}

/** Returns a message listener that settles the request which a page's reply belongs to. */
function settleWith(replies: PendingReplies) {
  return (sender: ShellPage, value: unknown) => {
    const reply = CanvasHostReplySchema.safeParse(value);
    if (reply.success) replies.settle(sender.id, reply.data);
  };
}

function canAnswer(page: ShellPage | undefined): page is ShellPage {
  return page !== undefined && !page.isDestroyed() && !page.hasCrashed();
}

function requireId(operation: string, request: { id: unknown }): void {
  if (typeof request.id === "string" && request.id !== "") return;
  throw new Error(
    `${operation}: the request carries no string id, so its reply could never be correlated`,
  );
}

function waitsForPerson(request: CanvasHostRequest): boolean {
  return CanvasHostRequestSchema.safeParse(request).success && request.op !== "render";
}
