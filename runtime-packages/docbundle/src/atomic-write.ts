import { randomUUID } from "node:crypto";
import { chmod, rename, stat, writeFile } from "node:fs/promises";
import { unlessMissing } from "./files.ts";

/**
 * Replaces the file at `path` whole: a reader sees the old content or the new, never a part. The
 * new file keeps the permissions of the one that it replaces. After a failure the old file is
 * untouched, and what was written so far stays beside it as `<path>.<uuid>.tmp`.
 */
export async function atomicWrite(path: string, data: Uint8Array | string): Promise<void> {
  const temporary = `${path}.${randomUUID()}.tmp`;
  const replaced = await unlessMissing(stat(path));
  const mode = replaced ? replaced.mode & 0o777 : undefined;
  await writeFile(temporary, data, { mode });
  // The process's umask may have taken some of them away.
  if (mode !== undefined) await chmod(temporary, mode);
  await rename(temporary, path);
}
