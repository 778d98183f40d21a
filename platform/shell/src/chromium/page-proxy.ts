import {
  createServer,
  type IncomingMessage,
  request as requestOutside,
  type ServerResponse,
} from "node:http";
import type { AddressInfo, Socket } from "node:net";
import { pipeline } from "node:stream";
import type { HandlerResponse, ProxyRules, RequestHandler } from "../session.ts";
import { type AddressMap, WINDOW_ORIGIN } from "./addresses.ts";
import { OutsideConnections } from "./outside-connections.ts";
import { describeRoute, parseProxy, routeOf, unbracketed } from "./proxy-rules.ts";
import { Transfers } from "./transfers.ts";

/**
 * The proxy for all of the browser's requests. It serves the app's own addresses itself, and
 * forwards or refuses the others under the session's current rules.
 */
export class PageProxy {
  readonly transfers = new Transfers();
  readonly #addresses: AddressMap;
  readonly #schemes = new Map<string, RequestHandler>();
  readonly #origins = new Map<string, RequestHandler>();
  readonly #outside = new OutsideConnections();
  readonly #server = createServer((request, response) => this.#answer(request, response));
  readonly #documents = new Map<string, () => Promise<string>>();
  #rules: ProxyRules = { proxy: "direct://", bypass: "" };

  constructor(addresses: AddressMap) {
    this.#addresses = addresses;
    this.#server.on("connect", (request: IncomingMessage, socket: Socket) =>
      this.#tunnel(request, socket),
    );
    this.#server.on("clientError", (_error, socket) => socket.destroy());
    // Only the browser knows which connections it still needs, and how long an upload takes.
    this.#server.keepAliveTimeout = 0;
    this.#server.headersTimeout = 0;
    this.#server.requestTimeout = 0;
  }

  /** Listens on a free loopback port, and returns it. */
  async listen(): Promise<number> {
    await new Promise<void>((resolve, reject) => {
      this.#server.on("error", reject);
      this.#server.listen(0, "127.0.0.1", resolve);
    });
    this.#server.unref();
    return (this.#server.address() as AddressInfo).port;
  }

  close(): void {
    this.#outside.closeAll();
    this.#server.close();
    this.#server.closeAllConnections();
  }

  /** Serves the document of a window, and returns its address. */
  serveWindowDocument(html: () => Promise<string>): string {
    const url = `${WINDOW_ORIGIN}/${this.#documents.size + 1}`;
    this.#documents.set(url, html);
    return url;
  }

  handleScheme(scheme: string, handler: RequestHandler): void {
    this.#schemes.set(scheme, handler);
  }

  handleOrigin(origin: string, handler: RequestHandler | undefined): void {
    if (handler) this.#origins.set(origin, handler);
    else this.#origins.delete(origin);
  }

  /** The outside origins that the app answers itself. */
  get handledOrigins(): string[] {
    return [...this.#origins.keys()];
  }

  /**
   * The address to which a request to a handled origin is redirected, since the proxy can't read
   * https.
   */
  addressOfHandled(url: string): string | undefined {
    const origin = URL.parse(url)?.origin ?? "";
    return this.#origins.has(origin) ? `${WINDOW_ORIGIN}/outside/${url}` : undefined;
  }

  setRules(rules: ProxyRules): void {
    parseProxy(rules.proxy);
    this.#rules = rules;
  }

  closeOutsideConnections(): void {
    this.#outside.closeAll();
  }

  describeRoute(url: string): string {
    const { hostname, port } = placeOf(new URL(url));
    return describeRoute(routeOf(this.#rules, hostname, port));
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      const url = request.url ?? "";
      const transfer = /^http:\/\/[^/]+\/\.kyr-shell\/([\w-]+)$/.exec(url);
      if (transfer) return this.transfers.serve(transfer[1]!, request, response);
      if (url.startsWith(`${WINDOW_ORIGIN}/`)) return await this.#answerFrame(url, response);
      const appUrl = this.#addresses.toApp(url);
      if (appUrl !== url) return await this.#answerScheme(appUrl, response);
      await this.#forward(request, response);
    } catch {
      response.destroy();
    }
  }

  async #answerFrame(url: string, response: ServerResponse): Promise<void> {
    const outside = /^\/outside\/(.+)$/s.exec(url.slice(WINDOW_ORIGIN.length))?.[1];
    if (!outside) return sendWindowDocument(response, await this.#documents.get(url)?.());
    const handler = this.#origins.get(new URL(outside).origin);
    if (!handler) return void response.destroy();
    const answer = await handler({ url: outside });
    send(response, {
      ...answer,
      headers: { "Access-Control-Allow-Origin": "*", ...answer.headers },
    });
  }

  async #answerScheme(url: string, response: ServerResponse): Promise<void> {
    const handler = this.#schemes.get(url.slice(0, url.indexOf(":")));
    if (!handler) return void response.destroy();
    const answer = await handler({ url });
    // Each origin gets a process of its own, so that a busy page can't freeze others of its scheme.
    const headers = { "origin-agent-cluster": "?1", ...answer.headers };
    send(response, withBrowserPolicies({ ...answer, headers }, this.#addresses));
  }

  async #forward(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(request.url ?? "");
    const socket = await this.#connect(url);
    const headers = { ...request.headers };
    delete headers["proxy-connection"];
    const forwarded = requestOutside({
      method: request.method,
      path: url.pathname + url.search,
      headers,
      createConnection: () => socket,
    });
    forwarded.on("error", () => response.destroy());
    forwarded.on("upgrade", () => response.destroy());
    forwarded.on("response", (answer) => {
      try {
        response.writeHead(answer.statusCode ?? 502, answer.headers);
      } catch {
        // Node parses statuses that it refuses to write.
        return void response.destroy();
      }
      // If the response breaks off, the page's request must fail too.
      pipeline(answer, response, () => {});
    });
    response.on("close", () => socket.destroy());
    request.pipe(forwarded);
  }

  async #tunnel(request: IncomingMessage, socket: Socket): Promise<void> {
    socket.on("error", () => socket.destroy());
    try {
      const outside = await this.#connect(new URL(`https://${request.url}`));
      socket.on("close", () => outside.destroy());
      outside.on("close", () => socket.destroy());
      socket.write("HTTP/1.1 200 OK\r\n\r\n");
      outside.pipe(socket);
      socket.pipe(outside);
    } catch {
      socket.end("HTTP/1.1 502 Bad Gateway\r\n\r\n");
    }
  }

  /** Connects to the server of an address under the current rules. */
  #connect(url: URL): Promise<Socket> {
    const { hostname, port } = placeOf(url);
    return this.#outside.open(routeOf(this.#rules, hostname, port), hostname, port);
  }
}

