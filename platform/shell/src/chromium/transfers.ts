import { randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { finished } from "node:stream/promises";

/** How long a bridge's upload waits for the message that announces it. */
const ANNOUNCEMENT_TIMEOUT_MS = 10_000;

/** How much one value from a page may hold, in bytes. */
export interface SizeLimits {
  total: number;
  /**
   * The limit for its JSON text, without binary data and long strings. Parsing multiplies the size.
   */
  text: number;
}

/** For the app's own pages. */
export const PAGE_LIMITS: SizeLimits = { total: 2 ** 31, text: 2 ** 28 };

/** For frames that a page embeds, whose content is not trusted. */
export const EMBEDDED_FRAME_LIMITS: SizeLimits = { total: 2 ** 28, text: 2 ** 24 };

/**
 * Carries large values between the main process and a page as HTTP requests, because the DevTools
 * protocol carries only text, and slowly. Each transfer has a random token, good for one request.
 */
export class Transfers {
  /** Starts the tokens that bridges choose. Only their uploads may arrive before they are expected. */
  readonly bridgePrefix = randomUUID();
  readonly #offered = new Map<string, Uint8Array[]>();
  readonly #uploads = new Map<string, PromiseWithResolvers<IncomingMessage | undefined>>();

  /** Keeps bytes for a page to fetch, and returns their token. */
  offer(parts: Uint8Array[]): string {
    const token = randomUUID();
    this.#offered.set(token, parts);
    return token;
  }

  /** Forgets an offer, or stops waiting for an upload that has not begun. */
  withdraw(token: string): void {
    this.#offered.delete(token);
    this.#uploads.get(token)?.resolve(undefined);
    this.#uploads.delete(token);
  }

  /** The bytes that a page uploads under a token. Rejects when withdrawn, too large or cut off. */
  async receive(token: string, limit: number): Promise<Uint8Array> {
    const request = await this.#upload(token).promise;
    this.#uploads.delete(token);
    if (!request) throw new Error("The page did not send its value.");
    const size = Number(request.headers["content-length"]);
    if (!(size <= limit)) {
      request.destroy();
      throw new RangeError("The value is too large to be sent.");
    }
    const body = Buffer.allocUnsafeSlow(size);
    let length = 0;
    request.on("data", (chunk: Buffer) => {
      length += chunk.copy(body, length);
    });
    await finished(request).catch((cause) => {
      throw new Error("The page did not send its value.", { cause });
    });
    return body;
  }

  /** Serves a page's download or upload. */
  serve(token: string, request: IncomingMessage, response: ServerResponse): void {
    if (request.method === "POST") this.#serveUpload(token, request, response);
    else this.#serveOffer(token, response);
  }

  #serveOffer(token: string, response: ServerResponse): void {
    const parts = this.#offered.get(token);
    this.#offered.delete(token);
    if (!parts) return void response.writeHead(404).end();
    response.writeHead(200, {
      "content-type": "application/octet-stream",
      "content-length": parts.reduce((sum, part) => sum + part.length, 0),
      "cache-control": "no-store",
    });
    for (const part of parts) response.write(part);
    response.end();
  }

  #serveUpload(token: string, request: IncomingMessage, response: ServerResponse): void {
    if (!this.#uploads.has(token)) {
      // Uploads left waiting would use up the few connections that all pages share.
      if (!token.startsWith(this.bridgePrefix)) return void request.destroy();
      const timer = setTimeout(() => this.#refuse(token, request), ANNOUNCEMENT_TIMEOUT_MS);
      request.on("close", () => clearTimeout(timer));
    }
    this.#upload(token).resolve(request);
    request.on("end", () => response.writeHead(204).end());
  }

  #refuse(token: string, request: IncomingMessage): void {
    if (request.readableDidRead) return;
    this.#uploads.delete(token);
    request.destroy();
  }

  #upload(token: string): PromiseWithResolvers<IncomingMessage | undefined> {
    const known = this.#uploads.get(token);
    if (known) return known;
    const upload = Promise.withResolvers<IncomingMessage | undefined>();
    this.#uploads.set(token, upload);
    return upload;
  }
}
