import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import type { LiveBytes } from "@kyr/desktop-protocol/ipc.ts";
import type { DiskRevision } from "@kyr/desktop-protocol/records.ts";
import { valueWithin } from "@kyr/node-kit/within-time.ts";
import { CONTENT, type CopyOrigin, type CopyReply, type CopyTask } from "./copy-files.ts";
import type { BaseRevision } from "./disk-revisions.ts";
import type { AnnouncedDocument, DocumentSource } from "./page-document-source.ts";
import { type RecoveredEdits, type ResolveWritePath, recoverCopies } from "./recovered-edits.ts";

/** The edits that one editor holds, as one attempt to save them found them. */
export interface EditsInHand {
  /** The same for all edits of one editor, until the person gives them up. */
  readonly key: string;
  /** The version of which there is a copy. */
  keptVersion(): number | undefined;
  /** Whether the person has given them up since. */
  areGivenUp(): boolean;
  /**
   * Keeps the document as the editor had it at this version, in place of an older copy. `base` is the
   * revision of the file that the editor started from.
   */
  keep(live: LiveBytes, base: BaseRevision | undefined): Promise<void>;
  /** Notes that this version is in the file, and removes the copy unless that is newer. */
  noteSaved(version: number): void;
}

/** An editor with the document that it holds. */
type Editor = AnnouncedDocument & { source: DocumentSource };

/** A document as an editor has left it. */
export interface LostEdits {
  bytes: Buffer;
  /** The revision of the file that the edits were made on; undefined when that is not known. */
  base: DiskRevision | undefined;
  /** Takes this attempt out of those after which the document is opened without its edits. */
  uncount(): void;
}

interface KeptCopy {
  place: string;
  /** The editor whose edits it holds, and how many it had. */
  editor: Editor;
  version: number;
  /** Moves on when an earlier version of these edits is saved. */
  base: BaseRevision | undefined;
  /** Settles when the copy is on disk, or could not be written. */
  written: Promise<void>;
  /** How often it was given back to an editor that has kept nothing since. */
  returns: number;
}

/** A document that can't even be opened with its edits is then opened without them. */
const MOST_RETURNS = 2;

/** How long the end of the app waits for the thread, whose disk may hang. */
const FLUSH_PATIENCE_MS = 3000;

/**
 * The edits that are in no file yet, as copies of their documents on disk. A copy ends when its edits
 * are saved or the person gives them up, and in no other way. So one whose editor has gone holds lost
 * work: the next editor of the document gets it back, or the next start of the app puts it beside the
 * document.
 *
 * Every running app has a folder of its own in `folder`, named by its process id.
 */
export class KeptEdits {
  readonly #folder: string;
  readonly #copies = new Map<string, KeptCopy>();
  /** How often the person has given up the edits of each editor. */
  readonly #giveUps = new WeakMap<DocumentSource, number>();
  /** The last version of each editor that was saved or given up. A copy of it may come too late. */
  readonly #settled = new WeakMap<DocumentSource, { generation: number; version: number }>();
  readonly #thread: CopyThread;
  #recovered: Promise<RecoveredEdits[]> | undefined;

  /** `threadModule` is the file of the thread that writes the copies. */
  constructor(folder: string, threadModule: string) {
    this.#folder = folder;
    this.#thread = new CopyThread(threadModule);
  }

  /** `path` names the document in this workspace, without a look at the disk, which may hang. */
  inHand(root: string, path: string, editor: Editor): EditsInHand {
    const { source, generation } = editor;
    const giveUpCount = () => this.#giveUps.get(source) ?? 0;
    const giveUps = giveUpCount();
    const areGivenUp = () => giveUpCount() !== giveUps;
    const key = keyOf(path, editor);
    return {
      key: `${source.id} ${generation} ${giveUps}`,
      keptVersion: () => {
        const copy = this.#copies.get(key);
        return copy?.editor.generation === generation ? copy.version : undefined;
      },
      areGivenUp,
      keep: async (live, base) => {
        // Nothing would be lost with an empty document, and an earlier copy may have its text.
        if (!areGivenUp() && !live.isEmpty)
          await this.#keep(key, { root, path }, editor, live, base);
      },
      noteSaved: (version) => {
        this.#settled.set(source, { generation, version });
        const copy = this.#copies.get(key);
        if (copy && !isNewer(copy, generation, version)) this.#remove(key, copy);
      },
    };
  }

  /** Removes the document's copy: the person has given up these edits. */
  giveUp(path: string, editor: Editor): void {
    const { source, generation } = editor;
    this.#giveUps.set(source, (this.#giveUps.get(source) ?? 0) + 1);
    const key = keyOf(path, editor);
    const copy = this.#copies.get(key);
    const version = copy?.editor.generation === generation ? copy.version : 0;
    this.#settled.set(source, { generation, version });
    if (copy) this.#remove(key, copy);
  }

