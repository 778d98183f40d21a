import type { IncomingHttpHeaders } from "node:http";
import { text } from "node:stream/consumers";
import { startTestServer } from "@kyr/test-kit/local-server.ts";

export interface TestRequest {
  headers: IncomingHttpHeaders;
  query: URLSearchParams;
  body: string;
}

export interface TestReply {
  status?: number;
  headers?: Record<string, string>;
  json?: unknown;
  text?: string;
}

/** Answers by method and path: "POST /token". An answer of undefined leaves the request waiting. */
export type TestRoutes = Record<string, (request: TestRequest) => TestReply | undefined>;

/**
 * Starts an HTTP server that lives as long as the test. `requests` lists what it was asked, by method
 * and path.
 */
export async function startRoutes(routes: TestRoutes) {
  const requests: string[] = [];
  const { origin } = await startTestServer(async (incoming, response) => {
    const { method, url = "/", headers } = incoming;
    const { pathname, searchParams: query } = new URL(url, "http://127.0.0.1");
    const line = `${method} ${pathname}`;
    requests.push(line);
    const request = { headers, query, body: await text(incoming) };
    const reply: TestReply | undefined = routes[line] ? routes[line](request) : { status: 404 };
    if (!reply) return;
    const type = reply.json === undefined ? "text/plain" : "application/json";
    response.writeHead(reply.status ?? 200, { "content-type": type, ...reply.headers });
    response.end(reply.json === undefined ? reply.text : JSON.stringify(reply.json));
  });
  return { origin, requests };
}
