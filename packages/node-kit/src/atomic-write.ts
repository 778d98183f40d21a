import { randomUUID } from "node:crypto";
import { chmod, rename, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { unlessMissing } from "./files.ts";

/** The longest file name, in bytes, that disks take. */
const MAX_NAME_BYTES = 255;

/**
 * Replaces the file at `path` whole: a reader sees the old content or the new, never a part. The
 * new file keeps the permissions of the one that it replaces. After a failure the old file is
 * untouched, and what was written so far stays beside it as `<path>.<uuid>.tmp`, or as `<uuid>.tmp`
 * where that name would be too long.
 */
export async function atomicWrite(path: string, data: Uint8Array | string): Promise<void> {
  const temporary = temporaryBeside(path);
  const replaced = await unlessMissing(stat(path));
  const mode = replaced ? replaced.mode & 0o777 : undefined;
  await writeFile(temporary, data, { mode });
  // The process's umask may have taken some of them away. Some network disks know no permissions.
  if (mode !== undefined) await chmod(temporary, mode).catch(() => {});
  await rename(temporary, path);
}

function temporaryBeside(path: string): string {
  const ending = `${randomUUID()}.tmp`;
  const name = `${basename(path)}.${ending}`;
  return join(dirname(path), Buffer.byteLength(name) > MAX_NAME_BYTES ? ending : name);
}
