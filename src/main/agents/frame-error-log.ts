import { appendFileSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";

/** How much of a rejected line is kept, in characters. */
const MAX_LINE = 16_000;

/** Records the output lines of a job's harness process that could not be read as frames. */
export function createFrameErrorLog(
  agentId: string,
  env: Environment = process.env,
): (line: string, message: string) => void {
  return (line, message) => {
    const record = { at: new Date().toISOString(), agentId, error: message, line: shortened(line) };
    try {
      const { dir } = resolveHarnessPaths(env).state;
      mkdirSync(dir, { recursive: true });
      appendFileSync(join(dir, "frame-errors.jsonl"), `${JSON.stringify(record)}\n`);
    } catch (error) {
      console.error(`[frame-error-log] could not record a rejected frame: ${describeError(error)}`);
    }
  };
}

function shortened(line: string): string {
  const excess = line.length - MAX_LINE;
  return excess > 0 ? `${line.slice(0, MAX_LINE)}…[truncated ${excess} chars]` : line;
}
