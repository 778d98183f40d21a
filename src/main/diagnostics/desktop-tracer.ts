import {
  endLabelledTrace,
  logTraceFailure,
  startLabelledTrace,
  type TraceOutcome,
  type TraceSubject,
} from "@kyr/harness/observability/labelled-trace.ts";
import type { LangfuseConfig } from "@kyr/harness/observability/langfuse-config.ts";
import type { LangfuseTracer } from "@kyr/harness/observability/langfuse-tracer.ts";
import { redactForTrace } from "@kyr/harness/observability/redact.ts";
import { resolveTraceAttribution } from "@kyr/harness/observability/trace-attribution.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";

/** What is recorded about one operation. */
export interface TraceDetail {
  /** Default: the selected job. */
  agentId?: string | undefined;
  input?: unknown;
  output?: unknown;
  /** Only its class name is recorded. */
  error?: unknown;
}

/** Records operations of the main process, each as one short trace. */
export interface DesktopTracer {
  /** Whether there is a relay. The privacy switch does not change it. */
  readonly enabled: boolean;
  setSelectedAgent(agentId?: string): void;
  /** Does nothing while chats are not shared. Never throws. */
  event(name: string, detail: TraceDetail): void;
  /** Sends what is left. Never rejects. */
  close(): Promise<void>;
}

export interface DesktopTracerDeps {
  config: LangfuseConfig | undefined;
  /** The attribution variables of the current sign-in. */
  attributionEnv(): Environment;
  /** Whether chats are shared. */
  collectionEnabled(): boolean;
  /** Takes the place of a new tracer. */
  tracer?: LangfuseTracer;
}

const NO_TRACER: DesktopTracer = {
  enabled: false,
  setSelectedAgent() {},
  event() {},
  async close() {},
};

/** Creates the main process's tracer. The tracing libraries are loaded at its first event. */
export function createDesktopTracer(deps: DesktopTracerDeps): DesktopTracer {
  const { config, attributionEnv, collectionEnabled } = deps;
  if (!config) return NO_TRACER;
  let tracer = deps.tracer && Promise.resolve(deps.tracer);
  let selectedAgentId: string | undefined;

  const record = async (name: string, detail: TraceDetail) => {
    const subject: TraceSubject = {
      name,
      attribution: resolveTraceAttribution(attributionEnv()),
      source: "desktop",
      sessionId: detail.agentId ?? selectedAgentId,
      input: redactIfGiven(detail.input),
    };
    const outcome = outcomeOf(detail);
    tracer ??= loadTracer(config, deps);
    const loaded = await tracer;
    endLabelledTrace(startLabelledTrace(loaded, subject), outcome);
    loaded.flush().catch(logTraceFailure(`flushing ${name}`));
  };

  return {
    enabled: true,
    setSelectedAgent(agentId) {
      selectedAgentId = agentId;
    },
    event(name, detail) {
      if (collectionEnabled()) record(name, detail).catch(logTraceFailure(`recording ${name}`));
    },
    close: async () =>
      tracer?.then((loaded) => loaded.shutdown()).catch(logTraceFailure("shutdown on quit")),
  };
}

async function loadTracer(config: LangfuseConfig, deps: DesktopTracerDeps) {
  const { attributionEnv, collectionEnabled } = deps;
  const { createLangfuseTracer } = await import("@kyr/harness/observability/langfuse-tracer.ts");
  return createLangfuseTracer({
    config,
    environment: resolveTraceAttribution(attributionEnv()).environment,
    collectionEnabled,
    accountEmail: () => attributionEnv().TESSARY_TRACE_ACCOUNT_EMAIL,
  });
}

function outcomeOf(detail: TraceDetail): TraceOutcome {
  const { error } = detail;
  const errorName = error instanceof Error && /^[A-Za-z]+$/.test(error.name) ? error.name : "error";
  return {
    output: redactIfGiven(detail.output),
    statusMessage: "error" in detail ? errorName : undefined,
  };
}

function redactIfGiven(value: unknown) {
  return value === undefined ? undefined : redactForTrace(value);
}
