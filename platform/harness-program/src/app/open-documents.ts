import type { LiveDocumentRecord } from "@kyr/agent-protocol/live-document.ts";
import { canonicalise } from "@kyr/agent-protocol/live-document-paths.ts";
import { bytesOf } from "../documents/text-file.ts";
import { HostUnreachableError, type LiveHost } from "./live-host.ts";

/** Prevents conflicts between the agent's work and the person's edits in an open document. */
export class OpenDocuments {
  readonly #host: LiveHost | undefined;

  constructor(host: LiveHost | undefined) {
    this.#host = host;
  }

  /** The document that the app shows at this path. An app that can't be reached shows none. */
  async find(path: string): Promise<LiveDocumentRecord | null> {
    const canonical = await canonicalise(path).catch(() => null);
    if (!this.#host || canonical === null) return null;
    return this.#host.callAsJob("liveDocument", { path: canonical }).catch((error) => {
      if (error instanceof HostUnreachableError) return null;
      throw error;
    });
  }

  /** Puts the person's unsaved edits on disk, so that a change of the file builds on them. */
  async save(path: string): Promise<void> {
    const edited = await this.#findEdited(path);
    if (edited) await this.#host!.call("save", { sessionId: edited.sessionId });
  }

  /** The bytes as the person sees them now, saved or not. */
  async read(path: string): Promise<AsyncIterable<Uint8Array> | Iterable<Uint8Array>> {
    const edited = await this.#findEdited(path);
    if (!edited) return bytesOf(path);
    return [Buffer.from(await this.#host!.call("readBytes", { sessionId: edited.sessionId }))];
  }

  /** The open document, if it may have edits that are not on disk. */
  async #findEdited(path: string): Promise<LiveDocumentRecord | null> {
    const open = await this.find(path);
    const isEdited = open?.dirty !== false && open?.capabilities.includes("current-bytes");
    return isEdited ? open : null;
  }
}
