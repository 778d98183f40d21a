import { appendFileSync } from "node:fs";
import { join } from "node:path";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { ignoreClosedOutput } from "@kyr/node-kit/standard-output.ts";
import { valueWithin } from "@kyr/node-kit/within-time.ts";
import type { DesktopApp } from "@kyr/shell/app.ts";
import type { Dialogs } from "@kyr/shell/dialogs.ts";
import { isAutomatedRun } from "./environment.ts";

/** The file in the user-data folder to which fatal errors are appended. */
export const STARTUP_ERROR_LOG = "startup-error.log";

/** A failure that is reported under the name of the start-up stage that it belongs to. */
export class FatalStageError extends Error {
  readonly stage: string;

  constructor(stage: string, cause: unknown) {
    super(describeError(cause), { cause });
    this.stage = stage;
  }
}

/** The window has crashed while the app was running. The message is meant for the person. */
export class WindowCrashError extends Error {
  override readonly name = "WindowCrashError";
}

/**
 * Reports the failure in every way available, and ends the process. A failure that names its stage
 * is reported under that one. The promise never settles.
 */
export type FatalPath = (stage: string, error: unknown) => Promise<never>;

export interface FatalPathOptions {
  app: Pick<DesktopApp, "exit" | "userDataFolder">;
  dialogs: Pick<Dialogs, "showErrorBox">;
  env: Environment;
  /** Sends the crash report, and resolves when that is done or the time is over. */
  report(error: unknown, stage: string, timeoutMs: number): Promise<void>;
  /** Saves or keeps what the person has typed. */
  secureWork(): Promise<unknown>;
}

const REPORT_TIMEOUT_MS = 2000;

/** A save that takes long has its edits kept after 10 s. */
const WORK_TIMEOUT_MS = 15_000;

export function createFatalPath({
  app,
  dialogs,
  env,
  report,
  secureWork,
}: FatalPathOptions): FatalPath {
  const never = new Promise<never>(() => {});
  let isEnding = false;

  return async (where, error) => {
    const stage = error instanceof FatalStageError ? error.stage : where;
    const detail = describe(error);
    if (isEnding) {
      console.error(
        `[main] fatal during ${stage} arrived while already handling one; dropping it: ${detail}`,
      );
      return never;
    }
    isEnding = true;
    const line = `[main] fatal during ${stage}: ${detail}`;
    console.error(line);
    await Promise.allSettled([
      valueWithin(secureWork(), WORK_TIMEOUT_MS),
      valueWithin(report(error, stage, REPORT_TIMEOUT_MS), REPORT_TIMEOUT_MS),
    ]);
    try {
      const log = join(app.userDataFolder, STARTUP_ERROR_LOG);
      appendFileSync(log, `${new Date().toISOString()} ${line}\n`);
    } catch {
      // Without a data folder, the failure is only logged to standard error.
    }
    try {
      if (!isAutomatedRun(env)) {
        const title =
          error instanceof WindowCrashError ? "Tessary has stopped" : "Tessary cannot start";
        await dialogs.showErrorBox(title, detail);
      }
    } catch {
      // The process ends all the same.
    }
    app.exit(1);
    return never;
  };
}

function describe(error: unknown): string {
  if (error instanceof WindowCrashError) return error.message;
  if (error instanceof Error) return error.stack ?? error.message;
  try {
    return String(error);
  } catch {
    return "[error could not be converted to a string]";
  }
}

/** Ends the app on every uncaught exception and unhandled rejection, except those of its own output. */
export function endOnUnhandledFailures(fatal: FatalPath): void {
  ignoreClosedOutput();
  process.on("uncaughtException", (error) => void fatal("uncaughtException", error));
  process.on("unhandledRejection", (reason) => void fatal("unhandledRejection", reason));
}
