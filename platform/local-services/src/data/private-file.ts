import { randomUUID } from "node:crypto";
import { link, mkdir, open, rename, rm } from "node:fs/promises";
import { dirname } from "node:path";

/** Replaces a file that only its owner may read: it holds either the old text or the new one. */
export async function writePrivateFile(path: string, text: string): Promise<void> {
  await throughTemporaryFile(path, text, (temporary) => rename(temporary, path));
}

/** Creates a private file with its text already in it. False when there is one by that name. */
export async function createPrivateFile(path: string, text: string): Promise<boolean> {
  try {
    await throughTemporaryFile(path, text, (temporary) => link(temporary, path));
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") return false;
    throw error;
  }
}

async function throughTemporaryFile(
  path: string,
  text: string,
  place: (temporary: string) => Promise<void>,
) {
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  const temporary = `${path}.${randomUUID()}.tmp`;
  try {
    const file = await open(temporary, "wx", 0o600);
    try {
      await file.writeFile(text);
      // After a power failure, the new name could otherwise lead to an empty file.
      await file.sync();
    } finally {
      await file.close();
    }
    await place(temporary);
  } finally {
    await rm(temporary, { force: true });
  }
}
