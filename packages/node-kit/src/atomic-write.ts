import { randomUUID } from "node:crypto";
import {
  fchmodSync,
  fchownSync,
  fstatSync,
  fsync,
  ftruncate,
  renameSync,
  type Stats,
  statSync,
  write,
} from "node:fs";
import { open, realpath, rename, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { promisify } from "node:util";
import { hasCode, readRegularFile, unlessMissing } from "./files.ts";

/** The longest file name, in bytes, that file systems accept. */
export const MAX_NAME_BYTES = 255;

/**
 * Replaces the file at `path` whole: a reader sees the old content or the new, never a part. The
 * new file keeps the permissions of the one that it replaces, and its group where the system allows
 * that. After a failure the old file is untouched. New content that is whole, but can't take its place,
 * stays beside it as `<path>.<uuid>.tmp`, or as `<uuid>.tmp` where that name would be too long.
 *
 * The content reaches the device first, or a power failure could leave an empty file. `flush: false`
 * saves that time for a file that can be made again.
 */
export async function atomicWrite(
  path: string,
  data: Uint8Array | string,
  { flush = true }: { flush?: boolean } = {},
): Promise<void> {
  const temporary = temporaryBeside(path);
  await writeBeside(path, data, temporary, { flush, needsGroup: false });
  await rename(temporary, path);
}

/**
 * Creates a file. Fails with "EEXIST" when there is one already, and leaves nothing behind when the
 * data can't be written whole.
 */
export async function createFile(
  path: string,
  data: Uint8Array | string,
  { mode }: { mode?: number } = {},
): Promise<void> {
  // Only a file that this call has created may go again. It is not opened a second time, because a link
  // could have taken its place.
  const file = await open(path, "wx", mode);
  try {
    await file.writeFile(data);
    await file.sync();
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  } finally {
    await file.close();
  }
}

/** A file as it was read, with the means to replace exactly that state of it. */
export interface FileForUpdate {
  bytes: Buffer;
  /**
   * Replaces the file like `atomicWrite`, at its real path when it was reached through a link.
   * Returns false, and writes nothing, when the file was changed or removed since it was read, or
   * when `isWanted` says no at the last moment.
   *
   * Where no other file may take its place, or not with its group, the data is written into the file
   * itself. A power failure can then leave a part, so `beforeOverwriting` may keep a copy first.
   */
  replace(data: Uint8Array | string, options?: ReplaceOptions): Promise<boolean>;
}

export interface ReplaceOptions {
  isWanted?(): boolean;
  beforeOverwriting?(): Promise<void>;
}

/**
 * Reads a file that other programs may write at any time. Writing the new content can take long, so
 * `replace` looks at the file once more immediately before it renames.
 */
export async function readForUpdate(path: string): Promise<FileForUpdate> {
  const real = await realpath(path);
  const stamp = stampOf(real);
  const bytes = await readRegularFile(real);
  return {
    bytes,
    async replace(data, { isWanted = () => true, beforeOverwriting } = {}) {
      const mayReplace = () => isWanted() && stampOf(real) === stamp;
      // Hidden, because it stays if the process ends now.
      const temporary = join(dirname(real), `.${randomUUID()}.tmp`);
      try {
        await writeBeside(real, data, temporary);
        if (!mayReplace()) return false;
        renameSync(temporary, real);
        return true;
      } catch (error) {
        if (!isIrreplaceable(error)) throw error;
      } finally {
        await rm(temporary, { force: true });
      }
      await beforeOverwriting?.();
      const file = await open(real, "r+");
      try {
        if (!mayReplace()) return false;
        await overwrite(file.fd, data, bytes);
        return true;
      } finally {
        await file.close();
      }
    },
  };
}

/**
 * Whether a file can't be replaced by a new one of the same group. Writing into it can be allowed all
 * the same, as in a shared folder with a fixed set of documents.
 */
export function isIrreplaceable(error: unknown): boolean {
  if (hasCode(error, "EACCES", "EPERM")) return true;
  return (error as NodeJS.ErrnoException).syscall === "fchown";
}

/**
 * Gives a new file, before it has any content, the group and the permissions of the one that it is to
 * replace. Throws when it can't have that group.
 */
export function takeAccessOf(replaced: Stats, descriptor: number): void {
  const { uid, gid, mode } = fstatSync(descriptor);
  // The superuser alone can give a file back to its owner.
  const owner = uid === 0 ? replaced.uid : uid;
  if (uid !== owner || gid !== replaced.gid) fchownSync(descriptor, owner, replaced.gid);
  const permissions = replaced.mode & 0o777;
  // The process's umask may have narrowed them.
  if ((mode & 0o777) === permissions) return;
  try {
    fchmodSync(descriptor, permissions);
  } catch {
    // Some network file systems don't support permissions.
  }
}

/** Writes into an open file whose content is `previous`, which it gets back when that fails. */
export async function overwrite(
  descriptor: number,
  data: Uint8Array | string,
  previous: Uint8Array,
): Promise<void> {
  try {
    await setContent(descriptor, Buffer.from(data));
  } catch (error) {
    // Its old length was never given up, so a full disk has room for this.
    await setContent(descriptor, previous);
    throw error;
  }
}

async function setContent(descriptor: number, bytes: Uint8Array): Promise<void> {
  for (let position = 0; position < bytes.length; ) {
    const rest = bytes.length - position;
    position += (await promisify(write)(descriptor, bytes, position, rest, position)).bytesWritten;
  }
  await promisify(ftruncate)(descriptor, bytes.length);
  await promisify(fsync)(descriptor);
}

function stampOf(path: string): string | undefined {
  const stats = statSync(path, { bigint: true, throwIfNoEntry: false });
  return stats && `${stats.ino} ${stats.size} ${stats.mtimeNs}`;
}

async function writeBeside(
  path: string,
  data: Uint8Array | string,
  temporary: string,
  { flush = true, needsGroup = true } = {},
): Promise<void> {
  const replaced = await unlessMissing(stat(path));
  const file = await open(temporary, "wx", replaced ? replaced.mode & 0o777 : undefined);
  try {
    try {
      if (replaced) takeAccessOf(replaced, file.fd);
    } catch (error) {
      if (needsGroup) throw error;
    }
    await writeFile(file, data);
    if (flush) await file.sync();
  } catch (error) {
    // A part of the content is of no use, and on a full disk it would take the last room.
    await rm(temporary, { force: true });
    throw error;
  } finally {
    await file.close();
  }
}

function temporaryBeside(path: string): string {
  const ending = `${randomUUID()}.tmp`;
  const name = `${basename(path)}.${ending}`;
  return join(dirname(path), Buffer.byteLength(name) > MAX_NAME_BYTES ? ending : name);
}
