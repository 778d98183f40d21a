/*
 * Unpacks a ZIP archive to disk one entry at a time, and checks where an entry would land before
 * writing it.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { ZipFile } from "node:zlib";
import { isInside } from "@kyr/node-kit/files.ts";

/** Unpacks an archive into a new folder. Refuses links, and names that lead out of the folder. */
export async function unzip(archive: string, folder: string): Promise<void> {
  const zip = await ZipFile.open(archive);
  try {
    // Fails when the folder exists, so a build is never mixed with older files.
    await mkdir(folder);
    for await (const entry of zip.values()) {
      const path = resolve(folder, entry.name);
      if (entry.isSymlink || !isInside(path, folder)) {
        throw new Error(`The update's archive has an entry that is not allowed: ${entry.name}`);
      }
      await mkdir(entry.isDirectory ? path : dirname(path), { recursive: true });
      if (entry.isDirectory) continue;
      // Just the owner's execute bit counts: 0o700 becomes 0o755, and 0o600 becomes 0o644.
      await writeFile(path, entry.contentIterator(), { mode: entry.mode & 0o100 ? 0o755 : 0o644 });
    }
  } finally {
    await zip.close();
  }
}
