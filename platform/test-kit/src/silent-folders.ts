import { execFileSync } from "node:child_process";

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
