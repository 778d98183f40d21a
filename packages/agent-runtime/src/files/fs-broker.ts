import { stat } from "node:fs/promises";
import { isAbsolute, resolve } from "node:path";
import type { FileExistence } from "@kyr/desktop-protocol/results.ts";
import { isInside, readRegularFile, realpathIfPresent, unlessCode } from "@kyr/node-kit/files.ts";
import { ChangeBurst } from "./change-burst.ts";
import { LinkedWatches } from "./document-watches.ts";
import { resolveUnderRoot, resolveUnderRootAllowingMissing } from "./folder-paths.ts";
import { SharedWatches, type WatchListener, type WatchOptions } from "./fs-watch.ts";
import {
  resolveLinkedDocument,
  resolveLinkedEntry,
  resolveLinkedWrite,
} from "./linked-documents.ts";

export interface FsBrokerOptions extends WatchOptions {
  /** Whether a job's folder holds nothing but links to hand-picked documents. */
  isLinkedRoot(root: string): boolean;
  scratchFor(root: string): string | undefined;
}

/** The folder in which a path is looked for, and how. */
export interface Route {
  kind: "folder" | "linked";
  root: string;
}

/**
 * Turns every path that a job, a page or the agent names into a path on disk, and refuses those
 * outside the job's folders. `root` is the job's folder; a subpath is relative to it or absolute.
 * Nothing but the running watches is kept from one call to the next, and nothing on disk is changed.
 */
export class FsBroker {
  readonly #options: FsBrokerOptions;
  readonly #watches: SharedWatches;

  constructor(options: FsBrokerOptions) {
    this.#options = options;
    this.#watches = new SharedWatches(options);
  }

  /** Where the job of this folder puts new files, if it has a place of its own for them. */
  scratchFor(root: string): string | undefined {
    return this.#options.scratchFor(root);
  }

  route(root: string, subpath: string): Route {
    const scratch = this.scratchFor(root);
    if (scratch !== undefined && isAbsolute(subpath) && isInScratch(scratch, resolve(subpath))) {
      return { kind: "folder", root: scratch };
    }
    return { kind: this.#options.isLinkedRoot(root) ? "linked" : "folder", root };
  }

  async readFileBytes(root: string, subpath: string): Promise<Uint8Array> {
    return readRegularFile(await this.resolve(root, subpath));
  }

  /** The path at which to read something that exists. */
  async resolve(root: string, subpath: string): Promise<string> {
    const route = this.route(root, subpath);
    const find = route.kind === "linked" ? resolveLinkedDocument : resolveUnderRoot;
    return find(route.root, subpath);
  }

  /** The path at which to write a file, which may not exist yet. */
  async resolveForWrite(root: string, subpath: string): Promise<string> {
    const route = this.route(root, subpath);
    const find = route.kind === "linked" ? resolveLinkedWrite : resolveUnderRootAllowingMissing;
    return find(route.root, subpath);
  }

  async exists(root: string, subpath: string): Promise<FileExistence> {
    const route = this.route(root, subpath);
    if (route.kind === "linked") {
      const { target } = await resolveLinkedEntry(route.root, subpath);
      return target === null ? { exists: false } : { exists: true, kind: "file" };
    }
    const path = await resolveUnderRootAllowingMissing(route.root, subpath);
    const found = await unlessCode(stat(path), "ENOENT");
    if (!found) return { exists: false };
    if (found.isFile()) return { exists: true, kind: "file" };
    if (found.isDirectory()) return { exists: true, kind: "dir" };
    throw new Error(`"${subpath}" is neither a file nor a directory`);
  }

  /**
   * Reports changes anywhere below the folder, and of the documents that it links to, until the
   * returned function is called.
   */
  async watch(root: string, callback: WatchListener): Promise<() => void> {
    if (!this.#options.isLinkedRoot(root)) return this.#watches.watch(root, callback);
    const burst = new ChangeBurst(() => callback({ type: "changed", root }));
    let linked: LinkedWatches | undefined;
    const stop = await this.#watches.watch(root, (event) => {
      linked?.renew();
      callback(event);
    });
    // Only now, because a watch that can't start has nobody to end these.
    linked = new LinkedWatches(root, () => burst.add());
    return () => {
      burst.drop();
      linked.close();
      stop();
    };
  }
}

function isInScratch(scratch: string, path: string): boolean {
  if (isInside(path, resolve(scratch))) return true;
  const real = realpathIfPresent(scratch);
  return real !== undefined && isInside(path, real);
}
