import type { ShellPage } from "./page.ts";

/** Settings for all pages: network access, permissions and stored data. */
export interface ShellSession {
  /** Replaces the proxy rules. New connections follow them from the moment this resolves. */
  setProxy(rules: ProxyRules): Promise<void>;
  /** Closes every connection that a page has open. */
  closeAllConnections(): Promise<void>;
  /** The route of a request to this address, such as "DIRECT" or "SOCKS5 127.0.0.1:1". */
  resolveProxy(url: string): Promise<string>;

  /**
   * Sets the handler that grants permissions; without one, all are denied. It is called before a
   * page loads an address, and its result applies to requests and checks alike.
   */
  setPermissionHandler(handler: (request: PermissionRequest) => boolean): void;

  /**
   * Lets a handler change or cancel each request to an address. A new handler replaces the old one,
   * even one for another address.
   */
  onBeforeSendHeaders(url: string, handler: BeforeSendHeaders): void;
  /** Calls the listener for each response from an address. A new listener replaces the old one. */
  onCompleted(url: string, listener: (response: { statusCode: number }) => void): void;

  /** Answers all requests of a registered scheme, such as "kyr-app". */
  handleScheme(scheme: string, handler: RequestHandler): void;
  /**
   * Serves all requests to an outside origin, such as "https://cdn.example"; undefined removes the
   * handler. Every page may read the responses.
   */
  handleOrigin(origin: string, handler: RequestHandler | undefined): void;

  /** Removes everything that the pages of an origin have stored. */
  clearStoredData(origin: string): Promise<void>;
}

export interface ProxyRules {
  /** The proxy for everything not in `bypass`: "socks5://host:port" or "direct://". */
  proxy: string;
  /**
   * The hosts that are reached directly, separated by ";", each with an optional port. Loopback
   * addresses are included unless the list contains "<-loopback>".
   */
  bypass: string;
}

export interface PermissionRequest {
  readonly page: ShellPage;
  /** The address that the page is about to load; the answer holds until it is given another. */
  readonly url: string;
  /** This shell can grant only "clipboard-sanitized-write": copying text and images. */
  readonly permission: string;
  readonly isMainFrame: boolean;
}

export type RequestHeaders = Record<string, string>;

/** Returns the complete headers to send, or cancels the request. */
export type BeforeSendHeaders = (request: {
  readonly url: string;
  readonly method: string;
  readonly headers: RequestHeaders;
  /** The id of the page that sends the request, or whose frame does. */
  readonly pageId: number | undefined;
}) => Promise<{ headers: RequestHeaders } | { cancel: true }>;

export type RequestHandler = (request: { readonly url: string }) => Promise<HandlerResponse>;

export interface HandlerResponse {
  status: number;
  headers?: Record<string, string>;
  /** Absent for an empty body. */
  body?: Uint8Array | string;
}

/** A URL scheme of the app. It must be registered before the app is ready. */
export interface SchemePrivileges {
  scheme: string;
  /** Addresses have a host, and each host is an origin of its own. */
  standard: boolean;
  /** Pages count as secure contexts. */
  secure: boolean;
  /** Pages of the scheme may `fetch` from it. */
  supportFetch?: boolean;
  /** Responses may be streamed. */
  stream?: boolean;
}
