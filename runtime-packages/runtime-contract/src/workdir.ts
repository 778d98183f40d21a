import { realpath as realpathOnDisk } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { unlessMissing } from "@kyr/node-kit/files.ts";

export type Realpath = (path: string) => Promise<string>;

/** Finds documents by their paths relative to a working folder. An absolute path stands for itself. */
export interface Workdir {
  root: string;
  /** The real path of a document that exists. */
  resolve(relativePath: string): Promise<string>;
  /**
   * Where a document that may not exist yet would be written: the real path of the folders that
   * exist, with the rest of the path below. A link at the document's own place stays a link.
   */
  resolveForWrite(relativePath: string): Promise<string>;
}

export function createWorkdir(
  root: string = process.cwd(),
  realpath: Realpath = realpathOnDisk,
): Workdir {
  return {
    root,
    async resolve(relativePath) {
      try {
        return await realpath(resolve(root, relativePath));
      } catch (error) {
        throw new Error(`document not found: ${relativePath}: ${describeError(error)}`, {
          cause: error,
        });
      }
    },
    async resolveForWrite(relativePath) {
      const candidate = resolve(root, relativePath);
      let below = basename(candidate);
      let folder = dirname(candidate);
      while (true) {
        const real = await unlessMissing(realpath(folder));
        if (real !== null) return join(real, below);
        if (folder === dirname(folder)) break;
        below = join(basename(folder), below);
        folder = dirname(folder);
      }
      throw new Error(
        `cannot resolve a writable location for "${relativePath}": no existing ancestor directory`,
      );
    },
  };
}
