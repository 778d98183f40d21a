import { lstat, readdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";

/**
 * An absolute path in the spelling of the disk. Archives and disks from macOS write "Ü" as "U" and a
 * combining mark, keyboards as one character; most file systems take these for two names. Parts of
 * the path that don't exist, or that fit several entries, stay as they are.
 */
export async function pathOnDisk(path: string): Promise<string> {
  const folder = dirname(path);
  if (folder === path || (await isThere(path))) return path;
  const realFolder = await pathOnDisk(folder);
  const name = basename(path);
  const entries = await readdir(realFolder).catch(() => []);
  const fitting = entries.filter((entry) => entry.normalize() === name.normalize());
  return join(realFolder, fitting.length === 1 ? fitting[0]! : name);
}

/** Whether the path has an entry, be it a link that leads nowhere. */
async function isThere(path: string): Promise<boolean> {
  return lstat(path).then(
    () => true,
    () => false,
  );
}
