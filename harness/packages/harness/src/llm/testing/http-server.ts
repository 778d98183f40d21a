import { buffer } from "node:stream/consumers";
import { zstdDecompressSync } from "node:zlib";
import { startTestServer } from "@kyr/test-kit/local-server.ts";

export interface SeenRequest {
  /** The method and the path: "GET /api/tags". */
  line: string;
  authorization: string | undefined;
  headers: NodeJS.Dict<string | string[]>;
  /** The JSON value of the body, if there is one. */
  body: unknown;
}

export interface Reply {
  status?: number;
  headers?: Record<string, string>;
  json?: unknown;
  text?: string;
  /** Server-sent events, each named by its `type` where it has one. */
  events?: readonly object[];
}

/**
 * Starts an HTTP server that lives as long as the test and remembers its requests. A request for
 * which `answer` gives nothing is left waiting.
 */
export async function startServer(answer: (request: SeenRequest) => Reply | undefined) {
  const requests: SeenRequest[] = [];
  const { origin } = await startTestServer(async (incoming, response) => {
    const { headers, method, url } = incoming;
    const raw = await buffer(incoming);
    const bytes = headers["content-encoding"] === "zstd" ? zstdDecompressSync(raw) : raw;
    const body: unknown = bytes.length > 0 ? JSON.parse(bytes.toString()) : undefined;
    const request = {
      line: `${method} ${url}`,
      authorization: headers.authorization,
      headers,
      body,
    };
    requests.push(request);
    const reply = answer(request);
    if (!reply) return;
    const type = reply.events ? "text/event-stream" : "application/json";
    response.writeHead(reply.status ?? 200, { "content-type": type, ...reply.headers });
    response.end(reply.events?.map(eventText).join("") ?? reply.text ?? JSON.stringify(reply.json));
  });
  return { url: origin, requests };
}

function eventText(event: object): string {
  const name = "type" in event ? `event: ${event.type}\n` : "";
  return `${name}data: ${JSON.stringify(event)}\n\n`;
}
