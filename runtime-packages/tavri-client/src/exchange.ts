import { once } from "node:events";
import http, { type ClientRequest, type IncomingHttpHeaders } from "node:http";
import https from "node:https";
import type { Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { VeltraneError } from "./errors.ts";

export interface RequestBody {
  contentType: string;
  /** Read once, while it is sent. */
  content: Uint8Array | AsyncIterable<Uint8Array>;
  /** Without it the content is sent in chunks that tell their own length. */
  byteLength: number | undefined;
}

export interface Exchange {
  url: string;
  method: string;
  headers: Readonly<Record<string, string>>;
  body: RequestBody | undefined;
  /** How long the connection may stand still; 0: for ever. */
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
  /** The system's word for what happened to the connection. */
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
  let failure: unknown;
  request.on("error", (error) => {
    failure ??= error;
  });
  request.on("timeout", () => {
    const error = new Error(`no progress for ${call.timeoutMs}ms`);
    request.destroy(Object.assign(error, { code: "ETIMEDOUT" }));
  });
  const reply = readReply(request);
  send(request, call.body);
  try {
    return await reply;
  } catch (error) {
    const cause = failure ?? error;
    throw cause instanceof VeltraneError ? cause : new NoReplyError(cause, call.timeoutMs);
  } finally {
    if (!request.writableFinished) request.destroy();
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
    throw new InvalidRequestError(describeError(error));
  }
}

function send(request: ClientRequest, body: RequestBody | undefined): void {
  if (!body || body.content instanceof Uint8Array) {
    request.end(body?.content);
    return;
  }
  // A failure destroys the request with it, and so reaches the one who waits for the reply.
  pipeline(body.content, request).catch(() => {});
}

async function readReply(request: ClientRequest): Promise<RawReply> {
  const [response] = await once(request, "response");
  const { statusCode: status, statusMessage: statusText, headers } = response;
  return { status, statusText, headers, body: await buffer(response as Readable) };
}
