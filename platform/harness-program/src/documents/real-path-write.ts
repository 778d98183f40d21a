import { randomUUID } from "node:crypto";
import {
  closeSync,
  fchmodSync,
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, sep } from "node:path";
import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import { hasCode } from "@kyr/node-kit/files.ts";

/**
 * Replaces or creates a file at exactly this real path, with any missing folders. Throws, and writes
 * nothing, unless the file still has the SHA-256 `digest` or, for null, still does not exist.
 *
 * A folder on the way can be swapped for a link after the path was checked. Node has no `openat`, so
 * the working directory holds the verified folder and the file is named relative to it. All of it is
 * synchronous, so that no other code of the process sees that directory.
 */
export function writeAtRealPath(
  path: string,
  data: Uint8Array | string,
  digest: string | null,
): void {
  const previous = realpathOfWorkingDirectory() ?? sep;
  try {
    enter(dirname(path));
    replace(basename(path), data, digest);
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

function replace(name: string, data: Uint8Array | string, digest: string | null): void {
  const temporary = `.${randomUUID()}.tmp`;
  try {
    writeNew(temporary, data, lstatSync(name, { throwIfNoEntry: false })?.mode);
    // The editor's autosave, or another program, may write the file at any moment.
    if (!hasDigest(name, digest)) {
      throw new Error(`${name} was changed just now, so nothing was written. Read it again.`);
    }
    renameSync(temporary, name);
  } finally {
    rmSync(temporary, { force: true });
  }
}

function writeNew(name: string, data: Uint8Array | string, mode: number | undefined): void {
  const permissions = mode === undefined ? undefined : mode & 0o777;
  const descriptor = openSync(name, "wx", permissions);
  try {
    writeFileSync(descriptor, data, { flush: true });
    // The process's umask may have narrowed the permissions.
    if (permissions !== undefined) fchmodSync(descriptor, permissions);
  } catch (error) {
    // Some network file systems don't support permissions.
    if ((error as NodeJS.ErrnoException).syscall !== "fchmod") throw error;
  } finally {
    closeSync(descriptor);
  }
}

function hasDigest(name: string, digest: string | null): boolean {
  const stats = lstatSync(name, { throwIfNoEntry: false });
  return stats ? stats.isFile() && sha256Hex(readFileSync(name)) === digest : digest === null;
}
