import { execFileSync } from "node:child_process";
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { vi } from "vitest";

/**
 * Stops or continues the helper process that touches folders first. While it is stopped, every folder
 * seems not to answer. There is one as soon as a folder was asked.
 */
export function signalFolderHelper(signal: "SIGSTOP" | "SIGCONT"): void {
  const children = execFileSync("ps", ["--ppid", String(process.pid), "-o", "pid=,args="], {
    encoding: "utf8",
  });
  process.kill(Number(/^ *(\d+) .*--eval/m.exec(children)![1]), signal);
}

/**
 * Has these folders and links not answer, as if drives that are gone were mounted there and `folderState`
 * had waited for them in vain already. All that it is asked for the first time waits. Returns the
 * function that ends this.
 */
export async function silenceFolders(
  paths: readonly string[],
  folderState: (path: string, patienceMs: number) => Promise<unknown>,
): Promise<() => void> {
  signalFolderHelper("SIGSTOP");
  await Promise.all(paths.map((path) => folderState(path, 1)));
  const clock = vi.spyOn(performance, "now").mockReturnValue(performance.now() + 60_000);
  const mounts = vi
    .spyOn(fs, "readFileSync")
    .mockReturnValue(paths.map((path) => `1 1 0:1 / ${path} rw`).join("\n"));
  syncBuiltinESMExports();
  return () => {
    mounts.mockRestore();
    syncBuiltinESMExports();
    clock.mockRestore();
    signalFolderHelper("SIGCONT");
  };
}
