import { spawn } from "node:child_process";
import { once } from "node:events";
import { delimiter } from "node:path";
import type { Readable } from "node:stream";
import { isGroupAlive, killGroup } from "@kyr/node-kit/processes.ts";
import { TIMED_OUT, valueWithin } from "@kyr/node-kit/within-time.ts";
import { int, obj, opt, str } from "./parameters.ts";
import { defineTool, MAX_RESULT_LENGTH, type Tool } from "./tool.ts";

const DEFAULT_TIMEOUT_S = 120;

/** Runs commands with the rights of the person: only for jobs with full access. */
export function commandTool(folder: string, environment: NodeJS.ProcessEnv): Tool {
  const searchTools = environment.VELTRANE_SEARCH_TOOLS_DIR;
  const path = [searchTools, environment.PATH].filter(Boolean).join(delimiter);
  return defineTool({
    name: "bash",
    description: "Runs a command in the task's folder and gives what it prints.",
    changes: true,
    parameters: obj({
      command: str({ minLength: 1 }),
      timeout: opt(int({ minimum: 1, maximum: 3600, description: "In seconds." })),
    }),
    async run({ command, timeout = DEFAULT_TIMEOUT_S }, { signal, show, beginChange }) {
      const limit = AbortSignal.timeout(timeout * 1000);
      const stop = AbortSignal.any([signal, limit]);
      const env = { ...environment, PATH: path };
      beginChange();
      const { output, ending } = await runCommand(command, { folder, env, stop, show });
      if (ending === "exit code 0") return output || "The command printed nothing.";
      const reason = limit.aborted ? `stopped after ${timeout} seconds` : ending;
      throw new Error(`${output}\n[${reason}]`.trim());
    },
  });
}

interface Surroundings {
  folder: string;
  env: NodeJS.ProcessEnv;
  stop: AbortSignal;
  show: (output: string) => void;
}

/** How long output that is on its way is waited for, when something keeps the pipes open. */
const DRAIN_MS = 500;
const STILL_RUNNING = "[What this command started in the background is still running.]";

async function runCommand(command: string, { folder, env, stop, show }: Surroundings) {
  // A group of its own, so that stopping the command stops all that it started.
  const child = spawn("bash", ["-c", command], {
    cwd: folder,
    env,
    detached: true,
    // The last pipe stays open while anything runs that the command started, wherever it writes to.
    stdio: ["ignore", "pipe", "pipe", "pipe"],
  });
  let output = "";
  const collect = (chunk: string) => {
    output = (output + chunk).slice(-MAX_RESULT_LENGTH);
    show(output);
  };
  const [stdout, stderr, background] = child.stdio.slice(1) as [Readable, Readable, Readable];
  for (const stream of [stdout, stderr]) stream.setEncoding("utf8").on("data", collect);
  background.resume();

  const kill = () => killGroup(child);
  stop.addEventListener("abort", kill, { once: true });
  process.once("exit", kill);
  const release = () => process.off("exit", kill);
  // A command that could not be started fails below.
  const closed = once(child, "close").then(release, release);
  try {
    const ended = once(child, "exit");
    if (stop.aborted) kill();
    const [code, signal] = await ended;
    const isAllOver = (await valueWithin(closed, DRAIN_MS)) !== TIMED_OUT;
    // What is left may have a group of its own.
    if (!isGroupAlive(child)) release();
    const ending = signal ? `ended by ${signal}` : `exit code ${code}`;
    return { output: isAllOver ? output : `${output.trimEnd()}\n${STILL_RUNNING}`.trim(), ending };
  } finally {
    stop.removeEventListener("abort", kill);
    // A program in the background would fail if nobody read what it prints.
    for (const stream of [stdout, stderr]) stream.off("data", collect).resume();
  }
}
