import { randomUUID } from "node:crypto";
import { mkdir, readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { takeFileLock } from "@kyr/node-kit/file-lock.ts";
import { unlessMissing } from "@kyr/node-kit/files.ts";
import { processIdentity } from "@kyr/node-kit/processes.ts";

/** Thrown when another process has the job open, such as that of a second instance of the app. */
export class SessionInUseError extends Error {
  constructor() {
    super("This task is open in another Tessary. Close it there first.");
  }
}

/** How long the process that had the job before may take to end, even when its app has crashed. */
const WAIT_MS = 10_000;
const POLL_MS = 50;

/**
 * Keeps other processes from writing a job's file, where each would miss what the other has written.
 * Returns the function that lets them in again; the end of the process does the same.
 */
export async function lockSession(sessionPath: string): Promise<() => Promise<void>> {
  await mkdir(dirname(sessionPath), { recursive: true, mode: 0o700 });
  const release = await takeFileLock(`${sessionPath}.lock`, {
    owner: () => `${processIdentity(process.pid)}\n${randomUUID()}`,
    isAbandoned,
    waitMs: WAIT_MS,
    pollMs: POLL_MS,
  });
  if (release) return release;
  throw new SessionInUseError();
}

async function isAbandoned(lockFile: string): Promise<boolean> {
  const [identity = ""] = (await unlessMissing(readFile(lockFile, "utf8")))?.split("\n") ?? [];
  return identity !== "" && processIdentity(Number.parseInt(identity, 10)) !== identity;
}
