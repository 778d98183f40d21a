import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { LangfuseSpan } from "@langfuse/tracing";
import type { LangfuseTracer } from "./langfuse-tracer.ts";
import type { TraceValue } from "./redact.ts";
import type { TraceAttribution } from "./trace-attribution.ts";

/** The root observation of a trace. */
export type Trace = LangfuseSpan;

/** Who and what a trace is about. */
export interface TraceSubject {
  name: string;
  attribution: TraceAttribution;
  /** The process that records it. */
  source: "desktop" | "harness";
  /** The job, by which traces are grouped. */
  sessionId: string | undefined;
  /** Already redacted. */
  input: TraceValue | undefined;
}

/** How a traced operation ended. */
export interface TraceOutcome {
  /** Already redacted. */
  output?: TraceValue | undefined;
  /** Set when the operation failed. */
  statusMessage?: string | undefined;
}

/** Starts a trace with the labels that the relay filters and groups by. */
export function startLabelledTrace(tracer: LangfuseTracer, subject: TraceSubject): Trace {
  const { name, attribution, source, sessionId, input } = subject;
  const trace = tracer.startTrace(name, { input });
  trace.otelSpan.setAttributes({
    "langfuse.trace.name": name,
    "langfuse.environment": attribution.environment,
    "session.id": sessionId,
    "user.id": attribution.userId,
    "langfuse.release": attribution.release,
    "langfuse.trace.tags": attribution.tags,
    "langfuse.trace.input": JSON.stringify(input),
  });
  // Not passed as the observation's metadata: the client would put JSON quotes around texts.
  for (const [key, value] of Object.entries({ ...attribution.metadata, source })) {
    trace.otelSpan.setAttribute(`langfuse.trace.metadata.${key}`, String(value));
    trace.otelSpan.setAttribute(`langfuse.observation.metadata.${key}`, String(value));
  }
  return trace;
}

/** Ends a trace that `startLabelledTrace` started. */
export function endLabelledTrace(trace: Trace, { output, statusMessage }: TraceOutcome) {
  trace.update({ output, ...(statusMessage !== undefined && { level: "ERROR", statusMessage }) });
  trace.otelSpan.setAttributes({ "langfuse.trace.output": JSON.stringify(output) });
  trace.end();
}

/** A rejection handler for steps of tracing, whose failures are only logged. */
export function logTraceFailure(step: string) {
  return (error: unknown): undefined => {
    console.error(`langfuse: ${step} failed: ${describeError(error)}`);
  };
}
