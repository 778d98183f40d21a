import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { canonicalStoreRootDir } from "@kyr/agent-protocol/bundle-paths.ts";
import { LOCK_DIRNAME, releaseAbandonedLock } from "@kyr/docbundle/bundle-lock.ts";
import { unlessMissing } from "@kyr/node-kit/files.ts";
import { DERIVATION_LOCKS_DIRNAME, INITIALIZERS_DIRNAME } from "./bundle-search.ts";

/**
 * Releases the abandoned bundle locks, and those of the process that has just ended. Nobody else would,
 * where a lock guards work that is done only once, and elsewhere it would hold up the next process.
 */
export async function releaseAbandonedLocks(
  docbundlesRoot: string,
  endedPid?: number,
): Promise<void> {
  const root = canonicalStoreRootDir(docbundlesRoot);
  const guarded = [...(await pathsIn(root)), ...(await pathsIn(join(root, INITIALIZERS_DIRNAME)))];
  await releaseLocksOf(guarded, endedPid);
}

async function releaseLocksOf(folders: readonly string[], endedPid?: number): Promise<void> {
  for (const folder of folders) {
    const names = await namesIn(folder);
    if (names.includes(LOCK_DIRNAME)) await releaseAbandonedLock(folder, endedPid);
    if (names.includes(DERIVATION_LOCKS_DIRNAME)) {
      await releaseLocksOf(await pathsIn(join(folder, DERIVATION_LOCKS_DIRNAME)), endedPid);
    }
  }
}

async function pathsIn(folder: string): Promise<string[]> {
  return (await namesIn(folder)).map((name) => join(folder, name));
}

/** Empty for a file and for a folder that another process has just removed. */
async function namesIn(folder: string): Promise<string[]> {
  return (await unlessMissing(readdir(folder))) ?? [];
}
