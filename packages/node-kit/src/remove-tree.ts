import { chmod, lstat, readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { unlessCode, unlessMissing } from "./files.ts";

/**
 * Removes what is at the path, if anything, with all below it. Folders that are closed to writing are
 * opened first, because nothing can be removed from them: copies of protected folders are closed, too.
 * Links are removed, never followed.
 */
export async function removeTree(path: string): Promise<void> {
  const isRemoved = await unlessCode(removeOpenTree(path), "EACCES", "EPERM");
  if (isRemoved) return;
  if ((await unlessMissing(lstat(path)))?.isDirectory()) await openFolders(path);
  await removeOpenTree(path);
}

async function removeOpenTree(path: string): Promise<true> {
  await rm(path, { recursive: true, force: true });
  return true;
}

async function openFolders(folder: string): Promise<void> {
  await chmod(folder, 0o700);
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (entry.isDirectory()) await openFolders(join(folder, entry.name));
  }
}
