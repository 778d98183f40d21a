import { readFileSync, rmSync, writeFileSync } from "node:fs";
import type {
  BeforeSendHeaders,
  PermissionRequest,
  ProxyRules,
  RequestHandler,
  ShellSession,
} from "../session.ts";
import { type AddressMap, WINDOW_SITE } from "./addresses.ts";
import { type DevToolsSession, SessionClosedError } from "./devtools.ts";
import type { PageProxy } from "./page-proxy.ts";
import type { RequestRules } from "./request-rules.ts";

/** Implements the session with the page proxy, the request rules and the browser's storage. */
export class BrowserSession implements ShellSession {
  readonly #proxy: PageProxy;
  readonly #rules: RequestRules;
  readonly #addresses: AddressMap;
  /** The file that lists the origins to clear when a browser next runs. */
  readonly #clearingList: () => string;
  readonly #clearing = new Set<Promise<void>>();
  #browser: DevToolsSession | undefined;
  #isPermitted: (request: PermissionRequest) => boolean = () => false;

  constructor(
    proxy: PageProxy,
    rules: RequestRules,
    addresses: AddressMap,
    clearingList: () => string,
  ) {
    this.#proxy = proxy;
    this.#rules = rules;
    this.#addresses = addresses;
    this.#clearingList = clearingList;
  }

  async setProxy(rules: ProxyRules): Promise<void> {
    this.#proxy.setRules(rules);
  }

  async closeAllConnections(): Promise<void> {
    this.#proxy.closeOutsideConnections();
  }

  async resolveProxy(url: string): Promise<string> {
    return this.#proxy.describeRoute(url);
  }

  setPermissionHandler(handler: (request: PermissionRequest) => boolean): void {
    this.#isPermitted = handler;
  }

  /** Asks the app's permission handler. */
  isPermitted(request: PermissionRequest): boolean {
    return this.#isPermitted(request);
  }

  onBeforeSendHeaders(url: string, handler: BeforeSendHeaders): void {
    this.#rules.setBeforeSend(url, handler);
  }

  onCompleted(url: string, listener: (response: { statusCode: number }) => void): void {
    this.#rules.setCompleted(url, listener);
  }

  handleScheme(scheme: string, handler: RequestHandler): void {
    this.#proxy.handleScheme(scheme, handler);
  }

  handleOrigin(origin: string, handler: RequestHandler | undefined): void {
    this.#proxy.handleOrigin(origin, handler);
    this.#rules.refresh();
  }

  clearStoredData(origin: string): Promise<void> {
    const cleared = this.#clear(origin);
    this.#clearing.add(cleared);
    const done = () => void this.#clearing.delete(cleared);
    cleared.then(done, done);
    return cleared;
  }

  /** Resolves when no removal of stored data is under way. */
  async settled(): Promise<void> {
    await Promise.allSettled(this.#clearing);
  }

  /** Takes the session of a window's document, and clears the origins that were waiting for one. */
  async connect(browser: DevToolsSession): Promise<void> {
    this.#browser = browser;
    for (const origin of this.#readClearingList()) await this.#clearIn(browser, origin);
    rmSync(this.#clearingList(), { force: true });
  }

  disconnect(): void {
    this.#browser = undefined;
  }

  async #clear(origin: string): Promise<void> {
    if (!this.#browser) return this.#clearLater(origin);
    try {
      await this.#clearIn(this.#browser, origin);
    } catch (error) {
      // The window has closed first, as it does after a while when the app quits.
      if (!(error instanceof SessionClosedError)) throw error;
      this.#clearLater(origin);
    }
  }

  async #clearIn(browser: DevToolsSession, origin: string): Promise<void> {
    const address = new URL(this.#addresses.toBrowser(origin)).origin;
    const storageTypes = "all";
    // Pages are frames of the window's document, so their storage is partitioned by its site.
    const storageKey = `${address}/^0${WINDOW_SITE}`;
    await Promise.all([
      browser.send("Storage.clearDataForOrigin", { origin: address, storageTypes }),
      browser.send("Storage.clearDataForStorageKey", { storageKey, storageTypes }),
    ]);
  }

  /** Only a running browser can clear its storage, so the origin is saved for the next window. */
  #clearLater(origin: string): void {
    const origins = new Set([...this.#readClearingList(), origin]);
    writeFileSync(this.#clearingList(), JSON.stringify([...origins]));
  }

  #readClearingList(): string[] {
    try {
      return JSON.parse(readFileSync(this.#clearingList(), "utf8"));
    } catch {
      return [];
    }
  }
}
