import { spawnSync } from "node:child_process";
import { basename } from "node:path";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { hasCode } from "@kyr/node-kit/files.ts";

/** A macOS app that is opened from the Finder inherits a bare PATH, not that of the person's terminal. */

/** Marks the value among whatever the shell's start-up files print. */
const BEGIN = "__veltrane_path_begin__";
const END = "__veltrane_path_end__";
const RESOLVE_TIMEOUT_MS = 5000;
/** Every usable PATH has this entry. */
const SANITY_ENTRY = "/usr/bin";
const MAX_OUTPUT_BYTES = 64 * 1024 * 1024;

/** The outcome of one run of the shell. */
export interface ShellRun {
  /** The exit status; null when the process was killed by a signal. */
  status: number | null;
  stdout: string;
  timedOut: boolean;
  /** Why the shell could not be run at all. */
  spawnError?: string;
}

type RunShell = (shell: string, args: string[]) => ShellRun;

/** On macOS, replaces `env.PATH` by the login shell's and returns it; elsewhere returns null. */
export function applyUserPath(deps: {
  env: NodeJS.ProcessEnv;
  platform: string;
  runShell: RunShell;
}): string | null {
  if (deps.platform !== "darwin") return null;
  deps.env.PATH = resolveUserPath(deps);
  return deps.env.PATH;
}

function resolveUserPath({ env, runShell }: { env: Environment; runShell: RunShell }): string {
  const shell = env.SHELL?.trim();
  if (!shell) fail("SHELL is unset, so there is no shell to ask");
  const run = runShell(shell, ["-l", "-i", "-c", printPathCommand(shell)]);
  if (run.timedOut) {
    fail(
      `${shell} did not answer within ${RESOLVE_TIMEOUT_MS}ms. An interactive startup file that waits on input is the usual cause.`,
    );
  }
  if (run.spawnError !== undefined) fail(`${shell} could not be run (${run.spawnError})`);
  if (run.status !== 0) fail(`${shell} exited ${run.status}`);

  const begin = run.stdout.indexOf(BEGIN);
  const end = run.stdout.indexOf(END);
  if (begin < 0 || end < begin) {
    const output = JSON.stringify(run.stdout.slice(0, 200));
    fail(`${shell} printed no value between the markers. It wrote ${output}`);
  }
  const value = run.stdout.slice(begin + BEGIN.length, end);
  const entries = value.split(":").filter(Boolean);
  if (!entries.includes(SANITY_ENTRY)) {
    fail(
      `what ${shell} printed does not contain ${SANITY_ENTRY}, so it is not a PATH this can use. It resolved to ${JSON.stringify(entries)}`,
    );
  }
  return entries.join(":");
}

function fail(reason: string): never {
  throw new Error(`cannot resolve the user's PATH: ${reason}`);
}

function printPathCommand(shell: string): string {
  const path = basename(shell) === "fish" ? "(string join : $PATH)" : '"$PATH"';
  return `printf '%s%s%s' '${BEGIN}' ${path} '${END}'`;
}

/** Runs the shell synchronously, for at most five seconds. */
export function spawnShell(shell: string, args: string[]): ShellRun {
  const { status, stdout, error } = spawnSync(shell, args, {
    stdio: ["ignore", "pipe", "pipe"],
    encoding: "utf8",
    timeout: RESOLVE_TIMEOUT_MS,
    // An interactive shell ignores SIGTERM.
    killSignal: "SIGKILL",
    maxBuffer: MAX_OUTPUT_BYTES,
  });
  const reachedLimit = hasCode(error, "ETIMEDOUT");
  return {
    status,
    stdout: stdout ?? "",
    // A shell that has exited did answer, even if a program that it started holds its output open.
    timedOut: reachedLimit && status === null,
    ...(error && !reachedLimit && { spawnError: error.message }),
  };
}
