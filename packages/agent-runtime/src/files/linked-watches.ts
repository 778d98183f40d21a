import { type FSWatcher, watch } from "node:fs";
import { readdir, realpath } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isMissing, unlessMissing } from "@kyr/node-kit/files.ts";
import { assertAnswers } from "@kyr/node-kit/folder-state.ts";

/**
 * Watches the documents that the links in a folder lead to, where they lie. A program may replace a
 * document by another file, so its folder is watched, without what lies below.
 */
export class LinkedWatches {
  readonly #root: string;
  readonly #onChange: () => void;
  #watchers: FSWatcher[] = [];
  #closed = new AbortController();

  /** `onChange` is also called when a watch begins, for what has changed until then. */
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
    for (const watcher of this.#watchers.splice(0)) watcher.close();
  }

  async #followAll(closed: AbortSignal): Promise<void> {
    try {
      // The folder goes with its job, which is a change of it, too.
      const entries = (await unlessMissing(readdir(this.#root, { withFileTypes: true }))) ?? [];
      for (const entry of entries) {
        if (entry.isSymbolicLink()) void this.#follow(join(this.#root, entry.name), closed);
      }
    } catch (error) {
      console.warn(`[fs-watch] the links in ${this.#root} are not followed:`, error);
    }
  }

  async #follow(link: string, closed: AbortSignal): Promise<void> {
    try {
      // The call that starts a watch would stop the whole process on a drive that is gone.
      await assertAnswers(link);
      const document = await realpath(link);
      if (closed.aborted) return;
      const watcher = watch(dirname(document), (_, name) => {
        if (name === null || name === basename(document)) this.#onChange();
      });
      // A folder that is gone has no documents to follow any more.
      watcher.on("error", () => watcher.close());
      this.#watchers.push(watcher);
      this.#onChange();
    } catch (error) {
      if (!isMissing(error)) console.warn(`[fs-watch] changes of ${link} go unseen:`, error);
    }
  }
}
