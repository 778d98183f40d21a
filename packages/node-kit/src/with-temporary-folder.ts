import { mkdtemp, rm } from "node:fs/promises";

/** Runs the work in a new folder whose path starts with `prefix`, and removes the folder afterwards. */
export async function withTemporaryFolder<T>(
  prefix: string,
  work: (folder: string) => Promise<T>,
): Promise<T> {
  const folder = await mkdtemp(prefix);
  try {
    return await work(folder);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
