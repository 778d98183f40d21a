import { z } from "zod";

/**
 * The lines that a harness process writes to its fourth pipe: what it traces, which MCP servers it
 * had to leave out, and how it failed. Their strict shape excludes personal data: no paths but
 * those of the program itself, and no free text.
 */

export const HARNESS_DIAGNOSTIC_PREFIX = "@tessary-harness-diagnostic ";

const MCP_SERVER_NAME = /^[a-z0-9][a-z0-9-]{0,99}$/;

/** The name of an error type or a function. */
export const SAFE_NAME = /^[A-Za-z_$][A-Za-z0-9_.$-]{0,79}$/;

export const TRACE_ID = /^[0-9a-f]{32}$/;

/** How a crash frame names the harness's main bundle. */
export const HARNESS_CODE_FILE = "app:///harness";

/** A source file of the harness, a module of the script runtime, or the whole bundle. */
export const SAFE_FILE =
  /^(?:src\/(?:desktop\/apps\/harness-bin|desktop\/packages|harness\/packages)\/[A-Za-z0-9_./-]+\.(?:ts|mts|js|mjs)|node:[A-Za-z0-9_./-]+|app:\/\/\/harness)$/;

const position = z.int().min(0).optional();

const frameSchema = z.strictObject({
  filename: z.string().regex(SAFE_FILE),
  function: z.string().regex(SAFE_NAME).optional(),
  lineno: position,
  colno: position,
});

const traceId = z.string().regex(TRACE_ID);

export const diagnosticSchema = z.discriminatedUnion("kind", [
  z.strictObject({ kind: z.literal("trace-start"), traceId }),
  z.strictObject({ kind: z.literal("trace-end"), traceId }),
  z.strictObject({
    kind: z.literal("mcp-skipped"),
    reason: z.enum(["sign-in", "unreachable"]),
    serverNames: z.array(z.string().regex(MCP_SERVER_NAME)).min(1).max(50),
  }),
  /** The error that ends the process, and where it was thrown. */
  z.strictObject({
    kind: z.literal("crash"),
    errorType: z.string().regex(SAFE_NAME),
    /** Given when the error came from an HTTP answer. */
    httpStatus: z.int().min(100).max(599).optional(),
    frames: z.array(frameSchema).max(30),
  }),
]);
export type HarnessDiagnostic = z.infer<typeof diagnosticSchema>;

/** Parses a line of the fourth pipe; null when it is not a diagnostic. */
export function parseHarnessDiagnostic(line: string): HarnessDiagnostic | null {
  if (!line.startsWith(HARNESS_DIAGNOSTIC_PREFIX)) return null;
  try {
    return diagnosticSchema.parse(JSON.parse(line.slice(HARNESS_DIAGNOSTIC_PREFIX.length)));
  } catch {
    return null;
  }
}
