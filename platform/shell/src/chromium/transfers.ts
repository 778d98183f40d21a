import { randomUUID } from "node:crypto";
import { once } from "node:events";
import type { IncomingMessage, ServerResponse } from "node:http";

/** How long the bytes of a page wait for the message that announces them. */
const ANNOUNCEMENT_TIMEOUT_MS = 10_000;

/**
 * Large values, on their way between the main process and a page as plain requests: the protocol
 * that scripts the pages carries text only, and slowly. Each is known by a random token, good for
 * one request, which only the two ends know.
 */
export class Transfers {
  readonly #offered = new Map<string, Uint8Array[]>();
  readonly #uploads = new Map<string, PromiseWithResolvers<IncomingMessage | undefined>>();

  /** Keeps bytes for the page that asks for this token. */
  offer(parts: Uint8Array[]): string {
    const token = randomUUID();
    this.#offered.set(token, parts);
    return token;
  }

  withdraw(token: string): void {
    this.#offered.delete(token);
    this.#uploads.get(token)?.resolve(undefined);
    this.#uploads.delete(token);
  }

  /** The bytes that a page sends under a token that it has announced; undefined when withdrawn. */
  async receive(token: string): Promise<Uint8Array | undefined> {
    const request = await this.#upload(token).promise;
    this.#uploads.delete(token);
    if (!request) return undefined;
    const body = Buffer.allocUnsafe(Number(request.headers["content-length"]));
    let length = 0;
    request.on("data", (chunk: Buffer) => {
      length += chunk.copy(body, length);
    });
    await once(request, "end");
    return body;
  }

  /** Answers a page's request for a token, or with one. */
  async serve(token: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.method === "POST") return this.#serveUpload(token, request, response);
    const parts = this.#offered.get(token);
    this.#offered.delete(token);
    if (!parts) return void response.writeHead(404).end();
    const length = parts.reduce((sum, part) => sum + part.length, 0);
    response.writeHead(200, {
      "content-type": "application/octet-stream",
      "content-length": length,
      "cache-control": "no-store",
    });
    for (const part of parts) response.write(part);
    response.end();
  }

  async #serveUpload(token: string, request: IncomingMessage, response: ServerResponse) {
    const announced = this.#uploads.has(token);
    const upload = this.#upload(token);
    upload.resolve(request);
    const timer = announced
      ? undefined
      : setTimeout(() => this.#refuse(token, request), ANNOUNCEMENT_TIMEOUT_MS);
    request.on("end", () => {
      clearTimeout(timer);
      response.writeHead(204).end();
    });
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
