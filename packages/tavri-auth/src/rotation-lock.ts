import { mkdir, readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { isOlderThan, takeFileLock } from "@kyr/node-kit/file-lock.ts";
import { z } from "zod";
import type { Logger } from "./logging.ts";
import { FETCH_TIMEOUT_MS } from "./token-timeout.ts";

/**
 * A refresh token works once. Whoever refreshes or stores credentials, the app or a harness
 * process, does it under this lock, so that no two of them spend the same one.
 */

/** Age after which a lock counts as abandoned: longer than any token request can take. */
const ROTATION_LOCK_STALE_MS = 2 * FETCH_TIMEOUT_MS;
/** Longest wait for the lock. */
const ROTATION_LOCK_WAIT_MS = 30_000;
const POLL_MS = 50;

const lockSchema = z.object({ pid: z.number().optional(), startedAt: z.number() });

const lockFileOf = (credentialsPath: string) => `${credentialsPath}.rotating`;

/**
 * Waits for the lock of a credentials file and returns the function that releases it; undefined
 * when others held it for too long.
 */
export async function acquireRotationLock(
  credentialsPath: string,
  logger: Logger,
): Promise<(() => Promise<void>) | undefined> {
  const path = lockFileOf(credentialsPath);
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  return takeFileLock(path, {
    owner: () => JSON.stringify({ pid: process.pid, startedAt: Date.now() }),
    isAbandoned,
    onTakeover: () => logger.warn("Taking over an abandoned credential rotation lock", { path }),
    waitMs: ROTATION_LOCK_WAIT_MS,
    pollMs: POLL_MS,
  });
}

async function isAbandoned(lockFile: string): Promise<boolean> {
  const since = await rotationLockHeldSince(lockFile);
  // A power failure can leave a lock without content. Nobody waits this long for one that is in use.
  if (since === undefined) return isOlderThan(lockFile, 2 * ROTATION_LOCK_WAIT_MS);
  return Date.now() - since > ROTATION_LOCK_STALE_MS;
}

/** When the lock was taken, in milliseconds since the epoch; undefined when it does not say. */
async function rotationLockHeldSince(lockFile: string): Promise<number | undefined> {
  try {
    return lockSchema.parse(JSON.parse(await readFile(lockFile, "utf8"))).startedAt;
  } catch {
    return undefined;
  }
}

/** Runs a change of the credentials under their lock, or throws when the lock stays taken. */
export async function whileRotating<T>(
  credentialsPath: string,
  logger: Logger,
  change: () => T | Promise<T>,
): Promise<T> {
  const release = await acquireRotationLock(credentialsPath, logger);
  if (!release) throw rotationLockTimeout(credentialsPath);
  try {
    return await change();
  } finally {
    await release();
  }
}

export function rotationLockTimeout(credentialsPath: string): Error {
  return new Error(
    `Timed out waiting for another process to refresh ${credentialsPath}. If nothing else is running, remove ${lockFileOf(credentialsPath)} and retry.`,
  );
}
