import { spawn } from "node:child_process";
import { delimiter } from "node:path";
import { killGroup } from "@kyr/node-kit/processes.ts";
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
    async run({ command, timeout = DEFAULT_TIMEOUT_S }, { signal, show }) {
      const limit = AbortSignal.timeout(timeout * 1000);
      const stop = AbortSignal.any([signal, limit]);
      const env = { ...environment, PATH: path };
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

function runCommand(command: string, { folder, env, stop, show }: Surroundings) {
  const { promise, resolve, reject } = Promise.withResolvers<{ output: string; ending: string }>();
  // A group of its own, so that stopping the command stops all that it started.
  const child = spawn("bash", ["-c", command], {
    cwd: folder,
    env,
    detached: true,
    stdio: ["ignore", "pipe", "pipe"],
  });
  let output = "";
  const collect = (chunk: string) => {
    output = (output + chunk).slice(-MAX_RESULT_LENGTH);
    show(output);
  };
  child.stdout.setEncoding("utf8").on("data", collect);
  child.stderr.setEncoding("utf8").on("data", collect);
  const kill = () => killGroup(child);
  stop.addEventListener("abort", kill, { once: true });
  process.once("exit", kill);
  child.on("error", reject);
  child.on("close", (code, ending) => {
    stop.removeEventListener("abort", kill);
    process.off("exit", kill);
    resolve({ output, ending: ending ? `ended by ${ending}` : `exit code ${code}` });
  });
  if (stop.aborted) kill();
  return promise;
}
