import { randomUUID } from "node:crypto";
import { chmod, rename, stat, writeFile } from "node:fs/promises";
import { isMissing } from "./files.ts";

/**
 * Replaces the file at `path` whole: a reader sees the old content or the new, never a part. The
 * new file keeps the permissions of the one that it replaces. After a failure the old file is
 * untouched, and what was written so far stays beside it as `<path>.<uuid>.tmp`.
 */
export async function atomicWrite(path: string, data: Uint8Array | string): Promise<void> {
  const temporary = `${path}.${randomUUID()}.tmp`;
  const mode = await permissionsOf(path);
  await writeFile(temporary, data, { mode });
  // The process's umask may have taken some of them away.
  if (mode !== undefined) await chmod(temporary, mode);
  await rename(temporary, path);
}

async function permissionsOf(path: string): Promise<number | undefined> {
  try {
    return (await stat(path)).mode & 0o777;
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}
