import { writeSync } from "node:fs";
import { pathToFileURL } from "node:url";
import {
  HARNESS_CODE_FILE,
  HARNESS_DIAGNOSTIC_PREFIX,
  type HarnessDiagnostic,
  SAFE_FILE,
  SAFE_NAME,
} from "@kyr/agent-protocol/harness-diagnostics.ts";
import { realpathDeepest } from "@kyr/node-kit/files.ts";

/**
 * The file descriptor on which the app reads diagnostics: the first after the three standard ones.
 */
const DIAGNOSTICS_PIPE = 3;

/** Writes a diagnostic to the fourth pipe, when the app has switched them on. */
export function reportDiagnostic(diagnostic: HarnessDiagnostic): void {
  if (process.env.TESSARY_HARNESS_DIAGNOSTICS !== "1") return;
  try {
    writeSync(DIAGNOSTICS_PIPE, `${HARNESS_DIAGNOSTIC_PREFIX}${JSON.stringify(diagnostic)}\n`);
  } catch {
    // The app is gone, or has closed the pipe.
  }
}

/** The diagnostic for a fatal error. It holds no message, which might contain the person's data. */
export function crashDiagnostic(
  error: unknown,
  bundle = realpathDeepest(process.argv[1] ?? ""),
): HarnessDiagnostic {
  const name = error instanceof Error ? error.name : typeof error;
  const status = (error as { status?: unknown } | null)?.status;
  const isHttpStatus = Number.isInteger(status) && Number(status) >= 100 && Number(status) <= 599;
  return {
    kind: "crash",
    errorType: SAFE_NAME.test(name) ? name : "Error",
    ...(isHttpStatus && { httpStatus: Number(status) }),
    frames: error instanceof Error ? framesOf(error, bundle) : [],
  };
}

type StackFrame = Extract<HarnessDiagnostic, { kind: "crash" }>["frames"][number];

const MAX_FRAMES = 30;
const STACK_LINE = /^\s+at (?:(?:async )?(\S+) .*?\(|(?:async )?)(.+?):(\d+):(\d+)\)?$/;

/** How a frame names a part of the bundle, which is loaded on demand. */
const PARTS_REFERENCE = "src/desktop/apps/harness-bin/parts/";

function framesOf({ stack = "", message }: Error, bundle: string): StackFrame[] {
  // A message may have lines that look like frames.
  return stack
    .replace(message, "")
    .split("\n")
    .flatMap((line): StackFrame[] => {
      const [, name = "", file = "", lineno, colno] = STACK_LINE.exec(line) ?? [];
      const filename = referenceTo(file, bundle);
      if (filename === undefined || !SAFE_FILE.test(filename)) return [];
      const frame = { filename, lineno: Number(lineno), colno: Number(colno) };
      return [SAFE_NAME.test(name) ? { ...frame, function: name } : frame];
    })
    .slice(0, MAX_FRAMES);
}

/** Undefined for a file that is neither the runtime's nor the bundle's. */
function referenceTo(file: string, bundle: string): string | undefined {
  if (file.startsWith("node:")) return file;
  const main = pathToFileURL(bundle).href;
  if (file === main) return HARNESS_CODE_FILE;
  const parts = `${main.slice(0, main.lastIndexOf("."))}-parts/`;
  return file.startsWith(parts) ? PARTS_REFERENCE + file.slice(parts.length) : undefined;
}
