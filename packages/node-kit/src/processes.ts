import type { ChildProcess } from "node:child_process";
import { readFileSync, statSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { uptime } from "node:os";
import { join } from "node:path";
import { hasCode, unlessMissing } from "./files.ts";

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
 * The paths in a folder whose names begin with the id of a process that has ended. Call it before this
 * process puts anything there, because it may have been given an earlier one's id.
 */
export async function leftByEndedProcesses(folder: string): Promise<string[]> {
  const names = (await unlessMissing(readdir(folder))) ?? [];
  const left = names.filter((name) => {
    const pid = Number(/^\d+(?=$|-)/.exec(name));
    const hasEnded = () => !isProcessAlive(pid) || isOlderThanSystemStart(join(folder, name));
    return pid > 0 && (pid === process.pid || hasEnded());
  });
  return left.map((name) => join(folder, name));
}

/** Whether the path was last changed before the machine has started. Its process's id is then free again. */
export function isOlderThanSystemStart(path: string): boolean {
  const stats = statSync(path, { throwIfNoEntry: false });
  return stats !== undefined && stats.mtimeMs < Date.now() - uptime() * 1000;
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
export function killGroup(child: ChildProcess): void {
  signalGroup(child, "SIGKILL");
}

/** Whether a process of a detached child's group is left. Afterwards, another group may get its id. */
export function isGroupAlive(child: ChildProcess): boolean {
  return signalGroup(child, 0);
}

function signalGroup({ pid }: ChildProcess, signal: NodeJS.Signals | 0): boolean {
  try {
    return pid !== undefined && process.kill(-pid, signal);
  } catch {
    // The group has already ended.
    return false;
  }
}
