/*
 * Turns the abnormal end of a harness into a crash event and hands it to the crash client.
 * `harnessCrashEvent` only builds the event, from the exception, the exit tags and the trace tags;
 * `reportHarnessCrash` also captures it.
 */
import { HARNESS_CODE_FILE, TRACE_ID } from "@kyr/agent-protocol/harness-diagnostics.ts";
import type { HarnessCrashReport } from "@kyr/agent-runtime/worker/crash-notes.ts";
import type { ErrorEvent } from "@sentry/node";
import { z } from "zod";
import { captureCrashEvent } from "./sentry.ts";
import { harnessCrashMessage } from "./sentry-message-templates.ts";

/** Reports a harness that ended abnormally. `tracingEnabled` says whether chats are shared. */
export function reportHarnessCrash(
  agentId: string,
  crash: HarnessCrashReport,
  tracingEnabled: boolean,
): void {
  captureCrashEvent(harnessCrashEvent(agentId, crash, tracingEnabled));
}

/** The event that says how a harness ended, where, and in which of its job's traces. */
export function harnessCrashEvent(
  agentId: string,
  crash: HarnessCrashReport,
  tracingEnabled: boolean,
): ErrorEvent {
  const { errorType, httpStatus, harnessDebugId } = crash;
  // Sentry expects the outermost call first, so the order is reversed: frames `[a, b]` become `[b,
  // a]`. `toReversed` and the spread leave the crash report itself unchanged.
  const frames = crash.frames.toReversed().map((frame) => ({ ...frame, abs_path: frame.filename }));
  const exception = {
    type: errorType ?? "HarnessProcessExit",
    value: harnessCrashMessage(errorType, httpStatus),
    ...(frames.length > 0 && { stacktrace: { frames } }),
  };
  // The source map image is attached only if a frame lies in the bundle and its debug id is known.
  const isInBundle = frames.some(({ filename }) => filename === HARNESS_CODE_FILE);
  return {
    type: undefined,
    level: "error",
    tags: { ...exitTags(agentId, crash), ...traceTags(crash, tracingEnabled) },
    exception: { values: [exception] },
    ...(isInBundle &&
      harnessDebugId !== undefined && {
        debug_meta: {
          images: [{ type: "sourcemap", code_file: HARNESS_CODE_FILE, debug_id: harnessDebugId }],
        },
      }),
  };
}

/**
 * The exit code is present even when null, as the text "null". Other tags are left out when they
 * have no value, and an `agentId` that is not a GUID gives no session tag.
 */
function exitTags(agentId: string, crash: HarnessCrashReport) {
  const { code, signal, spawnErrorCode, httpStatus } = crash;
  return {
    "harness.exit_code": String(code),
    ...(signal !== null && { "harness.exit_signal": signal }),
    ...(spawnErrorCode !== undefined && { "harness.spawn_error_code": spawnErrorCode }),
    ...(z.regexes.guid.test(agentId) && { "langfuse.session_id": agentId }),
    ...(httpStatus !== undefined && { "harness.http_status": String(httpStatus) }),
  };
}

/**
 * A valid trace id is reported whatever `tracingEnabled` says; the switch only chooses between
 * "none" and "disabled" when there is no such id.
 */
function traceTags(crash: HarnessCrashReport, tracingEnabled: boolean) {
  const { langfuseTraceId = "", langfuseTraceState = "last" } = crash;
  return TRACE_ID.test(langfuseTraceId)
    ? { "langfuse.trace_id": langfuseTraceId, "langfuse.trace_state": langfuseTraceState }
    : { "langfuse.trace_state": tracingEnabled ? "none" : "disabled" };
}
