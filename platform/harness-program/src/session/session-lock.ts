import { randomUUID } from "node:crypto";
import { mkdir, readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { takeFileLock } from "@kyr/node-kit/file-lock.ts";
import { isDiskFull, unlessMissing } from "@kyr/node-kit/files.ts";
import { isOlderThanSystemStart, processIdentity } from "@kyr/node-kit/processes.ts";

/** Thrown when another process has the job open, such as that of a second instance of the app. */
export class SessionInUseError extends Error {
  constructor() {
    super("This task is open in another Tessary. Close it there first.");
  }
}

/** How long a short command may hold the lock, such as one that deletes the job. */
const COMMAND_MS = 1000;

/** How long the process that had the job before may take to end, even when its app has crashed. */
const ENDING_MS = 9000;

const POLL_MS = 50;

/**
 * Keeps other processes from writing a job's file, where each would miss what the other has written.
 * Returns the function that lets them in again; the end of the process does the same.
 */
export async function lockSession(sessionPath: string): Promise<() => Promise<void>> {
  await mkdir(dirname(sessionPath), { recursive: true, mode: 0o700 });
  const lockFile = `${sessionPath}.lock`;
  let release = await takeLock(lockFile, COMMAND_MS);
  if (!release && !(await isOfOtherApp(lockFile))) release = await takeLock(lockFile, ENDING_MS);
  if (release) return release;
  throw new SessionInUseError();
}

async function takeLock(
  lockFile: string,
  waitMs: number,
): Promise<(() => Promise<void>) | undefined> {
  try {
    return await takeFileLock(lockFile, {
      owner: () => [process.pid, process.ppid].map(processIdentity).concat(randomUUID()).join("\n"),
      isAbandoned,
      waitMs,
      pollMs: POLL_MS,
    });
  } catch (error) {
    // On a full disk, a job that nobody has open can still be read, or deleted to make room.
    if (isDiskFull(error)) return async () => {};
    throw error;
  }
}

/**
 * A power failure can leave the file empty. Where a process is known by its id alone, another program
 * may have that id after a restart.
 */
async function isAbandoned(lockFile: string): Promise<boolean> {
  const [holder = ""] = await holderOf(lockFile);
  const isCertain = holder.includes(" ");
  if (!isCertain && isOlderThanSystemStart(lockFile)) return true;
  return holder !== "" && !isRunning(holder);
}

/** Whether the holder works for another app that is running, and so won't end by itself. */
async function isOfOtherApp(lockFile: string): Promise<boolean> {
  const [, app = ""] = await holderOf(lockFile);
  return app !== processIdentity(process.ppid) && isRunning(app);
}

/** The identities of the process that holds the lock, and of the app that has started it. */
async function holderOf(lockFile: string): Promise<string[]> {
  return (await unlessMissing(readFile(lockFile, "utf8")))?.split("\n") ?? [];
}

function isRunning(identity: string): boolean {
  return processIdentity(Number.parseInt(identity, 10)) === identity;
}
