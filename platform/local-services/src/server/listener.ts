import { randomUUID } from "node:crypto";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { type Endpoint, type Faults, replyUnder } from "./faults.ts";
import { type Call, Refusal, type Reply, type Route, refusalReply } from "./route.ts";

/** The names under which a browser or program on this machine may address the server. */
export const LOOPBACK_NAMES = new Set(["127.0.0.1", "localhost", "[::1]"]);

/** What the server answers with. */
export interface Service {
  routes: readonly Route[];
  faults: Faults;
  /** Called with every request that has a route, before it is answered. */
  onRequest(endpoint: Endpoint): void;
}

/** An HTTP server that does not listen yet. Requests wait until the service is there. */
export function createListener(service: Promise<Service>): Server {
  const ready = service.then(({ routes, ...rest }) => ({
    ...rest,
    table: routes.map((route) => ({ route, pattern: patternOf(route.path) })),
  }));
  ready.catch(() => {});

  async function replyTo(request: IncomingMessage, response: ServerResponse) {
    const url = addressedUrl(request);
    const { table, faults, onRequest } = await ready;
    const matching = table.filter(({ pattern }) => pattern.test(url.pathname));
    const found = matching.find(({ route }) => route.method === request.method);
    if (!found) {
      const [status, code] = matching.length ? [405, "method_not_allowed"] : [404, "not_found"];
      throw new Refusal(Number(status), String(code), "There is nothing at this address.");
    }
    const { route, pattern } = found;
    const endpoint: Endpoint = `${route.method} ${route.path}`;
    onRequest(endpoint);
    const call: Call = {
      request,
      url,
      params: pattern.exec(url.pathname)?.groups ?? {},
    };
    return replyUnder(faults.take(endpoint), async () => replyOf(route, call), response);
  }

  return createServer(async (request, response) => {
    try {
      const reply = await replyTo(request, response).catch(failureReply);
      if (reply) await send(reply, response);
    } catch (error) {
      if (!response.destroyed) console.error("[local-services] a reply broke off:", error);
      response.destroy();
    }
  });
}

async function replyOf(route: Route, call: Call): Promise<Reply> {
  try {
    return await route.handle(call);
  } catch (error) {
    return failureReply(error);
  }
}

function failureReply(error: unknown): Reply {
  if (error instanceof Refusal) return refusalReply(error);
  console.error("[local-services] a request failed:", error);
  return refusalReply(new Refusal(500, "server_error", "The local services failed. Try again."));
}

/** A path's pattern, in which ":name" stands for one segment. */
function patternOf(path: string): RegExp {
  return new RegExp(`^${path.replaceAll(".", "\\.").replace(/:(\w+)/g, "(?<$1>[^/]+)")}$`);
}

/**
 * The requested URL. A host name that is not this machine's own is refused: a web site could point
 * one of its names here and would then count as the same origin.
 */
function addressedUrl(request: IncomingMessage): URL {
  const origin = URL.parse(`http://${request.headers.host}`)?.origin;
  // Joined, not resolved: a path that starts with "//" or "/\" would replace the host.
  const url = request.url?.startsWith("/") && URL.parse(origin + request.url);
  if (url && LOOPBACK_NAMES.has(url.hostname)) return url;
  throw new Refusal(421, "misdirected_request", "This server answers on this machine only.");
}

async function send({ status, statusText, headers, body = "" }: Reply, response: ServerResponse) {
  response.writeHead(status, statusText, { "x-request-id": randomUUID(), ...headers });
  if (typeof body === "string" || body instanceof Uint8Array) {
    response.end(body);
    return;
  }
  for await (const piece of body) {
    if (response.destroyed) return;
    if (!response.write(piece)) await drained(response);
  }
  response.end();
}

function drained(response: ServerResponse): Promise<void> {
  return new Promise((resolve) => {
    const done = () => {
      response.off("drain", done).off("close", done);
      resolve();
    };
    response.on("drain", done).on("close", done);
  });
}
