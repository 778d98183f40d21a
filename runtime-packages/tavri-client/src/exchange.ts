import http, {
  type ClientRequest,
  type IncomingHttpHeaders,
  type IncomingMessage,
} from "node:http";
import https from "node:https";
import type { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { VeltraneError } from "./errors.ts";

export interface RequestBody {
  contentType: string;
  /** Sent one after the other. A stream is read while it is sent, and closed in any case. */
  pieces: readonly (Uint8Array | Readable)[];
  /** Without it the service learns the length only at the end. */
  byteLength: number | undefined;
}

export interface Exchange {
  url: string;
  method: string;
  headers: Readonly<Record<string, string>>;
  body: RequestBody | undefined;
  /** How long the connection may be idle; 0: forever. */
  timeoutMs: number;
}

export interface RawReply {
  status: number;
  statusText: string;
  headers: IncomingHttpHeaders;
  body: Buffer;
}

/** The request could not be begun: its address or a header is malformed. */
export class InvalidRequestError extends Error {}

/** The request was begun, and no whole reply came. */
export class NoReplyError extends Error {
  /** The system's error code for the connection failure. */
  readonly code: string | undefined;
  /** The limit that held for the request. */
  readonly timeoutMs: number;

  constructor(cause: unknown, timeoutMs: number) {
    const { code } = cause as NodeJS.ErrnoException;
    // A connection that was tried at several addresses fails without a message of its own.
    super(describeError(cause) || code);
    this.code = code;
    this.timeoutMs = timeoutMs;
  }
}

/**
 * Sends one request and reads its whole reply, whatever the status. A reply that is complete before
 * everything has been sent ends the sending.
 */
export async function exchange(call: Exchange): Promise<RawReply> {
  const request = begin(call);
  const pieces = call.body?.pieces ?? [];
  let failure: unknown;
  const noteFailure = (error: unknown) => {
    failure ??= error;
  };
  request.on("error", noteFailure);
  request.on("timeout", () => {
    const error = new Error(`no progress for ${call.timeoutMs}ms`);
    request.destroy(Object.assign(error, { code: "ETIMEDOUT" }));
  });
  const reply = readReply(request);
  if (pieces.length === 0) request.end();
  // A failure here also destroys the request, so the wait for the reply reports it.
  else pipeline(contentOf(pieces, noteFailure), request).catch(() => {});
  try {
    return await reply;
  } catch (error) {
    // The first failure is the cause of all others.
    const cause = failure ?? error;
    throw cause instanceof VeltraneError ? cause : new NoReplyError(cause, call.timeoutMs);
  } finally {
    if (!request.writableFinished) request.destroy();
    for (const piece of pieces) if (!(piece instanceof Uint8Array)) piece.destroy();
  }
}

function begin({ url, method, headers, body, timeoutMs }: Exchange): ClientRequest {
  try {
    const address = new URL(url);
    const { request } = address.protocol === "https:" ? https : http;
    const bodyHeaders = body && {
      "Content-Type": body.contentType,
      ...(body.byteLength !== undefined && { "Content-Length": body.byteLength }),
    };
    return request(address, {
      method,
      headers: { ...headers, ...bodyHeaders },
      timeout: timeoutMs,
    });
  } catch (error) {
    throw new InvalidRequestError(describeError(error), { cause: error });
  }
}

async function* contentOf(
  pieces: RequestBody["pieces"],
  onFailure: (error: unknown) => void,
): AsyncGenerator<Uint8Array> {
  try {
    for (const piece of pieces) {
      if (piece instanceof Uint8Array) yield piece;
      else yield* piece;
    }
  } catch (error) {
    onFailure(error);
    throw error;
  }
}

async function readReply(request: ClientRequest): Promise<RawReply> {
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    request.on("response", resolve);
    request.on("error", reject);
    // A server that changes the protocol gives no response, and that is no error of the connection.
    request.on("close", () => reject(new Error("the connection was closed without a reply")));
  });
  const body = Buffer.concat(await response.toArray());
  const { statusCode: status = 0, statusMessage: statusText = "", headers } = response;
  return { status, statusText, headers, body };
}
