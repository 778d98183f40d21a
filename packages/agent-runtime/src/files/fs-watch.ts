import { lstatSync, readdirSync, statSync, watch } from "node:fs";
import { join, resolve } from "node:path";
import { hasCode, isInside } from "@kyr/node-kit/files.ts";

/** A burst of changes is reported once, this long after the last of them. */
export const WATCH_DEBOUNCE_MS = 150;

/** A change somewhere in a watched folder, or the reason why it can't be watched. */
export type WatchEvent =
  { type: "changed"; root: string } | { type: "error"; root: string; error: Error };

export interface DirectoryWatcher {
  close(): void;
  on(event: "error", listener: (error: Error) => void): unknown;
}

/**
 * Watches a directory. An event is a "change" of what an entry holds, or of any other kind when an
 * entry has appeared, vanished or been moved; its name may be unknown.
 */
export type WatchDirectory = (
  directory: string,
  options: { recursive: boolean },
  listener: (kind: string, name: string | null) => void,
) => DirectoryWatcher;

export interface WatchOptions {
  watchImpl?: WatchDirectory;
  /** Whether one watcher can watch a whole tree. */
  nativeRecursiveWatch?: boolean;
}

function nativeRecursiveWatchFor(platform: NodeJS.Platform): boolean {
  return platform !== "linux";
}

/** Watches a folder with everything below it until the returned function is called. */
export function watchFolder(
  folder: string,
  notify: (event: WatchEvent) => void,
  {
    watchImpl = watch,
    nativeRecursiveWatch = nativeRecursiveWatchFor(process.platform),
  }: WatchOptions = {},
): () => void {
  const root = resolve(folder);
  const stop = new AbortController();
  let timer: NodeJS.Timeout | undefined;
  const watching: Watching = {
    watchImpl,
    stopped: stop.signal,
    onChange() {
      clearTimeout(timer);
      if (stop.signal.aborted) return;
      timer = setTimeout(() => notify({ type: "changed", root }), WATCH_DEBOUNCE_MS);
    },
    onError(thrown) {
      const error = thrown instanceof Error ? thrown : new Error(String(thrown));
      notify({ type: "error", root, error });
    },
  };
  const close = nativeRecursiveWatch ? watchWhole(root, watching) : watchEach(root, watching);
  return () => {
    stop.abort();
    clearTimeout(timer);
    close();
  };
}

interface Watching {
  watchImpl: WatchDirectory;
  stopped: AbortSignal;
  onChange(): void;
  onError(error: unknown): void;
}

function watchWhole(root: string, { watchImpl, onChange, onError }: Watching): () => void {
  const watcher = watchImpl(root, { recursive: true }, onChange);
  watcher.on("error", onError);
  return () => watcher.close();
}

function watchEach(root: string, watching: Watching): () => void {
  const watches = new DirectoryWatches(root, watching);
  watches.add(root);
  return () => watches.remove(root);
}

/** One watcher for each directory of a tree, for systems that can't watch a tree as a whole. */
class DirectoryWatches {
  readonly #root: string;
  readonly #watching: Watching;
  readonly #watches = new Map<string, { watcher: DirectoryWatcher; identity: string }>();
  /** The directories, other than the root, whose failure has been reported. */
  readonly #reported = new Set<string>();

  constructor(root: string, watching: Watching) {
    this.#root = root;
    this.#watching = watching;
  }

  /** Watches a directory and all below it. Fails only when the root can't be watched. */
  add(directory: string): void {
    if (this.#watching.stopped.aborted) return;
    const identity = identityOf(directory);
    if (identity !== undefined && this.#watches.get(directory)?.identity === identity) return;
    this.remove(directory);
    const watcher = identity !== undefined && this.#open(directory);
    if (!watcher) return;
    this.#watches.set(directory, { watcher, identity });
    this.#addSubdirectories(directory);
  }

  remove(directory: string): void {
    if (!this.#watches.has(directory)) return;
    for (const [path, { watcher }] of this.#watches) {
      if (!isInside(path, directory)) continue;
      watcher.close();
      this.#watches.delete(path);
    }
  }

  #open(directory: string): DirectoryWatcher | undefined {
    const { watchImpl, onError } = this.#watching;
    try {
      const watcher = watchImpl(directory, { recursive: false }, (kind, name) =>
        this.#onEvent(directory, kind, name),
      );
      watcher.on("error", onError);
      return watcher;
    } catch (error) {
      if (directory === this.#root) throw error;
      this.#reportOnce(directory, error);
      return undefined;
    }
  }

  #onEvent(directory: string, kind: string, name: string | null): void {
    this.#watching.onChange();
    if (kind === "change") return;
    if (name === null) this.#addSubdirectories(directory);
    else this.#examine(join(directory, name));
  }

  /**
   * Starts watching an entry that has appeared, or stops for one that has vanished. Links are not
   * followed, here as in a listing: one that leads to the top of the disk would have the whole disk
   * watched.
   */
  #examine(path: string): void {
    if (isOwnDirectory(path)) this.add(path);
    else this.remove(path);
  }

  #addSubdirectories(directory: string): void {
    let names: string[];
    try {
      names = readdirSync(directory, { withFileTypes: true })
        .filter((entry) => entry.isDirectory())
        .map((entry) => entry.name);
    } catch (error) {
      if (directory === this.#root) this.#watching.onError(error);
      else if (hasCode(error, "ENOENT")) this.remove(directory);
      else this.#reportOnce(directory, error);
      return;
    }
    for (const name of names) this.add(join(directory, name));
  }

  #reportOnce(directory: string, error: unknown): void {
    if (hasCode(error, "ENOENT") || this.#reported.has(directory)) return;
    this.#reported.add(directory);
    this.#watching.onError(error);
  }
}

/** Whether the path is a real directory rather than a link to one. */
function isOwnDirectory(path: string): boolean {
  try {
    return lstatSync(path).isDirectory();
  } catch {
    return false;
  }
}

/**
 * Distinguishes a directory from a later one of the same name; undefined when it can't be examined.
 */
function identityOf(directory: string): string | undefined {
  try {
    // File systems reuse the inode of a deleted directory, so its creation time counts too.
    const { ino, birthtimeNs } = statSync(directory, { bigint: true });
    return `${ino}:${birthtimeNs}`;
  } catch {
    return undefined;
  }
}
