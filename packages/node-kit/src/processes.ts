import type { ChildProcess } from "node:child_process";
import { readFileSync } from "node:fs";
import { hasCode } from "./files.ts";

/** Whether a process with this id is running, under any user. */
export function isProcessAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    // A process that has ended keeps its id until its parent reaps it.
    return process.platform !== "linux" || !/\) Z /.test(readFileSync(`/proc/${pid}/stat`, "utf8"));
  } catch (error) {
    return hasCode(error, "EPERM");
  }
}

/**
 * Names a running process so that no later one has the same name, although its id may be used again;
 * undefined when there is no such process. Without /proc, the id alone has to do.
 */
export function processIdentity(pid: number): string | undefined {
  if (!isProcessAlive(pid)) return undefined;
  if (process.platform !== "linux") return String(pid);
  try {
    const afterName = readFileSync(`/proc/${pid}/stat`, "utf8").split(") ").at(-1)!;
    const startedAt = afterName.split(" ")[19];
    return `${pid} ${startedAt}`;
  } catch {
    return undefined;
  }
}

/** Kills a child that was spawned detached, with every process of its group. */
export function killGroup({ pid }: ChildProcess): void {
  if (!pid) return;
  try {
    process.kill(-pid, "SIGKILL");
  } catch {
    // The group has already ended.
  }
}
