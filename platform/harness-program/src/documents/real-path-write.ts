import { randomUUID } from "node:crypto";
import {
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  type Stats,
  writeFileSync,
} from "node:fs";
import { basename, dirname, sep } from "node:path";
import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import { isIrreplaceable, overwrite, takeAccessOf } from "@kyr/node-kit/atomic-write.ts";
import { hasCode } from "@kyr/node-kit/files.ts";

/**
 * Replaces or creates a file at exactly this real path, with any missing folders. Rejects, and writes
 * nothing, unless the file still has the SHA-256 `digest` or, for null, still does not exist. A file
 * that no other may replace is written into. A new one gets the permissions `mode`.
 *
 * A folder on the way can be swapped for a link after the path was checked. Node has no `openat`, so
 * the working directory holds the verified folder and the file is named relative to it. All that is
 * done there is synchronous, so that no other code of the process sees that directory.
 */
export async function writeAtRealPath(
  path: string,
  data: Uint8Array | string,
  digest: string | null,
  mode?: number,
): Promise<void> {
  const name = basename(path);
  try {
    inFolder(dirname(path), () => replace(name, data, digest, mode));
  } catch (error) {
    if (digest === null || !isIrreplaceable(error)) throw error;
    const descriptor = inFolder(dirname(path), () =>
      openSync(name, constants.O_RDWR | constants.O_NOFOLLOW),
    );
    try {
      const previous = fstatSync(descriptor).isFile() && readFileSync(descriptor);
      if (!previous || sha256Hex(previous) !== digest) throw changedJustNow(name);
      await overwrite(descriptor, data, previous);
    } finally {
      closeSync(descriptor);
    }
  }
}

function inFolder<T>(folder: string, work: () => T): T {
  const previous = realpathOfWorkingDirectory() ?? sep;
  try {
    enter(folder);
    return work();
  } finally {
    try {
      process.chdir(previous);
    } catch {
      process.chdir(sep);
    }
  }
}

/** Undefined when the directory has been deleted. */
function realpathOfWorkingDirectory(): string | undefined {
  try {
    return realpathSync.native(".");
  } catch {
    return undefined;
  }
}

function enter(folder: string): void {
  try {
    process.chdir(folder);
  } catch (error) {
    if (!hasCode(error, "ENOENT") || dirname(folder) === folder) throw error;
    enter(dirname(folder));
    mkdirSync(basename(folder));
    process.chdir(basename(folder));
  }
  if (realpathOfWorkingDirectory() !== folder) {
    throw new Error(`The folder ${folder} was moved just now, so nothing was written.`);
  }
}

function replace(
  name: string,
  data: Uint8Array | string,
  digest: string | null,
  mode: number | undefined,
): void {
  const temporary = `.${randomUUID()}.tmp`;
  try {
    writeNew(temporary, data, lstatSync(name, { throwIfNoEntry: false }), mode);
    // The editor's autosave, or another program, may write the file at any moment.
    if (!hasDigest(name, digest)) throw changedJustNow(name);
    renameSync(temporary, name);
  } finally {
    rmSync(temporary, { force: true });
  }
}

function changedJustNow(name: string): Error {
  return new Error(`${name} was changed just now, so nothing was written. Read it again.`);
}

function writeNew(
  name: string,
  data: Uint8Array | string,
  replaced: Stats | undefined,
  mode = replaced && replaced.mode & 0o777,
): void {
  const descriptor = openSync(name, "wx", mode);
  try {
    if (replaced) takeAccessOf(replaced, descriptor);
    writeFileSync(descriptor, data, { flush: true });
  } finally {
    closeSync(descriptor);
  }
}

function hasDigest(name: string, digest: string | null): boolean {
  const stats = lstatSync(name, { throwIfNoEntry: false });
  return stats ? stats.isFile() && sha256Hex(readFileSync(name)) === digest : digest === null;
}
