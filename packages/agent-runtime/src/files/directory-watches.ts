import { lstatSync, readdirSync, statSync } from "node:fs";
import { basename, dirname, join } from "node:path";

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

/** What the watchers of one folder share. */
export interface Watching {
  watchImpl: WatchDirectory;
  /** How many directories may be watched at a time. */
  maxDirectories: number;
  stopped: AbortSignal;
  onChange(): void;
  onError(error: unknown): void;
}

/** A directory with its watcher, and those of its subdirectories by name. */
interface WatchedDirectory {
  path: string;
  identity: string;
  watcher: DirectoryWatcher;
  children: Map<string, WatchedDirectory>;
  isClosed: boolean;
}

/** How long the event loop may be held up at a time. */
const BATCH_MS = 5;

/**
 * One watcher for each directory of a tree, for systems that can't watch a tree as a whole. A large
 * tree is opened and closed in batches, and the process does its other work between them.
 */
export class DirectoryWatches {
  readonly #watching: Watching;
  #root: WatchedDirectory | undefined;
  readonly #parentWatcher: DirectoryWatcher | undefined;
  /**
   * The reasons that have been reported for directories below the root. Where the system allows no
   * more watchers, thousands may fail alike.
   */
  readonly #reported = new Set<string | undefined>();
  /** What is left to do; the last comes first. Each step goes by what the disk holds by then. */
  readonly #steps: (() => void)[] = [];
  #isScheduled = false;
  #count = 0;

  /** Fails when the root can't be watched. Nothing is watched when there is none. */
  constructor(root: string, watching: Watching) {
    this.#watching = watching;
    const identity = directoryIdentity(root);
    if (identity === undefined) return;
    this.#openRoot(root, identity);
    this.#parentWatcher = this.#watchParent(root);
    this.#work();
  }

  close(): void {
    this.#parentWatcher?.close();
    if (this.#root) this.#discard(this.#root);
    this.#work();
  }

  #openRoot(root: string, identity: string): void {
    const directory = this.#open(root, identity);
    this.#root = directory;
    this.#steps.push(() => this.#examineAll(directory));
  }

  /** Watches the directory above, where another directory can take the place of the root. */
  #watchParent(root: string): DirectoryWatcher | undefined {
    const { watchImpl, stopped, onError } = this.#watching;
    const rootName = basename(root);
    try {
      const watcher = watchImpl(dirname(root), { recursive: false }, (kind, name) => {
        if (stopped.aborted || kind === "change" || (name ?? rootName) !== rootName) return;
        this.#steps.push(() => this.#examineRoot(root));
        this.#workLater();
      });
      watcher.on("error", onError);
      return watcher;
    } catch {
      // The person may have no right to read it. The root itself is watched all the same.
      return undefined;
    }
  }

  #examineRoot(root: string): void {
    const identity = directoryIdentity(root);
    if (this.#watching.stopped.aborted || this.#root?.identity === identity) return;
    if (this.#root) this.#discard(this.#root);
    this.#root = undefined;
    if (identity === undefined) return;
    try {
      this.#openRoot(root, identity);
    } catch (error) {
      this.#watching.onError(error);
    }
  }

  /** Works through one batch. Returns whether nothing is left. */
  #work(): boolean {
    const end = performance.now() + BATCH_MS;
    while (performance.now() < end) {
      const step = this.#steps.pop();
      if (!step) return true;
      step();
    }
    this.#workLater();
    return false;
  }

  #workLater(): void {
    if (this.#isScheduled) return;
    this.#isScheduled = true;
    setImmediate(() => {
      this.#isScheduled = false;
      // Until now, changes below the directories that had to wait went unseen.
      if (this.#work()) this.#watching.onChange();
    });
  }

  #open(path: string, identity: string): WatchedDirectory {
    const { watchImpl, onError } = this.#watching;
    const watcher = watchImpl(path, { recursive: false }, (kind, name) =>
      this.#onEvent(directory, kind, name),
    );
    watcher.on("error", onError);
    this.#count++;
    const directory = { path, identity, watcher, children: new Map(), isClosed: false };
    return directory;
  }

  #onEvent(directory: WatchedDirectory, kind: string, name: string | null): void {
    const { stopped, onChange } = this.#watching;
    if (stopped.aborted) return;
    onChange();
    if (kind === "change") return;
    this.#steps.push(() => {
      if (name === null) this.#examineAll(directory);
      else this.#examine(directory, name);
    });
    this.#workLater();
  }

  /**
   * Starts watching an entry that has appeared, with all below it, or stops for one that has
   * vanished. Links are not followed, here as in a listing: one that leads to the top of the disk
   * would have the whole disk watched.
   */
  #examine(parent: WatchedDirectory, name: string): void {
    if (parent.isClosed) return;
    const path = join(parent.path, name);
    const identity = directoryIdentity(path, lstatSync);
    const known = parent.children.get(name);
    if (known?.identity === identity) return;
    if (known) {
      parent.children.delete(name);
      this.#discard(known);
    }
    if (identity === undefined) return;
    try {
      this.#assertRoom();
      const directory = this.#open(path, identity);
      parent.children.set(name, directory);
      this.#steps.push(() => this.#examineAll(directory));
    } catch (error) {
      this.#reportOnce(error);
    }
  }

  #assertRoom(): void {
    if (this.#count < this.#watching.maxDirectories) return;
    // The system's own code for this, so that it is reported once with that.
    throw Object.assign(new Error("The folder has too many subfolders to watch all of them."), {
      code: "ENOSPC",
    });
  }

  #examineAll(directory: WatchedDirectory): void {
    if (directory.isClosed) return;
    try {
      for (const entry of readdirSync(directory.path, { withFileTypes: true })) {
        if (entry.isDirectory()) this.#steps.push(() => this.#examine(directory, entry.name));
      }
    } catch (error) {
      if (directory === this.#root) this.#watching.onError(error);
      else this.#reportOnce(error);
    }
  }

  /** Closes the watchers of a directory and of all below it. */
  #discard(directory: WatchedDirectory): void {
    this.#steps.push(() => {
      directory.isClosed = true;
      directory.watcher.close();
      this.#count--;
      for (const child of directory.children.values()) this.#discard(child);
    });
  }

  #reportOnce(error: unknown): void {
    const { code } = error as NodeJS.ErrnoException;
    if (code === "ENOENT" || this.#reported.has(code)) return;
    this.#reported.add(code);
    this.#watching.onError(error);
  }
}

/**
 * Distinguishes a directory from a later one of the same name; undefined for anything else, and for
 * what can't be examined.
 */
export function directoryIdentity(
  path: string,
  examine: typeof statSync | typeof lstatSync = statSync,
): string | undefined {
  try {
    const stats = examine(path, { bigint: true });
    // File systems reuse the inode of a deleted directory, so its creation time counts too.
    return stats.isDirectory() ? `${stats.ino}:${stats.birthtimeNs}` : undefined;
  } catch {
    return undefined;
  }
}
