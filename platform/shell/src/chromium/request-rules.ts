import type { Protocol } from "devtools-protocol/types/protocol.js";
import type { BeforeSendHeaders, RequestHeaders } from "../session.ts";
import type { DevToolsSession } from "./devtools.ts";
import { type FailureName, failureOf, NO_DOCUMENT } from "./load-failures.ts";

type PausedRequest = Protocol.Fetch.RequestPausedEvent;

/** A page's hooks into the requests of its frames. */
export interface FrameRequests {
  /** Whether a frame may load this document. */
  mayLoad(request: { frameId: string; url: string; isRedirect: boolean }): boolean;
  loadFailed(frameId: string, url: string, failure: FailureName): void;
  /** The origin of a frame, as the app names it. */
  originOf(frameId: string): string;
  /** The id of the page that a frame belongs to. */
  pageIdOf(frameId: string): number | undefined;
}

/**
 * Intercepts the requests of all pages: those for documents, and those to addresses that the app
 * has rules for.
 */
export class RequestRules {
  readonly #sessions = new Set<DevToolsSession>();
  readonly #handledOrigins: () => string[];
  readonly #addressOfHandled: (url: string) => string | undefined;
  #beforeSend: { url: string; handler: BeforeSendHeaders } | undefined;
  #completed: { url: string; listener: (response: { statusCode: number }) => void } | undefined;

  constructor(
    handledOrigins: () => string[],
    addressOfHandled: (url: string) => string | undefined,
  ) {
    this.#handledOrigins = handledOrigins;
    this.#addressOfHandled = addressOfHandled;
  }

  /** Applies the rules to a target's requests until its session closes. */
  apply(session: DevToolsSession, frames: FrameRequests): void {
    this.#sessions.add(session);
    void session.closed.then(() => this.#sessions.delete(session));
    session.on("Fetch.requestPaused", (request) => this.#decide(session, frames, request));
    session.post("Fetch.enable", { patterns: this.#patterns() });
  }

  setBeforeSend(url: string, handler: BeforeSendHeaders): void {
    this.#beforeSend = { url, handler };
    this.refresh();
  }

  setCompleted(url: string, listener: (response: { statusCode: number }) => void): void {
    this.#completed = { url, listener };
    this.refresh();
  }

  /** Sends the current interception patterns to all targets. */
  refresh(): void {
    for (const session of this.#sessions)
      session.post("Fetch.enable", { patterns: this.#patterns() });
  }

  #patterns(): Protocol.Fetch.RequestPattern[] {
    const patterns: Protocol.Fetch.RequestPattern[] = [
      { resourceType: "Document", requestStage: "Request" },
      { resourceType: "Document", requestStage: "Response" },
    ];
    for (const origin of this.#handledOrigins())
      patterns.push({ urlPattern: `${literal(origin)}/*` });
    if (this.#beforeSend) patterns.push({ urlPattern: literal(this.#beforeSend.url) });
    if (this.#completed) {
      patterns.push({ urlPattern: literal(this.#completed.url), requestStage: "Response" });
    }
    return patterns;
  }

  #decide(session: DevToolsSession, frames: FrameRequests, paused: PausedRequest): void {
    const { requestId, request } = paused;
    if (paused.responseErrorReason || paused.responseStatusCode !== undefined) {
      this.#passAnswer(session, frames, paused);
    } else if (paused.resourceType === "Document" && !mayLoad(frames, paused)) {
      session.post("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    } else if (request.url === this.#beforeSend?.url) {
      void this.#askBeforeSend(session, frames, paused);
    } else {
      session.post("Fetch.continueRequest", {
        requestId,
        url: this.#addressOfHandled(request.url),
      });
    }
  }

  #passAnswer(session: DevToolsSession, frames: FrameRequests, paused: PausedRequest): void {
    const {
      requestId,
      frameId,
      request,
      responseErrorReason: reason,
      responseStatusCode: statusCode,
    } = paused;
    const isRefusal = isEmptyRefusal(paused);
    const failure = isRefusal ? NO_DOCUMENT : reason && failureOf(reason);
    if (failure && paused.resourceType === "Document")
      frames.loadFailed(frameId, request.url, failure);
    if (
      statusCode !== undefined &&
      request.method !== "OPTIONS" &&
      request.url === this.#completed?.url
    ) {
      this.#completed.listener({ statusCode });
    }
    if (isRefusal) session.post("Fetch.failRequest", { requestId, errorReason: "Failed" });
    else session.post("Fetch.continueRequest", { requestId });
  }

  async #askBeforeSend(session: DevToolsSession, frames: FrameRequests, paused: PausedRequest) {
    const { requestId, request } = paused;
    const sentOrigin = request.headers.Origin;
    const headers: RequestHeaders = { ...request.headers, Origin: frames.originOf(paused.frameId) };
    const decision = await this.#beforeSend!.handler({
      url: request.url,
      method: request.method,
      headers,
      pageId: frames.pageIdOf(paused.frameId),
    }).catch(() => ({ cancel: true as const }));
    if ("cancel" in decision) {
      session.post("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" });
      return;
    }
    // The browser checks the CORS response against the origin that it sent, so that one is
    // restored.
    const { Origin: _, ...others } = decision.headers;
    const sent = Object.entries(sentOrigin ? { ...others, Origin: sentOrigin } : others);
    session.post("Fetch.continueRequest", {
      requestId,
      headers: sent.map(([name, value]) => ({ name, value })),
    });
  }
}

/** Whether a document request got an error without a body, which would leave the frame blank. */
function isEmptyRefusal({
  resourceType,
  responseStatusCode = 0,
  responseHeaders = [],
}: PausedRequest): boolean {
  const length = responseHeaders.find(({ name }) => name.toLowerCase() === "content-length")?.value;
  return resourceType === "Document" && responseStatusCode >= 400 && length === "0";
}

function mayLoad(frames: FrameRequests, paused: PausedRequest): boolean {
  return frames.mayLoad({
    frameId: paused.frameId,
    url: paused.request.url,
    isRedirect: paused.redirectedRequestId !== undefined,
  });
}

/** Escapes an address for use as a pattern. */
function literal(url: string): string {
  return url.replace(/[\\*?]/g, "\\$&");
}
