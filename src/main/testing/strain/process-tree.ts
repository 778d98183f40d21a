import { readdirSync, readFileSync, statSync } from "node:fs";

/** A running process, as Linux describes it under `/proc`. */
export interface RunningProcess {
  pid: number;
  command: string;
}

/** All processes below this one, parents first. */
export function processesBelow(pid: number): RunningProcess[] {
  return entriesOf(`/proc/${pid}/task`)
    .flatMap((thread) => textOf(`/proc/${pid}/task/${thread}/children`).match(/\d+/g) ?? [])
    .map((child) => ({ pid: Number(child), command: commandOf(child) }))
    .filter(({ command }) => command !== "")
    .flatMap((child) => [child, ...processesBelow(child.pid)]);
}

/** How many sockets and other descriptors a process has open, and how many folders it watches. */
export function handlesOf(pid: number): { sockets: number; descriptors: number; watches: number } {
  const all = entriesOf(`/proc/${pid}/fd`);
  const sockets = socketsOf(pid).length;
  const details = all.map((descriptor) => textOf(`/proc/${pid}/fdinfo/${descriptor}`)).join("");
  const watches = details.match(/^inotify /gm)?.length ?? 0;
  return { sockets, descriptors: all.length - sockets, watches };
}

/** How many TCP connections a process has to any of some others. */
export function countConnections(pid: number, others: readonly number[]): number {
  const rows = textOf(`/proc/${pid}/net/tcp`)
    .split("\n")
    .map((line) => line.trim().split(/\s+/))
    .map(([, local, remote, , , , , , , inode]) => ({ local, remote, inode: Number(inode) }));
  const rowsOf = (pids: readonly number[]) => {
    const inodes = new Set(pids.flatMap(socketsOf));
    return rows.filter(({ inode }) => inodes.has(inode));
  };
  const farEnds = new Set(rowsOf(others).map(({ local, remote }) => `${remote} ${local}`));
  return rowsOf([pid]).filter(({ local, remote }) => farEnds.has(`${local} ${remote}`)).length;
}

/** The inodes of a process's sockets. */
function socketsOf(pid: number): number[] {
  return entriesOf(`/proc/${pid}/fd`).flatMap((descriptor) => {
    const stats = statSync(`/proc/${pid}/fd/${descriptor}`, { throwIfNoEntry: false });
    return stats?.isSocket() ? stats.ino : [];
  });
}

function commandOf(pid: string): string {
  return textOf(`/proc/${pid}/cmdline`).replaceAll("\0", " ");
}

// Whatever lies under `/proc` may vanish between two reads.

function entriesOf(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

function textOf(file: string): string {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return "";
  }
}
