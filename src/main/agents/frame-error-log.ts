import { appendFileSync, mkdirSync, renameSync, statSync } from "node:fs";
import { join } from "node:path";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";

/** How much of a rejected line is kept, in characters. */
const MAX_LINE = 16_000;

/** How many lines of one process are kept. A program that prints for people may print without end. */
const MAX_LINES = 100;

/** Beyond this size the file becomes `frame-errors.old.jsonl`, in place of an earlier one. */
const MAX_BYTES = 5_000_000;

/** Records the first output lines of a harness process that could not be read as frames. */
export function createFrameErrorLog(
  agentId: string,
  env: Environment = process.env,
): (line: string, message: string) => void {
  let count = 0;
  return (line, message) => {
    if (count++ >= MAX_LINES) return;
    const record = { at: new Date().toISOString(), agentId, error: message, line: shortened(line) };
    try {
      const { dir } = resolveHarnessPaths(env).state;
      mkdirSync(dir, { recursive: true });
      const file = join(dir, "frame-errors.jsonl");
      const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
      if (size > MAX_BYTES) renameSync(file, join(dir, "frame-errors.old.jsonl"));
      appendFileSync(file, `${JSON.stringify(record)}\n`);
    } catch (error) {
      console.error(`[frame-error-log] could not record a rejected frame: ${describeError(error)}`);
    }
  };
}

function shortened(line: string): string {
  const excess = line.length - MAX_LINE;
  return excess > 0 ? `${line.slice(0, MAX_LINE)}…[truncated ${excess} chars]` : line;
}
