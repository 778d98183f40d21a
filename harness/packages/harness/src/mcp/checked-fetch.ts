import { type IncomingMessage, Agent as PlainAgent, request as plainRequest } from "node:http";
import { Agent as SecureAgent, request as secureRequest } from "node:https";
import { isIP, type LookupFunction } from "node:net";
import { Readable } from "node:stream";
import { CheckedUrl } from "./url-guard.ts";

/** Responses of these statuses have no body. */
const BODILESS_STATUSES = [204, 205, 304];
const IDLE_CONNECTION_MS = 5000;
/** Some servers turn away clients that don't name themselves. Compressed bodies are not unpacked. */
const DEFAULT_HEADERS = { "user-agent": "Tessary", "accept-encoding": "identity" };

const secureAgent = new SecureAgent({ keepAlive: true, timeout: IDLE_CONNECTION_MS });
const plainAgent = new PlainAgent({ keepAlive: true, timeout: IDLE_CONNECTION_MS });

/**
 * Thrown when a server's answer is not a usable HTTP response: an invalid status line, or a
 * protocol switch.
 */
export class InvalidResponseError extends Error {
  override readonly name = "InvalidResponseError";
  readonly status: number;

  constructor(url: URL, status = 0, cause?: unknown) {
    super(`${url.host} answered HTTP ${status}, which is not a valid response`, { cause });
    this.status = status;
  }
}

/**
 * Sends a request as `fetch` does, but connects to the very addresses that were checked: a second
 * look-up of the host name could give others. Redirects are left to the caller.
 */
export async function fetchChecked(url: URL, init: RequestInit = {}): Promise<Response> {
  const request = new Request(url, init);
  const body = Buffer.from(await request.arrayBuffer());
  const { promise, resolve, reject } = Promise.withResolvers<Response>();
  const isSecure = url.protocol === "https:";
  const message = (isSecure ? secureRequest : plainRequest)(url, {
    agent: isSecure ? secureAgent : plainAgent,
    method: request.method,
    headers: { ...DEFAULT_HEADERS, ...Object.fromEntries(request.headers) },
    signal: request.signal,
    ...(url instanceof CheckedUrl && { lookup: lookupAmong(url.addresses) }),
  });
  // The listener stays: a request that is aborted later reports it here as well.
  message.on("error", (error) => {
    // When a host has several addresses, their failures arrive as one AggregateError without a
    // message.
    const cause = error instanceof AggregateError ? error.errors[0] : error;
    reject(request.signal.aborted ? request.signal.reason : cause);
  });
  message.on("response", (incoming) => {
    try {
      resolve(toResponse(incoming));
    } catch (cause) {
      reject(new InvalidResponseError(url, incoming.statusCode, cause));
      message.destroy();
    }
  });
  message.on("upgrade", ({ statusCode }, socket) => {
    reject(new InvalidResponseError(url, statusCode));
    socket.destroy();
  });
  message.end(body);
  return promise;
}

/** Throws for a status, reason phrase or header that Node parses but a `Response` can't hold. */
function toResponse(incoming: IncomingMessage): Response {
  const { statusCode: status = 0, statusMessage: statusText = "", headersDistinct } = incoming;
  const headers = new Headers();
  for (const [name, values = []] of Object.entries(headersDistinct)) {
    for (const value of values) headers.append(name, value);
  }
  const isBodiless = BODILESS_STATUSES.includes(status);
  if (isBodiless) incoming.resume();
  const content = isBodiless ? null : (Readable.toWeb(incoming) as ReadableStream<Uint8Array>);
  return new Response(content, { status, statusText, headers });
}

/** The size limit, in bytes, of a server's metadata and sign-in replies. */
const MAX_SHORT_ANSWER = 1024 * 1024;

/** The same response with a body that throws once it exceeds so many bytes. */
export function shortAnswer(
  response: Response,
  maxBytes = MAX_SHORT_ANSWER,
  onTooLong?: () => void,
): Response {
  let size = 0;
  const limit = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      size += chunk.length;
      if (size <= maxBytes) {
        controller.enqueue(chunk);
        return;
      }
      controller.error(new Error("the server's answer is too long"));
      onTooLong?.();
    },
  });
  return new Response(response.body?.pipeThrough(limit) ?? null, response);
}

function lookupAmong(addresses: readonly string[]): LookupFunction {
  const found = addresses.map((address) => ({ address, family: isIP(address) }));
  return (_hostname, { all }, callback) => {
    if (all) callback(null, found);
    else callback(null, found[0]!.address, found[0]!.family);
  };
}
