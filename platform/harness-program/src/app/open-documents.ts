import { describeError } from "@kyr/agent-protocol/errors.ts";
import type {
  LiveDocumentCalls,
  LiveDocumentRecord,
  PassageReplacement,
} from "@kyr/agent-protocol/live-document.ts";
import { canonicalise } from "@kyr/agent-protocol/live-document-paths.ts";
import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import { writeAtRealPath } from "../documents/real-path-write.ts";
import { bytesOf } from "../documents/text-file.ts";
import { HostUnreachableError, type LiveHost } from "./live-host.ts";

/** What became of a change in the editor of an open text. */
export type EditorOutcome = "replaced" | "outdated" | "no editor";

/** Prevents conflicts between the agent's work and the person's edits in an open document. */
export class OpenDocuments {
  readonly #host: LiveHost | undefined;

  constructor(host: LiveHost | undefined) {
    this.#host = host;
  }

  /** The document that the app shows at this path. An app that can't be reached shows none. */
  find(path: string): Promise<LiveDocumentRecord | null> {
    return this.ask(path).catch((error) => {
      if (error instanceof HostUnreachableError) return null;
      throw error;
    });
  }

  /** Like `find`, but rejects when the app can't be reached. */
  async ask(path: string): Promise<LiveDocumentRecord | null> {
    const canonical = await canonicalise(path).catch(() => null);
    if (!this.#host || canonical === null) return null;
    return this.#host.callAsJob("liveDocument", { path: canonical });
  }

  /**
   * Puts the person's unsaved edits on disk, so that a change of the file builds on them. When it is only to be
   * read, the save is unasked.
   */
  async save(path: string, options: { isUnasked?: boolean } = {}): Promise<void> {
    await this.#inEditor(path, (sessionId) => this.#host!.call("save", { sessionId, ...options }));
  }

  /**
   * Saves a change that the agent has just made in this editor, and in no other. After a crash, the app
   * opens the document in a new editor, which lacks the change.
   */
  async saveChange(path: string, sessionId: string): Promise<LiveDocumentCalls["save"]["result"]> {
    try {
      return await this.#host!.call("save", { sessionId });
    } catch (cause) {
      const now = await this.find(path).catch(() => null);
      const outcome =
        now?.sessionId === sessionId
          ? "The change shows in the editor, so do not repeat it, but it is not saved"
          : "Perhaps the change is not saved, so read the document before you repeat it";
      throw new Error(`${outcome}: ${describeError(cause)}`, { cause });
    }
  }

  /**
   * Changes a text in the editor that shows it, and saves it. So the person can type on, and neither
   * version has to give way. Does nothing when they have changed the passage itself, or no editor can make the change.
   */
  async replaceText(path: string, replacement: PassageReplacement): Promise<EditorOutcome> {
    const open = await this.find(path);
    if (!open || open.capabilities.includes("operate-in-place")) return "no editor";
    const { sessionId } = open;
    // The document may just have left its editor, so it is looked for again.
    const { agentSince } = this.#host!;
    const replacing = this.#host!.call("replaceText", { sessionId, agentSince, ...replacement });
    const isReplaced = await replacing.catch(() => false);
    if (!isReplaced) return "outdated";
    await this.saveChange(path, sessionId);
    return "replaced";
  }

  /**
   * Writes a file that no editor shows, or none that can make the change; see `writeAtRealPath`. The app is told
   * first, so that the person can undo the change once an editor has taken it in.
   */
  async write(path: string, data: Uint8Array | string, digest: string | null): Promise<void> {
    if (this.#host && digest !== null) {
      const { agentSince } = this.#host;
      const noting = this.#host.callAsJob("noteWrite", {
        from: digest,
        to: sha256Hex(data),
        agentSince,
      });
      await noting.catch((error) => {
        console.error(`The app did not learn of a change: ${describeError(error)}`);
      });
    }
    await writeAtRealPath(path, data, digest);
  }

  /** The bytes as the person sees them now, saved or not. */
  async read(path: string): Promise<AsyncIterable<Uint8Array> | Iterable<Uint8Array>> {
    const bytes = await this.#inEditor(path, (sessionId) =>
      this.#host!.call("readBytes", { sessionId }),
    );
    return bytes ? [Buffer.from(bytes)] : bytesOf(path);
  }

  /**
   * Works in the editor of an open document that may have unsaved edits, if there is one. A document that
   * leaves its editor meanwhile has saved them.
   */
  async #inEditor<Result>(
    path: string,
    work: (sessionId: string) => Promise<Result>,
  ): Promise<Result | undefined> {
    const edited = await this.#findEdited(path);
    if (!edited) return undefined;
    try {
      return await work(edited.sessionId);
    } catch (error) {
      const now = await this.#findEdited(path);
      if (now?.sessionId === edited.sessionId) throw error;
      return now ? work(now.sessionId) : undefined;
    }
  }

  /** The open document, if it may have edits that are not on disk. */
  async #findEdited(path: string): Promise<LiveDocumentRecord | null> {
    const open = await this.find(path);
    const isEdited = open?.dirty !== false && open?.capabilities.includes("current-bytes");
    return isEdited ? open : null;
  }
}
