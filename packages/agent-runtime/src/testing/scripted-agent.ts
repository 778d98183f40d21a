import { writeSync } from "node:fs";
import { setTimeout as delay } from "node:timers/promises";

/**
 * A harness process that does, step by step, what a test wrote down for it in `AGENT_STEPS`. It
 * answers no request and ends when its steps have, unless the last one is "stay".
 */
export type Step =
  /** Write a text, or bytes, to a pipe: 1 for frames, 2 for free text, 3 for diagnostics. */
  | { pipe: 1 | 2 | 3; text: string }
  | { pipe: 1; bytes: number[] }
  | { wait: number }
  | { exit: number }
  | { signal: NodeJS.Signals }
  /** Keep running and ignore all input. */
  | { stay: true };

for (const step of JSON.parse(process.env.AGENT_STEPS ?? "[]") as Step[]) {
  if ("text" in step) writeSync(step.pipe, step.text);
  if ("bytes" in step) writeSync(step.pipe, Buffer.from(step.bytes));
  if ("wait" in step) await delay(step.wait);
  if ("exit" in step) process.exit(step.exit);
  if ("signal" in step) process.kill(process.pid, step.signal);
  if ("signal" in step || "stay" in step) await delay(60_000);
}
