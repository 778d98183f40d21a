import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { onLine } from "@kyr/node-kit/line-splitter.ts";
import { onTestFinished } from "vitest";
import { AppSide } from "./app-side.ts";

const SOURCES = join(import.meta.dirname, "..");

export interface ProcessOptions {
  /** A module of this package that starts the program. Default: the one with the scripted model. */
  entry?: string;
  environment?: Record<string, string>;
  workingDirectory?: string;
}

/** Starts the program as the app does. What a test leaves running ends with it. */
export function startProcess(
  home: string,
  args: string[],
  { entry = "testing/scripted-program.ts", environment, workingDirectory }: ProcessOptions = {},
): { child: ChildProcess; ended: Promise<number | NodeJS.Signals> } {
  const child = spawn(process.execPath, [join(SOURCES, entry), ...args], {
    cwd: workingDirectory,
    env: {
      ...process.env,
      VELTRANE_HARNESS_HOME: home,
      TESSARY_HARNESS_DIAGNOSTICS: "1",
      ...environment,
    },
    stdio: ["pipe", "pipe", "pipe", "pipe"],
  });
  onTestFinished(() => void child.kill("SIGKILL"));
  const ended = once(child, "close").then(([code, signal]) => signal ?? code);
  return { child, ended };
}

/** Starts the process of a job and waits until it is ready. */
export async function startJobProcess(
  home: string,
  folder: string,
  { isNew = true, ...options }: ProcessOptions & { isNew?: boolean } = {},
) {
  const jobArgs = ["run", "--mode", "worker", "--job-id", "job-1", "--workdir", folder];
  const args = isNew ? [...jobArgs, "--create", "--title", "--Leases"] : jobArgs;
  const { child, ended } = startProcess(home, args, { workingDirectory: folder, ...options });
  const app = new AppSide((line) => child.stdin!.write(line));
  onLine(child.stdout!, (line) => app.receiveLine(line));
  child.stderr!.pipe(process.stderr);
  await app.until(() => app.frames.some((frame) => frame.type === "agent"));
  return { app, child, ended };
}
