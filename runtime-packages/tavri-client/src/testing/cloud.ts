import { once } from "node:events";
import { createServer, type IncomingMessage, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { buffer } from "node:stream/consumers";
import { onTestFinished } from "vitest";

/** What reached the service of a test. */
export interface ReceivedRequest {
  method: string | undefined;
  url: string | undefined;
  headers: IncomingMessage["headers"];
  body: Buffer;
}

export interface PlannedReply {
  status?: number;
  headers?: Record<string, string>;
  /** Bytes and texts are sent as they are, everything else as JSON. */
  body?: unknown;
}

/**
 * A service that gives the planned replies in turn, the last one again and again, and remembers what
 * it was asked. It ends with the running test.
 */
export async function startCloud(...replies: PlannedReply[]) {
  const requests: ReceivedRequest[] = [];
  const baseUrl = await startServer(async (request, response) => {
    const { method, url, headers } = request;
    requests.push({ method, url, headers, body: await buffer(request) });
    const reply = replies[Math.min(requests.length, replies.length) - 1];
    const { status = 200, headers: replyHeaders, body = {} } = reply ?? {};
    response.writeHead(status, replyHeaders);
    response.end(
      typeof body === "string" || body instanceof Uint8Array ? body : JSON.stringify(body),
    );
  });
  return { baseUrl, requests };
}

/** Any other behaviour of a service, by its base URL. It ends with the running test. */
export async function startServer(listener: RequestListener): Promise<string> {
  const server = createServer(listener).listen(0, "127.0.0.1");
  await once(server, "listening");
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}
