import type { IncomingMessage } from "node:http";
import { buffer } from "node:stream/consumers";
import { startTestServer } from "@kyr/test-kit/local-server.ts";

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
  const { origin: baseUrl } = await startTestServer(async (request, response) => {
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

/** A request's JSON body, or its form fields in order: files as their text, the others as JSON. */
export async function contentOf({
  headers,
  body,
}: ReceivedRequest): Promise<Record<string, unknown>> {
  const type = headers["content-type"] ?? "";
  const message = new Response(new Uint8Array(body), { headers: { "content-type": type } });
  if (!type.startsWith("multipart/")) return message.json();
  const fields = [...(await message.formData())].map(async ([name, value]) => [
    name,
    typeof value === "string" ? JSON.parse(value) : await value.text(),
  ]);
  return Object.fromEntries(await Promise.all(fields));
}
