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

/** Kills a child that was spawned detached, with every process of its group. */
export function killGroup({ pid }: ChildProcess): void {
  if (!pid) return;
  try {
    process.kill(-pid, "SIGKILL");
  } catch {
    // The group has already ended.
  }
}
