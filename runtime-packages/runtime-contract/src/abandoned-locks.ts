import { glob } from "node:fs/promises";
import { dirname, join } from "node:path";
import { canonicalStoreRootDir } from "@kyr/agent-protocol/bundle-paths.ts";
import { LOCK_DIRNAME, releaseAbandonedLock } from "@kyr/docbundle/bundle-lock.ts";
import { DERIVATION_LOCKS_DIRNAME, INITIALIZERS_DIRNAME } from "./bundle-search.ts";

/**
 * Releases the abandoned bundle locks, and those of the process that has just ended. Nobody else would,
 * where a lock guards work that is done only once, and elsewhere it would hold up the next process.
 */
export async function releaseAbandonedLocks(
  docbundlesRoot: string,
  endedPid?: number,
): Promise<void> {
  const cwd = canonicalStoreRootDir(docbundlesRoot);
  const guarded = ["*", `${INITIALIZERS_DIRNAME}/*`, `*/${DERIVATION_LOCKS_DIRNAME}/*`];
  const locks = glob(
    guarded.map((folder) => `${folder}/${LOCK_DIRNAME}`),
    { cwd },
  );
  for await (const lock of locks) await releaseAbandonedLock(join(cwd, dirname(lock)), endedPid);
}
