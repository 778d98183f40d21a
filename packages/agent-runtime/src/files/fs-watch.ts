import { readFileSync, watch } from "node:fs";
import { resolve } from "node:path";
import { assertAnswers } from "@kyr/node-kit/folder-state.ts";
import { ChangeBurst } from "./change-burst.ts";
import {
  type DirectoryWatcher,
  DirectoryWatches,
  directoryIdentity,
  type WatchDirectory,
  type Watching,
} from "./directory-watches.ts";

/** A change somewhere in a watched folder, or the reason why it can't be watched. */
export type WatchEvent =
  { type: "changed"; root: string } | { type: "error"; root: string; error: Error };

export type WatchListener = (event: WatchEvent) => void;

export interface WatchOptions {
  watchImpl?: WatchDirectory;
  /** Whether one watcher can watch a whole tree. */
  nativeRecursiveWatch?: boolean;
  /** How many directories of one tree may have a watcher each. */
  maxDirectories?: number;
}

function nativeRecursiveWatchFor(platform: NodeJS.Platform): boolean {
  return platform !== "linux";
}

/**
 * Linux gives each person a number of watches for all their programs. One tree takes half of them at
 * most, so that a home folder leaves some for other jobs and programs.
 */
function defaultMaxDirectories(): number {
  try {
    return Number(readFileSync("/proc/sys/fs/inotify/max_user_watches", "utf8")) / 2;
  } catch {
    return Infinity;
  }
}

/** Watches a folder with everything below it until the returned function is called. */
function watchFolder(
  root: string,
  identity: string | undefined,
  notify: WatchListener,
  {
    watchImpl = watch,
    nativeRecursiveWatch = nativeRecursiveWatchFor(process.platform),
    maxDirectories = defaultMaxDirectories(),
  }: WatchOptions = {},
): () => void {
  const stop = new AbortController();
  const burst = new ChangeBurst(() => notify({ type: "changed", root }));
  const watching: Watching = {
    watchImpl,
    maxDirectories,
    stopped: stop.signal,
    onChange() {
      if (!stop.signal.aborted) burst.add();
    },
    onError(thrown) {
      if (stop.signal.aborted) return;
      const error = thrown instanceof Error ? thrown : new Error(String(thrown));
      notify({ type: "error", root, error });
    },
  };
  const watches = nativeRecursiveWatch
    ? watchWhole(root, watching)
    : new DirectoryWatches(root, identity, watching);
  return () => {
    stop.abort();
    burst.drop();
    watches.close();
  };
}

function watchWhole(root: string, { watchImpl, onChange, onError }: Watching): DirectoryWatcher {
  const watcher = watchImpl(root, { recursive: true }, onChange);
  watcher.on("error", onError);
  return watcher;
}

/** Watches folders, each of them once, however many listeners it has. */
export class SharedWatches {
  readonly #options: WatchOptions;
  readonly #watches = new Map<string, { listeners: Set<WatchListener>; stop: () => void }>();

  constructor(options: WatchOptions) {
    this.#options = options;
  }

  /** Watches a folder with everything below it until the returned function is called. */
  async watch(folder: string, notify: WatchListener): Promise<() => void> {
    const root = resolve(folder);
    // The call that starts a watch would stop the whole process on a drive that is gone.
    await assertAnswers(root);
    const identity = await directoryIdentity(root);
    // A folder that has taken the place of a watched one is another.
    const key = `${identity} ${root}`;
    // Each call is a listener of its own, even with a function that listens already.
    const listener: WatchListener = (event) => notify(event);
    const watch = this.#watches.get(key) ?? this.#start(key, root, identity, listener);
    watch.listeners.add(listener);
    return () => {
      if (!watch.listeners.delete(listener) || watch.listeners.size > 0) return;
      this.#watches.delete(key);
      watch.stop();
    };
  }

  /** The first listener also gets the errors of the start. */
  #start(key: string, root: string, identity: string | undefined, first: WatchListener) {
    const listeners = new Set([first]);
    const notifyAll: WatchListener = (event) => {
      for (const notify of listeners) notify(event);
    };
    const watch = { listeners, stop: watchFolder(root, identity, notifyAll, this.#options) };
    this.#watches.set(key, watch);
    return watch;
  }
}
