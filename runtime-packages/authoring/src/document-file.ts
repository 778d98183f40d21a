// Writes a document over its file without ever losing what another program wrote there.
import { chmod, readFile, realpath, rename, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import { unlessCode } from "@kyr/node-kit/files.ts";

/** Throws unless the file still has this digest, or, for null, still does not exist. */
export async function assertUnchangedOnDisk(file: string, digest: string | null): Promise<void> {
  const present = await digestOnDisk(file);
  if (present === digest) return;
  if (present === null) {
    throw new Error(`save(): ${file} was deleted since it was opened — nothing was written.`);
  }
  throw new Error(
    digest === null
      ? `save(): ${file} did not exist when this document was created, and now it does — nothing was written over it.`
      : `save(): ${file} changed on disk since it was opened — nothing was written over it. Open it again and redo the change.`,
  );
}

async function digestOnDisk(file: string): Promise<string | null> {
  const bytes = await unlessCode(readFile(file), "ENOENT");
  return bytes && sha256Hex(bytes);
}

/**
 * Replaces a file whole, at its real path and with its permissions. `beforeRename` runs when the new
 * content is on disk, and stops the replacement by throwing.
 */
export async function writeAtomically(
  file: string,
  bytes: Uint8Array,
  beforeRename: () => Promise<void>,
): Promise<void> {
  const existing = await unlessCode(stat(file), "ENOENT");
  const target = existing ? await realpath(file) : file;
  if (existing && (existing.mode & 0o222) === 0) {
    throw new Error(`save(): ${file} is read-only — nothing was written over it.`);
  }
  const mode = existing ? existing.mode & 0o777 : undefined;
  const temporary = join(dirname(target), `.${basename(target)}.${process.pid}.${Date.now()}.tmp`);
  try {
    // The name is predictable, so create it exclusively instead of following a planted link.
    await writeFile(temporary, bytes, { mode, flag: "wx" });
    // The process's umask may have narrowed the permissions.
    if (mode !== undefined) await chmod(temporary, mode);
    await beforeRename();
    await rename(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}
