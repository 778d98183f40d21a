import { type FSWatcher, watch } from "node:fs";
import { readdir, realpath } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isMissing, unlessMissing } from "@kyr/node-kit/files.ts";
import { assertAnswers } from "@kyr/node-kit/folder-state.ts";

/**
 * Watches a document where it lies until the returned function is called. A program may replace it by
 * another file, so its folder is watched, without what lies below. `onChange` is also called when the
 * watch begins, for what has changed until then.
 */
export function watchDocument(path: string, onChange: () => void): () => void {
  let isStopped = false;
  let watcher: FSWatcher | undefined;
  async function start() {
    // The call that starts a watch would stop the whole process on a drive that is gone.
    await assertAnswers(path);
    const document = await realpath(path);
    if (isStopped) return;
    watcher = watch(dirname(document), (_, name) => {
      if (name === null || name === basename(document)) onChange();
    });
    // A folder that is gone has no documents to follow any more.
    watcher.on("error", () => watcher?.close());
    onChange();
  }
  start().catch((error) => {
    if (!isMissing(error)) console.warn(`[fs-watch] changes of ${path} go unseen:`, error);
  });
  return () => {
    isStopped = true;
    watcher?.close();
  };
}

/** Watches the documents that the links in a folder lead to. */
export class LinkedWatches {
  readonly #root: string;
  readonly #onChange: () => void;
  #stops: (() => void)[] = [];
  #closed = new AbortController();

  /** `onChange` is also called whenever the watch of a document begins. */
  constructor(root: string, onChange: () => void) {
    this.#root = root;
    this.#onChange = onChange;
    this.renew();
  }

  /** Follows the links as they are now. */
  renew(): void {
    this.close();
    this.#closed = new AbortController();
    void this.#followAll(this.#closed.signal);
  }

  close(): void {
    this.#closed.abort();
    for (const stop of this.#stops.splice(0)) stop();
  }

  async #followAll(closed: AbortSignal): Promise<void> {
    try {
      // The folder goes with its job, which is a change of it, too.
      const entries = (await unlessMissing(readdir(this.#root, { withFileTypes: true }))) ?? [];
      if (closed.aborted) return;
      for (const entry of entries) {
        if (!entry.isSymbolicLink()) continue;
        this.#stops.push(watchDocument(join(this.#root, entry.name), this.#onChange));
      }
    } catch (error) {
      console.warn(`[fs-watch] the links in ${this.#root} are not followed:`, error);
    }
  }
}
