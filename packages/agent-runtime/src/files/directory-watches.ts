import type { BigIntStats } from "node:fs";
import { lstat, readdir, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { driveTest, folderState } from "@kyr/node-kit/folder-state.ts";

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
 * One watcher for each directory of a tree, for systems that can't watch a tree as a whole. The process
 * does its other work while a large tree is opened or closed, or while the disk doesn't answer.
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
  /** What is left to examine; the last comes first. Each step goes by what the disk holds by then. */
  readonly #steps: (() => Promise<void>)[] = [];
  #isExamining = false;
  #count = 0;

  /**
   * `identity` is that of the root. Fails when the root can't be watched. Nothing is watched when there is
   * none.
   */
  constructor(root: string, identity: string | undefined, watching: Watching) {
    this.#watching = watching;
    if (identity === undefined) return;
    this.#openRoot(root, identity);
    this.#parentWatcher = this.#watchParent(root);
  }

  close(): void {
    this.#steps.length = 0;
    this.#parentWatcher?.close();
    if (this.#root) void this.#closeTree(this.#root);
  }

  #openRoot(root: string, identity: string): void {
    const directory = this.#open(root, identity);
    this.#root = directory;
    this.#examineLater(() => this.#examineAll(directory));
  }

  /** Watches the directory above, where another directory can take the place of the root. */
  #watchParent(root: string): DirectoryWatcher | undefined {
    const { watchImpl, stopped, onError } = this.#watching;
    const rootName = basename(root);
    try {
      const watcher = watchImpl(dirname(root), { recursive: false }, (kind, name) => {
        if (stopped.aborted || kind === "change" || (name ?? rootName) !== rootName) return;
        this.#examineLater(() => this.#examineRoot(root));
      });
      watcher.on("error", onError);
      return watcher;
    } catch {
      // The person may have no right to read it. The root itself is watched all the same.
      return undefined;
    }
  }

  async #examineRoot(root: string): Promise<void> {
    const identity = await directoryIdentity(root);
    const { stopped } = this.#watching;
    const previous = this.#root;
    if (stopped.aborted || previous?.identity === identity) return;
    this.#root = undefined;
    if (previous) await this.#closeTree(previous);
    if (stopped.aborted || identity === undefined) return;
    try {
      this.#openRoot(root, identity);
    } catch (error) {
      this.#watching.onError(error);
    }
  }

  #examineLater(step: () => Promise<void>): void {
    this.#steps.push(step);
    if (!this.#isExamining) void this.#examineNext();
  }

  /** Takes one step after the other, so that a disk that doesn't answer keeps only one call waiting. */
  async #examineNext(): Promise<void> {
    this.#isExamining = true;
    for (let step = this.#steps.pop(); step; step = this.#steps.pop()) await step();
    this.#isExamining = false;
    // Until now, changes below the directories that had to wait went unseen.
    this.#watching.onChange();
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
    this.#examineLater(() =>
      name === null ? this.#examineAll(directory) : this.#examine(directory, name),
    );
  }

  /**
   * Starts watching an entry that has appeared, with all below it, or stops for one that has
   * vanished. Links are not followed, here as in a listing: one that leads to the top of the disk
   * would have the whole disk watched.
   */
  async #examine(parent: WatchedDirectory, name: string): Promise<void> {
    if (parent.isClosed) return;
    const path = join(parent.path, name);
    const identity = await directoryIdentity(path, lstat);
    const known = parent.children.get(name);
    if (parent.isClosed || known?.identity === identity) return;
    if (known) {
      parent.children.delete(name);
      await this.#closeTree(known);
    }
    if (parent.isClosed || identity === undefined) return;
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

  async #examineAll(directory: WatchedDirectory): Promise<void> {
    if (directory.isClosed) return;
    try {
      const entries = await readdir(directory.path, { withFileTypes: true });
      const folders = entries.filter((entry) => entry.isDirectory());
      if (folders.length === 0) return;
      const mayBeDrive = driveTest();
      for (const { name } of folders) {
        if (mayBeDrive(name)) this.#examineDriveLater(directory, name);
        else this.#steps.push(() => this.#examine(directory, name));
      }
    } catch (error) {
      if (directory === this.#root) this.#watching.onError(error);
      else this.#reportOnce(error);
    }
  }

  /** Leaves out a network drive that is gone, so that it holds up none of the other directories. */
  #examineDriveLater(parent: WatchedDirectory, name: string): void {
    const state = folderState(join(parent.path, name));
    this.#steps.push(async () => {
      if (!parent.isClosed && (await state) !== "silent") await this.#examine(parent, name);
    });
  }

  /** Closes the watchers of a directory and of all below it, in batches. */
  async #closeTree(top: WatchedDirectory): Promise<void> {
    const open = [top];
    let pauseAt = performance.now() + BATCH_MS;
    for (let directory = open.pop(); directory; directory = open.pop()) {
      directory.isClosed = true;
      directory.watcher.close();
      this.#count--;
      for (const child of directory.children.values()) open.push(child);
      if (performance.now() < pauseAt) continue;
      await nextTurn();
      pauseAt = performance.now() + BATCH_MS;
    }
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
export async function directoryIdentity(
  path: string,
  examine: (path: string, options: { bigint: true }) => Promise<BigIntStats> = stat,
): Promise<string | undefined> {
  try {
    const stats = await examine(path, { bigint: true });
    // File systems reuse the inode of a deleted directory, so its creation time counts too.
    return stats.isDirectory() ? `${stats.ino}:${stats.birthtimeNs}` : undefined;
  } catch {
    return undefined;
  }
}
