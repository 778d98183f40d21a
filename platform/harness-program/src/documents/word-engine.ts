import {
  type AuthoringEngine,
  type AuthoringOptions,
  createEngine,
} from "@kyr/authoring/engine.ts";
import type { ThreadData } from "./thread-pool.ts";

/** Creates the engine for Word documents in a thread, which finds it where the program would. */
export function engineInThread(
  { runtimeDir, program }: ThreadData,
  options: AuthoringOptions = {},
): AuthoringEngine {
  // The engine is looked for beside the running script, which is not the module of this thread.
  if (program) process.argv[1] = program;
  return createEngine({ ...options, runtimeDir });
}