  /** Resolves when every copy is written or removed as asked so far, or after a few seconds. */
  async flush(): Promise<void> {
    await valueWithin(this.#thread.idle(), FLUSH_PATIENCE_MS);
  }

  /**
   * The document with the edits of an editor that has ended before they were saved; undefined when there
   * are none, or the file has them by now. The copy stays until the new editor has saved them.
   */
  async leftBehind(path: string, onDisk: Uint8Array): Promise<LostEdits | undefined> {
    await this.#copies.get(path)?.written.catch(() => {});
    const copy = this.#copies.get(path);
    if (!copy || copy.editor.source.current()?.generation === copy.editor.generation) return;
    copy.returns += 1;
    try {
      if (copy.returns > MOST_RETURNS) throw new Error("no editor could open it");
      const bytes = await readFile(join(copy.place, CONTENT));
      const uncount = () => {
        copy.returns -= 1;
      };
      if (!bytes.equals(onDisk)) return { bytes, base: copy.base?.revision, uncount };
      this.#remove(path, copy);
    } catch (error) {
      console.error("[kept-edits] a copy is left for the next start", error);
      this.#copies.delete(path);
    }
    return undefined;
  }

  /**
   * Puts the copies that earlier runs have left beside their documents, or where that fails into the
   * folder of the copies. Later calls resolve to the same list.
   */
  recover(resolveWritePath: ResolveWritePath): Promise<readonly RecoveredEdits[]> {
    this.#recovered ??= recoverCopies(this.#folder, resolveWritePath);
    return this.#recovered;
  }

  async #keep(
    key: string,
    origin: CopyOrigin,
    editor: Editor,
    { bytes, version, isBehindDisk }: LiveBytes,
    editorBase: BaseRevision | undefined,
  ): Promise<void> {
    const settled = this.#settled.get(editor.source);
    if (settled?.generation === editor.generation && version <= settled.version) return;
    // Reading a change on disk has moved the editor's base, but did not reach these edits.
    const base = isBehindDisk ? undefined : editorBase;
    const earlier = this.#copies.get(key);
    if (earlier && isNewer(earlier, editor.generation, version - 1)) return earlier.written;
    const place = earlier?.place ?? join(this.#folder, String(process.pid), randomUUID());
    const written = this.#thread.run({ place, content: { origin, bytes } });
    const copy = { place, editor, version, base, written, returns: 0 };
    this.#copies.set(key, copy);
    try {
      await written;
    } catch (error) {
      if (this.#copies.get(key) === copy) {
        this.#copies.delete(key);
        const now = this.#settled.get(editor.source);
        // The edits in the earlier copy may have been saved meanwhile.
        const isSaved = earlier && now && !isNewer(earlier, now.generation, now.version);
        if (isSaved) this.#remove(key, earlier);
        else if (earlier) this.#copies.set(key, earlier);
      }
      throw error;
    }
  }

  /**
   * Saves don't wait for the disk here. What stays there is found by the next start, which compares it
   * with its document.
   */
  #remove(key: string, copy: KeptCopy): void {
    this.#copies.delete(key);
    this.#thread.run({ place: copy.place }).catch((error) => {
      console.error("[kept-edits] a copy that is no longer needed stays", error);
    });
  }
}

/** A page of the agent edits a copy of its own, which no other editor gets, nor the page's next one. */
function keyOf(path: string, { source, generation }: Editor): string {
  return source.holdsForeignCopy ? `${path}\0${source.id}\0${generation}` : path;
}

/** A document is always held by the same source, so a later generation has taken over the copy. */
function isNewer({ editor, version }: KeptCopy, generation: number, than: number): boolean {
  return editor.generation === generation ? version > than : editor.generation > generation;
}

/** The thread that writes the copies. It starts with the first one. */
class CopyThread {
  readonly #module: string;
  readonly #waiting = new Map<number, PromiseWithResolvers<void>>();
  #worker: Worker | undefined;
  #count = 0;

  constructor(module: string) {
    this.#module = module;
  }

  run(task: Omit<CopyTask, "id">): Promise<void> {
    const id = ++this.#count;
    const done = Promise.withResolvers<void>();
    this.#waiting.set(id, done);
    this.#worker ??= this.#start();
    this.#worker.postMessage({ id, ...task } satisfies CopyTask);
    return done.promise;
  }

  async idle(): Promise<void> {
    await Promise.allSettled(Array.from(this.#waiting.values(), ({ promise }) => promise));
  }

  #start(): Worker {
    const worker = new Worker(this.#module);
    worker.on("message", ({ id, error }: CopyReply) => {
      const done = this.#waiting.get(id);
      this.#waiting.delete(id);
      if (error === undefined) done?.resolve();
      else done?.reject(new Error(error));
    });
    worker.on("error", (error) => {
      for (const done of this.#waiting.values()) done.reject(error);
      this.#waiting.clear();
      this.#worker = undefined;
    });
    // It must not hold up the end of the app, which waits for what is still to be written.
    worker.unref();
    return worker;
  }
}
