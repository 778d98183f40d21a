import { AsyncLocalStorage } from "node:async_hooks";
import { randomUUID } from "node:crypto";
import { mkdir, rename, rm, stat, utimes, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import {
  hasCode,
  isMissing,
  readIfPresent,
  unlessCode,
  unlessMissing,
} from "@kyr/node-kit/files.ts";
import { isProcessAlive } from "@kyr/node-kit/processes.ts";
import { BundleBusyError, BundleLockReentryError } from "./errors.ts";

// The lock is a folder inside the folder that it guards. Harness processes take it too, so its
// names and times are a contract: the folder's modification time is the holder's heartbeat, and the
// owner file in it holds the holder's token.

export const LOCK_DIRNAME = ".bundle.lock";
export const OWNER_FILENAME = "owner";
/** Ends the name of the folder that one waiter makes while it takes over an abandoned lock. */
export const BREAKING_SUFFIX = ".breaking";
/** A lock without a heartbeat for this long is abandoned. */
const STALE_LOCK_MS = 30_000;
const HEARTBEAT_INTERVAL_MS = 5_000;
/**
 * From this age on, a lock whose holder is no longer running is abandoned too. A younger one may belong
 * to a process of another machine that shares the folder.
 */
export const MISSED_HEARTBEAT_MS = 7_500;
const RETRY_INTERVAL_MS = 25;
const ACQUIRE_TIMEOUT_MS = 10_000;

/** The folders that the current call chain has locked. */
const heldDirs = new AsyncLocalStorage<ReadonlySet<string>>();

/**
 * Runs `section` while this call chain alone, among all chains of all processes, holds the lock of
 * `bundleDir`, which must exist. A chain can hold the locks of several folders, but not one twice.
 */
export async function withBundleLock<T>(
  bundleDir: string,
  section: () => Promise<T>,
  acquireTimeoutMs: number = ACQUIRE_TIMEOUT_MS,
): Promise<T> {
  const key = resolve(bundleDir);
  const held = heldDirs.getStore() ?? new Set<string>();
  if (held.has(key)) {
    throw new BundleLockReentryError(
      `bundle lock: ${key} is already held further up this call chain; the lock is not re-entrant, so the inner section must run under the outer one instead of acquiring again`,
    );
  }
  const lockPath = join(key, LOCK_DIRNAME);
  const token = `${process.pid}:${randomUUID()}`;
  await acquire(lockPath, token, acquireTimeoutMs);
  const heartbeat = setInterval(() => touch(lockPath).catch(() => {}), HEARTBEAT_INTERVAL_MS);
  heartbeat.unref();
  try {
    return await heldDirs.run(new Set([...held, key]), section);
  } finally {
    clearInterval(heartbeat);
    await removeLockIfOwned(lockPath, token);
  }
}

/** Releases the lock of this folder if it is abandoned, or belongs to the process that has just ended. */
export async function releaseAbandonedLock(bundleDir: string, endedPid?: number): Promise<void> {
  const lockPath = join(bundleDir, LOCK_DIRNAME);
  const owner = await ownerOf(lockPath);
  const hasEnded = endedPid !== undefined && holderOf(owner) === endedPid;
  if (hasEnded || (await isAbandoned(lockPath))) await removeLockIfOwned(lockPath, owner);
}

async function acquire(lockPath: string, token: string, timeoutMs: number): Promise<void> {
  const deadline = Date.now() + timeoutMs;
  while (!((await createLock(lockPath, token)) || (await breakLockIfStale(lockPath, token)))) {
    if (Date.now() > deadline) {
      throw new BundleBusyError(
        `bundle lock: timed out after ${timeoutMs}ms waiting for ${lockPath} (held by another process)`,
      );
    }
    await sleep(RETRY_INTERVAL_MS);
  }
}

/** Makes the lock folder, if nobody has it. Returns whether the lock is now the caller's. */
async function createLock(lockPath: string, token: string): Promise<boolean> {
  if (!(await createFolder(lockPath))) return false;
  try {
    await writeFile(join(lockPath, OWNER_FILENAME), token, { flag: "wx" });
    return true;
  } catch (error) {
    // A late release of an earlier holder can move the new folder away, or put another in its place.
    if (hasCode(error, "EEXIST") || isMissing(error)) return false;
    // On a full disk, the owner file may be there without its content.
    for (const owner of [null, ""]) await removeLockIfOwned(lockPath, owner).catch(() => {});
    throw error;
  }
}

/**
 * Takes over a lock whose holder has died. The claim folder lets one waiter at a time try. Returns
 * whether the lock is now the caller's.
 */
async function breakLockIfStale(lockPath: string, token: string): Promise<boolean> {
  if (!(await isAbandoned(lockPath))) return false;
  const claim = lockPath + BREAKING_SUFFIX;
  const claimed = await unlessMissing(createFolder(claim));
  if (!claimed) {
    if (await isStale(claim)) await removeFolder(claim);
    return false;
  }
  try {
    if (!(await isAbandoned(lockPath))) return false;
    await writeFile(join(lockPath, OWNER_FILENAME), token);
    await touch(lockPath);
    return true;
  } catch (error) {
    // The holder was alive after all, and released the lock in between.
    if (isMissing(error)) return false;
    throw error;
  } finally {
    await removeFolder(claim);
  }
}

/**
 * Removes the lock if its owner file holds `expected` (null: if it has none), and returns whether
 * it did. The folder is moved aside before it is judged, so that nobody can take it over meanwhile.
 */
async function removeLockIfOwned(lockPath: string, expected: string | null): Promise<boolean> {
  if ((await ownerOf(lockPath)) !== expected) return false;
  const moved = `${lockPath}.${randomUUID()}.gone`;
  if ((await unlessMissing(rename(lockPath, moved))) === null) return false;
  if ((await ownerOf(moved)) === expected) {
    await rm(moved, { recursive: true, force: true });
    return true;
  }
  await rename(moved, lockPath).catch(() => rm(moved, { recursive: true, force: true }));
  return false;
}

async function ownerOf(lockPath: string): Promise<string | null> {
  const owner = await readIfPresent(join(lockPath, OWNER_FILENAME));
  return owner?.toString("utf8") ?? null;
}

async function isAbandoned(lockPath: string): Promise<boolean> {
  if (await isStale(lockPath)) return true;
  if (!(await isStale(lockPath, MISSED_HEARTBEAT_MS))) return false;
  const holder = holderOf(await ownerOf(lockPath));
  return holder !== undefined && !isProcessAlive(holder);
}

/** The process id in an owner's token. */
function holderOf(owner: string | null): number | undefined {
  return Number.parseInt(owner ?? "", 10) || undefined;
}

async function isStale(folder: string, ageMs = STALE_LOCK_MS): Promise<boolean> {
  const found = await unlessMissing(stat(folder));
  return found !== null && Date.now() - found.mtimeMs > ageMs;
}

/** Makes one folder and returns true, or false when something stands there already. */
async function createFolder(path: string): Promise<boolean> {
  return (await unlessCode(mkdir(path), "EEXIST")) !== null;
}

async function removeFolder(path: string): Promise<void> {
  await rm(path, { recursive: true, force: true }).catch(() => {});
}

async function touch(path: string): Promise<void> {
  const now = new Date();
  await utimes(path, now, now);
}
