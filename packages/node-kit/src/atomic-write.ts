import { randomUUID } from "node:crypto";
import { renameSync, statSync } from "node:fs";
import { chmod, open, readFile, realpath, rename, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { unlessMissing } from "./files.ts";

/** The longest file name, in bytes, that file systems accept. */
const MAX_NAME_BYTES = 255;

/**
 * Replaces the file at `path` whole: a reader sees the old content or the new, never a part. The
 * new file keeps the permissions of the one that it replaces. After a failure the old file is
 * untouched, and what was written so far stays beside it as `<path>.<uuid>.tmp`, or as `<uuid>.tmp`
 * where that name would be too long.
 *
 * The content reaches the device first, or a power failure could leave an empty file. `flush: false`
 * saves that time for a file that can be made again.
 */
export async function atomicWrite(
  path: string,
  data: Uint8Array | string,
  { flush = true }: { flush?: boolean } = {},
): Promise<void> {
  await rename(await writeBeside(path, data, { flush }), path);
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
   */
  replace(data: Uint8Array | string, isWanted?: () => boolean): Promise<boolean>;
}

/**
 * Reads a file that other programs may write at any time. Writing the new content can take long, so
 * `replace` looks at the file once more immediately before it renames.
 */
export async function readForUpdate(path: string): Promise<FileForUpdate> {
  const real = await realpath(path);
  const stamp = stampOf(real);
  return {
    bytes: await readFile(real),
    async replace(data, isWanted = () => true) {
      const temporary = temporaryBeside(real);
      try {
        await writeBeside(real, data, { temporary });
        if (!isWanted() || stampOf(real) !== stamp) return false;
        renameSync(temporary, real);
        return true;
      } finally {
        await rm(temporary, { force: true });
      }
    },
  };
}

function stampOf(path: string): string | undefined {
  const stats = statSync(path, { bigint: true, throwIfNoEntry: false });
  return stats && `${stats.ino} ${stats.size} ${stats.mtimeNs}`;
}

async function writeBeside(
  path: string,
  data: Uint8Array | string,
  { flush = true, temporary = temporaryBeside(path) } = {},
): Promise<string> {
  const replaced = await unlessMissing(stat(path));
  const mode = replaced ? replaced.mode & 0o777 : undefined;
  await writeFile(temporary, data, { mode, flush });
  // The umask may have cleared some mode bits. `chmod` fails on some network file systems.
  if (mode !== undefined) await chmod(temporary, mode).catch(() => {});
  return temporary;
}

function temporaryBeside(path: string): string {
  const ending = `${randomUUID()}.tmp`;
  const name = `${basename(path)}.${ending}`;
  return join(dirname(path), Buffer.byteLength(name) > MAX_NAME_BYTES ? ending : name);
}
