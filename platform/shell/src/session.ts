import type { ShellPage } from "./page.ts";

/** What holds for all pages: how they reach the network, what they may do, what they have stored. */
export interface ShellSession {
  /** Replaces the proxy rules. New connections follow them from the moment this resolves. */
  setProxy(rules: ProxyRules): Promise<void>;
  /** Closes every connection that a page has open. */
  closeAllConnections(): Promise<void>;
  /** How a request to this address would go out: "DIRECT", or such as "SOCKS5 127.0.0.1:1". */
  resolveProxy(url: string): Promise<string>;

  /**
   * Decides what pages may do; without a handler they may do nothing that needs a permission. It is
   * asked when a page has loaded a document, and stands for requests and for checks alike.
   */
  setPermissionHandler(handler: (request: PermissionRequest) => boolean): void;

  /**
   * Has a say in every request to an address before it is sent. A new handler replaces the old one,
   * whatever address that was for.
   */
  onBeforeSendHeaders(url: string, handler: BeforeSendHeaders): void;
  /** Told of every answer from an address. A new listener replaces the old one. */
  onCompleted(url: string, listener: (response: { statusCode: number }) => void): void;

  /** Answers all requests of a registered scheme, such as "kyr-app". */
  handleScheme(scheme: string, handler: RequestHandler): void;
  /**
   * Answers all requests to an outside origin, such as "https://cdn.example", in its server's
   * place; undefined sends them out again. What it answers may be read by every page.
   */
  handleOrigin(origin: string, handler: RequestHandler | undefined): void;

  /** Removes everything that the pages of an origin have stored. */
  clearStoredData(origin: string): Promise<void>;
}

export interface ProxyRules {
  /** Where everything is sent that `bypass` doesn't name: "socks5://host:port", or "direct://". */
  proxy: string;
  /**
   * What goes out directly, separated by ";": host names, each with a port or for all of them.
   * Loopback addresses do so too, unless the list holds "<-loopback>".
   */
  bypass: string;
}

export interface PermissionRequest {
  readonly page: ShellPage;
  /** The one that this shell can grant is "clipboard-sanitized-write": text and pictures, copied. */
  readonly permission: string;
  readonly isMainFrame: boolean;
}

export type RequestHeaders = Record<string, string>;

/** Gives the headers to send, all of them, or cancels the request. */
export type BeforeSendHeaders = (request: {
  readonly url: string;
  readonly method: string;
  readonly headers: RequestHeaders;
}) => Promise<{ headers: RequestHeaders } | { cancel: true }>;

export type RequestHandler = (request: { readonly url: string }) => Promise<HandlerResponse>;

export interface HandlerResponse {
  status: number;
  headers?: Record<string, string>;
  /** Absent for an empty body. */
  body?: Uint8Array | string;
}

/** One of the URL schemes that the app gives its pages; known before the app is ready. */
export interface SchemePrivileges {
  scheme: string;
  /** Addresses have a host, and each host is an origin of its own. */
  standard: boolean;
  /** Pages count as secure contexts. */
  secure: boolean;
  /** Pages of the scheme may `fetch` from it. */
  supportFetch?: boolean;
  /** Answers may arrive piece by piece. */
  stream?: boolean;
}
