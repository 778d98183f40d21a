import { setTimeout as pause } from "node:timers/promises";
import type { LiveDocumentRecord } from "@kyr/agent-protocol/live-document.ts";
import { canonicalise } from "@kyr/agent-protocol/live-document-paths.ts";
import { bytesOf } from "../documents/text-file.ts";
import { HostUnreachableError, type LiveHost } from "./live-host.ts";

/** Shorter than the time from a key to the autosave, so that no key is missed between two looks. */
const LOOK_MS = 600;

/** So many looks without new edits are a pause: about three seconds. */
const LOOKS_IN_PAUSE = 5;

const LONGEST_WAIT_MS = 20_000;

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

  /**
   * Puts the person's unsaved edits on disk, so that a change of the file builds on them. Returns whether
   * there were any.
   */
  async save(path: string): Promise<boolean> {
    const edited = await this.#findEdited(path);
    if (edited) await this.#host!.call("save", { sessionId: edited.sessionId });
    return edited !== null;
  }

  /**
   * Saves like `save`, but waits until the person pauses, and throws when that takes too long. Who types
   * on while the file changes would have to give up one of the two versions.
   */
  async saveInPause(path: string, signal: AbortSignal): Promise<void> {
    const end = performance.now() + LONGEST_WAIT_MS;
    let quietLooks = (await this.save(path)) ? 0 : LOOKS_IN_PAUSE;
    while (quietLooks < LOOKS_IN_PAUSE) {
      if (performance.now() > end) {
        throw new Error(
          "The person is typing in this document. Nothing was changed; try again later.",
        );
      }
      await pause(LOOK_MS, undefined, { signal });
      quietLooks = (await this.save(path)) ? 0 : quietLooks + 1;
    }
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