function sendWindowDocument(response: ServerResponse, html: string | undefined): void {
  response.writeHead(html ? 200 : 404, {
    "content-type": "text/html; charset=utf-8",
    "cache-control": "no-store",
    "x-frame-options": "DENY",
  });
  response.end(html);
}

function send(response: ServerResponse, { status, headers, body }: HandlerResponse): void {
  const content = Buffer.from(body ?? "");
  const length = { "content-length": content.length };
  response.writeHead(status, { "cache-control": "no-store", ...headers, ...length });
  response.end(content);
}

const POLICY_HEADER = "content-security-policy";

/** Rewrites the app's schemes in content security policies to the browser's addresses. */
function withBrowserPolicies(answer: HandlerResponse, addresses: AddressMap): HandlerResponse {
  const headers = Object.fromEntries(
    Object.entries(answer.headers ?? {}).map(([name, value]) =>
      name.toLowerCase() === POLICY_HEADER
        ? [name, addresses.policyToBrowser(value)]
        : [name, value],
    ),
  );
  const type = Object.entries(headers).find(([name]) => name.toLowerCase() === "content-type")?.[1];
  if (!answer.body || !type?.startsWith("text/html")) return { ...answer, headers };
  const html =
    typeof answer.body === "string" ? answer.body : Buffer.from(answer.body).toString("utf8");
  // An element without an end is matched too, so that the rest of the page is read only once.
  const body = html.replace(/<meta\b[^>]*(?:>|$)/gi, (element) => {
    if (!element.toLowerCase().includes(POLICY_HEADER)) return element;
    return element.replace(
      /(content\s*=\s*)(["'])(.*?)\2/is,
      (_, start, quote, policy) => `${start}${quote}${addresses.policyToBrowser(policy)}${quote}`,
    );
  });
  return { ...answer, headers, body };
}

/** The host and port of an address. */
function placeOf({ hostname, port, protocol }: URL): { hostname: string; port: number } {
  const usualPort = protocol === "https:" || protocol === "wss:" ? 443 : 80;
  return { hostname: unbracketed(hostname), port: Number(port) || usualPort };
}
