import { logTraceFailure, startLabelledTrace } from "@kyr/harness/observability/labelled-trace.ts";
import {
  LANGFUSE_OFF,
  parseLangfuseConfig,
  TRACE_RELAY_ENV,
} from "@kyr/harness/observability/langfuse-config.ts";
import { PRIVACY_FILE_ENV, readSharesChats } from "@kyr/harness/observability/privacy-file.ts";
import { redactForTrace } from "@kyr/harness/observability/redact.ts";
import { resolveTraceAttribution } from "@kyr/harness/observability/trace-attribution.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { valueWithin } from "@kyr/node-kit/within-time.ts";
import { TurnTrace } from "./turn-trace.ts";

/** How long the end of the process waits for the last spans. */
const CLOSING_TIME_MS = 1000;

/** Traces the turns of one job. */
export interface TurnTracer {
  /** Starts a turn's trace; undefined while chats are not shared. */
  startTurn(prompt: unknown): TurnTrace | undefined;
  /** Sends what is left. Never rejects. */
  close(): Promise<void>;
}

/** The job's tracer; undefined when the app names no relay, or one that can't be used. */
export async function openTurnTracer(
  jobId: string,
  environment: Environment,
): Promise<TurnTracer | undefined> {
  const baseUrl = environment[TRACE_RELAY_ENV];
  if (!baseUrl || baseUrl === LANGFUSE_OFF) return undefined;
  return createTurnTracer(jobId, baseUrl, environment).catch(
    logTraceFailure("starting the tracer"),
  );
}

async function createTurnTracer(
  jobId: string,
  baseUrl: string,
  environment: Environment,
): Promise<TurnTracer> {
  const privacyFile = environment[PRIVACY_FILE_ENV];
  const isShared = () => !privacyFile || readSharesChats(privacyFile);
  const attribution = resolveTraceAttribution(environment);
  const { createLangfuseTracer } = await import("@kyr/harness/observability/langfuse-tracer.ts");
  const tracer = createLangfuseTracer({
    config: parseLangfuseConfig({ baseUrl }, TRACE_RELAY_ENV),
    environment: attribution.environment,
    collectionEnabled: isShared,
    accountEmail: () => environment.TESSARY_TRACE_ACCOUNT_EMAIL,
  });
  let lastFlush: Promise<unknown> | undefined;
  const flush = () => {
    lastFlush = tracer.flush().catch(logTraceFailure("flushing a turn"));
  };
  return {
    startTurn(prompt) {
      if (!isShared()) return undefined;
      const input = redactForTrace(prompt);
      const subject = { name: "agent.turn", attribution, sessionId: jobId, input };
      const trace = startLabelledTrace(tracer, { ...subject, source: "harness" });
      return new TurnTrace(trace, isShared, flush);
    },
    async close() {
      // A shutdown does not wait for a batch that has already left the processor.
      const sent = Promise.all([lastFlush, tracer.shutdown().catch(logTraceFailure("shutdown"))]);
      await valueWithin(sent, CLOSING_TIME_MS);
    },
  };
}
