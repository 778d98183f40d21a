import { type FSWatcher, readdirSync, realpathSync, watch } from "node:fs";
import { basename, dirname, join } from "node:path";

/**
 * Watches the documents that the links in a folder lead to, where they lie. A program may replace a
 * document by another file, so its folder is watched, without what lies below.
 */
export class LinkedWatches {
  readonly #root: string;
  readonly #onChange: () => void;
  #watchers: FSWatcher[] = [];

  constructor(root: string, onChange: () => void) {
    this.#root = root;
    this.#onChange = onChange;
    this.renew();
  }

  /** Follows the links as they are now. */
  renew(): void {
    this.close();
    for (const [folder, names] of this.#documents()) {
      try {
        const watcher = watch(folder, (_, name) => {
          if (name === null || names.has(name)) this.#onChange();
        });
        // A folder that is gone has no documents to follow any more.
        watcher.on("error", () => watcher.close());
        this.#watchers.push(watcher);
      } catch (error) {
        console.warn(`[fs-watch] changes in ${folder} go unseen:`, error);
      }
    }
  }

  close(): void {
    for (const watcher of this.#watchers.splice(0)) watcher.close();
  }

  /** The names of the documents, by the folder in which they lie. */
  #documents(): Map<string, Set<string>> {
    const documents = new Map<string, Set<string>>();
    for (const entry of readdirSync(this.#root, { withFileTypes: true })) {
      if (!entry.isSymbolicLink()) continue;
      try {
        const target = realpathSync(join(this.#root, entry.name));
        const names = documents.get(dirname(target)) ?? new Set();
        documents.set(dirname(target), names.add(basename(target)));
      } catch {
        // The document is gone.
      }
    }
    return documents;
  }
}
