import {
  type AuthoringEngine,
  type AuthoringOptions,
  createEngine,
} from "@kyr/authoring/engine.ts";

/** What a thread that works on documents gets when it starts. */
export interface ThreadData {
  /** The document runtime folder, in which the engine for Word documents may be staged. */
  runtimeDir: string | undefined;
  /** The program's own script, beside which the engine may lie too. */
  program: string | undefined;
}

/** Creates the engine for Word documents in a thread, which finds it where the program would. */
export function engineInThread(
  { runtimeDir, program }: ThreadData,
  options: AuthoringOptions = {},
): AuthoringEngine {
  // The engine is looked for beside the running script, which is not the module of this thread.
  if (program) process.argv[1] = program;
  return createEngine({ ...options, runtimeDir });
}
