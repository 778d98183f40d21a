import { readFile } from "node:fs/promises";
import type { LiveDocumentRecord } from "@kyr/agent-protocol/live-document.ts";
import { canonicalise } from "@kyr/agent-protocol/live-document-paths.ts";
import type { LiveHost } from "./live-host.ts";

/** Keeps the agent's work and what the person types in an open document out of each other's way. */
export class OpenDocuments {
  readonly #host: LiveHost | undefined;

  constructor(host: LiveHost | undefined) {
    this.#host = host;
  }

  /** The document that the app shows at this path, if it is open. */
  async find(path: string): Promise<LiveDocumentRecord | undefined> {
    if (!this.#host) return undefined;
    const canonical = await canonicalise(path).catch(() => undefined);
    return (canonical && (await this.#host.call("liveDocument", { path: canonical }))) || undefined;
  }

  /** Puts the person's unsaved edits on disk, so that a change of the file builds on them. */
  async save(path: string): Promise<void> {
    const open = await this.find(path);
    if (!open || open.dirty === false || !open.capabilities.includes("current-bytes")) return;
    await this.#host!.call("save", { sessionId: open.sessionId });
  }

  /** The text as the person sees it now, saved or not. */
  async readText(path: string): Promise<Buffer> {
    const open = await this.find(path);
    if (!open || open.dirty === false || !open.capabilities.includes("current-bytes")) {
      return readFile(path);
    }
    return Buffer.from(await this.#host!.call("readBytes", { sessionId: open.sessionId }));
  }
}
