import {
  type HarnessDiagnostic,
  parseHarnessDiagnostic,
} from "@kyr/agent-protocol/harness-diagnostics.ts";
import { LineSplitter } from "@kyr/node-kit/line-splitter.ts";

type DiagnosticOf<Kind> = Extract<HarnessDiagnostic, { kind: Kind }>;
type McpSkipped = DiagnosticOf<"mcp-skipped">;

/** Called with the MCP servers that the harness had to skip. */
export type McpSkippedHandler = (reason: McpSkipped["reason"], serverNames: string[]) => void;

/** How a harness process ended, without any information about the person's activity. */
export interface HarnessCrashReport {
  code: number | null;
  /** The signal that ended the process. */
  signal: string | null;
  /** The system's error code, when the process could not be started. */
  spawnErrorCode?: string;
  errorType?: string;
  httpStatus?: number;
  harnessDebugId?: string;
  frames: DiagnosticOf<"crash">["frames"];
  langfuseTraceId?: string;
  /** Whether that trace was open at the end, or had been the last one. */
  langfuseTraceState?: "active" | "last";
}

/** Reads the diagnostic pipe of a harness process and remembers what a crash report needs. */
export class CrashNotes {
  readonly #lines = new LineSplitter();
  readonly #onMcpSkipped: McpSkippedHandler | undefined;
  #crash: DiagnosticOf<"crash"> | undefined;
  #activeTraceId: string | undefined;
  #lastTraceId: string | undefined;

  constructor(onMcpSkipped?: McpSkippedHandler) {
    this.#onMcpSkipped = onMcpSkipped;
  }

  push(bytes: Uint8Array): void {
    for (const line of this.#lines.push(bytes)) this.#read(line);
  }

  end(): void {
    for (const line of this.#lines.end()) this.#read(line);
  }

  #read(line: string) {
    const diagnostic = parseHarnessDiagnostic(line);
    switch (diagnostic?.kind) {
      case "trace-start":
        this.#activeTraceId = diagnostic.traceId;
        break;
      case "trace-end":
        this.#lastTraceId = diagnostic.traceId;
        if (this.#activeTraceId === diagnostic.traceId) this.#activeTraceId = undefined;
        break;
      case "crash":
        this.#crash = diagnostic;
        break;
      case "mcp-skipped":
        this.#onMcpSkipped?.(diagnostic.reason, diagnostic.serverNames);
    }
  }

  /** The crash report for this exit, with the details that the notes have collected. */
  report(
    end: Pick<HarnessCrashReport, "code" | "signal" | "spawnErrorCode" | "harnessDebugId">,
  ): HarnessCrashReport {
    const { errorType, httpStatus, frames = [] } = this.#crash ?? {};
    const traceId = this.#activeTraceId ?? this.#lastTraceId;
    return {
      code: end.code,
      signal: end.signal,
      ...(end.spawnErrorCode !== undefined && { spawnErrorCode: end.spawnErrorCode }),
      ...(errorType !== undefined && { errorType }),
      ...(httpStatus !== undefined && { httpStatus }),
      ...(end.harnessDebugId !== undefined && { harnessDebugId: end.harnessDebugId }),
      frames,
      ...(traceId !== undefined && {
        langfuseTraceId: traceId,
        langfuseTraceState: this.#activeTraceId === undefined ? "last" : "active",
      }),
    };
  }
}
