import { writeSync } from "node:fs";
import {
  HARNESS_DIAGNOSTIC_PREFIX,
  type HarnessDiagnostic,
  SAFE_NAME,
} from "@kyr/agent-protocol/harness-diagnostics.ts";

/** The pipe on which the app reads diagnostics, behind the three that every process has. */
const DIAGNOSTICS_PIPE = 3;

/** Writes a diagnostic to the fourth pipe, when the app has switched them on. */
export function reportDiagnostic(
  diagnostic: HarnessDiagnostic,
  environment: NodeJS.ProcessEnv = process.env,
): void {
  if (environment.TESSARY_HARNESS_DIAGNOSTICS !== "1") return;
  try {
    writeSync(DIAGNOSTICS_PIPE, `${HARNESS_DIAGNOSTIC_PREFIX}${JSON.stringify(diagnostic)}\n`);
  } catch {
    // The app is gone, or has closed the pipe.
  }
}

/** The diagnostic for a fatal error. It holds no message, which might contain the person's data. */
export function crashDiagnostic(error: unknown): HarnessDiagnostic {
  const name = error instanceof Error ? error.name : typeof error;
  const status = (error as { status?: unknown } | null)?.status;
  const isHttpStatus = Number.isInteger(status) && Number(status) >= 100 && Number(status) <= 599;
  return {
    kind: "crash",
    errorType: SAFE_NAME.test(name) ? name : "Error",
    ...(isHttpStatus && { httpStatus: Number(status) }),
    frames: framesOf(error instanceof Error ? (error.stack ?? "") : ""),
  };
}

type StackFrame = Extract<HarnessDiagnostic, { kind: "crash" }>["frames"][number];

const MAX_FRAMES = 30;
const STACK_LINE = /^\s+at (?:(?:async )?(\S+) .*?\(|(?:async )?)(.+?):(\d+):(\d+)\)?$/;

/** The harness is one bundle, so every frame outside the runtime's own modules lies in it. */
function framesOf(stack: string): StackFrame[] {
  return stack
    .split("\n")
    .flatMap((line): StackFrame[] => {
      const [, name = "", file = "", lineno, colno] = STACK_LINE.exec(line) ?? [];
      if (!file) return [];
      const filename = /^node:[\w./-]+$/.test(file) ? file : "app:///harness";
      const frame = { filename, lineno: Number(lineno), colno: Number(colno) };
      return [SAFE_NAME.test(name) ? { ...frame, function: name } : frame];
    })
    .slice(0, MAX_FRAMES);
}
