import { randomUUID } from "node:crypto";
import { link, readFile, rename, rm, stat, utimes, writeFile } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { unlessCode } from "./files.ts";

/**
 * Locks between processes: a file that exists as long as somebody holds the lock. It appears with its
 * text in it, so that a crash never leaves a lock that names no holder.
 */

export interface FileLockOptions {
  /** The lock file's text, made anew for each try. It must be unique to this holder. */
  owner: () => string;
  /** Whether the lock at this path was left behind by a holder that died. */
  isAbandoned: (lockFile: string) => Promise<boolean>;
  /** Called before an abandoned lock is taken over. */
  onTakeover?: () => void;
  /** Keeps the lock's modification time recent, for an `isAbandoned` that judges by it. */
  heartbeat?: {
    intervalMs: number;
    /** Called when another process has taken the lock over all the same. */
    onLost: () => void;
  };
  /** Longest wait while others hold the lock, in milliseconds. */
  waitMs: number;
  /** Pause between two tries, in milliseconds. */
  pollMs: number;
  /** When given, each pause is twice as long as the one before, up to this. */
  maxPollMs?: number;
  signal?: AbortSignal | undefined;
}

/**
 * Takes the lock, in a folder that exists, and returns the function that releases it; undefined
 * when others held it for the whole wait.
 */
export async function takeFileLock(
  lockFile: string,
  options: FileLockOptions,
): Promise<(() => Promise<void>) | undefined> {
  const deadline = Date.now() + options.waitMs;
  let pauseMs = options.pollMs;
  for (;;) {
    options.signal?.throwIfAborted();
    const owner = options.owner();
    if (await createLock(lockFile, owner)) return holdLock(lockFile, owner, options);
    if (await options.isAbandoned(lockFile)) {
      await breakLock(lockFile, options);
      continue;
    }
    if (Date.now() >= deadline) return undefined;
    await sleep(pauseMs);
    pauseMs = Math.min(2 * pauseMs, options.maxPollMs ?? options.pollMs);
  }
}

/** Whether a lock file, or its last heartbeat, is older than this. */
export async function isOlderThan(lockFile: string, ageMs: number): Promise<boolean> {
  const found = await unlessCode(stat(lockFile), "ENOENT");
  return found !== null && Date.now() - found.mtimeMs > ageMs;
}

/** Returns the function that releases the lock. */
function holdLock(
  lockFile: string,
  owner: string,
  { heartbeat }: FileLockOptions,
): () => Promise<void> {
  if (!heartbeat) return () => releaseLock(lockFile, owner);
  let isHeld = true;
  const beat = async () => {
    if ((await ownerOf(lockFile)) === owner) return utimes(lockFile, new Date(), new Date());
    if (!isHeld) return;
    isHeld = false;
    clearInterval(timer);
    heartbeat.onLost();
  };
  const timer = setInterval(() => beat().catch(() => {}), heartbeat.intervalMs).unref();
  return () => {
    isHeld = false;
    clearInterval(timer);
    return releaseLock(lockFile, owner);
  };
}

/** False when somebody holds the lock. */
async function createLock(lockFile: string, owner: string): Promise<boolean> {
  if ((await ownerOf(lockFile)) !== null) return false;
  const draft = `${lockFile}.${randomUUID()}.tmp`;
  try {
    await writeFile(draft, owner, { flag: "wx", mode: 0o600 });
    return (await unlessCode(link(draft, lockFile), "EEXIST")) !== null;
  } finally {
    await rm(draft, { force: true });
  }
}

/** Removes an abandoned lock. Claiming it first keeps two processes from each breaking one. */
async function breakLock(
  lockFile: string,
  { isAbandoned, onTakeover }: FileLockOptions,
): Promise<void> {
  const claimed = `${lockFile}.${randomUUID()}.stale`;
  if ((await unlessCode(rename(lockFile, claimed), "ENOENT")) === null) return;
  try {
    // Another process may have acquired the lock between the check and the claim.
    if (await isAbandoned(claimed)) onTakeover?.();
    else await unlessCode(link(claimed, lockFile), "EEXIST");
  } finally {
    await rm(claimed, { force: true });
  }
}

/** Never fails: a lock that can't be removed counts as abandoned after a while. */
async function releaseLock(lockFile: string, owner: string): Promise<void> {
  try {
    if ((await ownerOf(lockFile)) === owner) await rm(lockFile, { force: true });
  } catch {
    // The work under the lock has succeeded, so this failure is not passed on.
  }
}

function ownerOf(lockFile: string): Promise<string | null> {
  return unlessCode(readFile(lockFile, "utf8"), "ENOENT");
}
