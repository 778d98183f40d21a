/*
 * Checks what is left of an event once `finalizeSentryEvent` has reduced it for sending. The tests
 * build events by hand or with `harnessCrashEvent`, pass them through `finalize` with an optional
 * hint and app folder, and compare the result. Personal values such as "ada" and "Merger" are
 * planted in many fields to show that they don't come through.
 */
import { APP_ORIGIN } from "@kyr/desktop-protocol/app-origin.ts";
import { PageLoadError } from "@kyr/shell/page.ts";
import type { Event, EventHint, StackFrame } from "@sentry/node";
import { expect, test } from "vitest";
import { harnessCrashEvent } from "./harness-crash.ts";
import { withRejectionOrigin } from "./rejection-origin.ts";
import { syntheticStackHint } from "./sentry-error-locator.ts";
import { finalizeSentryEvent } from "./sentry-event.ts";

/**
 * The space matters: file URLs write it as `%20`, and such a frame must still be recognised as
 * lying in this folder.
 */
const ROOT = "/Users/ada/My Apps/app";
const UUID = "0a1b2c3d-0000-4000-8000-0a1b2c3d4e5f";

const finalize = (event: Event, hint: EventHint = {}, root = ROOT) =>
  finalizeSentryEvent({ ...event, type: undefined }, root, hint);
const thrownAt = (...frames: StackFrame[]) => ({
  exception: { values: [{ type: "AbortError", value: "stopped", stacktrace: { frames } }] },
});
/**
 * Reads the last exception, which is the primary one that `attachSyntheticStack` works on as well.
 */
const framesOf = (event: Event | null) => event?.exception?.values?.at(-1)?.stacktrace?.frames;

test("only whitelisted fields are sent", () => {
  const image = { type: "sourcemap", code_file: `${ROOT}/out/main/a.mjs`, debug_id: UUID } as const;
  const event: Event = {
    ...{ event_id: "a".repeat(32), timestamp: 5, platform: "node", release: "Tessary@1.2.3" },
    ...{ server_name: "ada", user: { id: "ada" }, extra: { a: "ada" }, fingerprint: ["ada"] },
    level: "critical" as "fatal",
    message: "ada@firm.example left",
    tags: { stage: "userData migration", owner: "ada", "harness.exit_signal": "SIGKILL" },
    contexts: { os: { name: "macOS", version: "14.5", build: "ada" }, device: { name: "ada" } },
    breadcrumbs: [{ category: "console" }, { category: "fetch", message: "ada", timestamp: 4 }],
    debug_meta: { images: [image, { ...image, code_file: "/Users/ada/a.js" }] },
    ...thrownAt(
      { filename: "/Users/ada/a.js", function: "ada", lineno: 3, vars: { a: "ada" } },
      {},
    ),
  };
  // The strict comparison also fails on keys that are present but undefined. The unknown level,
  // the "AbortError" type and the image outside the app folder are gone, while both frames stay in
  // place with whatever may be kept, even if that is nothing.
  expect(finalize(event)).toStrictEqual({
    ...{ event_id: "a".repeat(32), timestamp: 5, platform: "node", release: "Tessary@1.2.3" },
    message: "<email> left",
    tags: { "harness.exit_signal": "SIGKILL" },
    contexts: { os: { name: "macOS", version: "14.5" } },
    breadcrumbs: [{ category: "fetch", timestamp: 4 }],
    debug_meta: { images: [{ ...image, code_file: "app:///out/main/a.mjs" }] },
    exception: {
      values: [{ type: "Error", value: "stopped", stacktrace: { frames: [{ lineno: 3 }, {}] } }],
    },
  });
  // Null means that nothing is sent, because `beforeSend` passes this result on.
  expect(finalize({ extra: { callback() {} } })).toBeNull();
});

test.each([
  [ROOT, "file:///Users/ada/My%20Apps/app/out/main/parts/a-1.mjs", "app:///out/main/parts/a-1.mjs"],
  ["C:\\Apps\\app\\", "c:\\apps\\app\\out\\preload\\index.js", "app:///out/preload/index.js"],
  [ROOT, `${APP_ORIGIN}/assets/app-Ab_1.js`, `${APP_ORIGIN}/assets/app-Ab_1.js`],
  [ROOT, "node:internal/timers", "node:internal/timers"],
  [ROOT, `${ROOT}/samples/a.js`, undefined],
  [ROOT, "app:///out/main/../../ada/a.js", undefined],
  [ROOT, "src/harness/packages/a.ts", undefined],
  [ROOT, "Merger", undefined],
])("under %s the frame %s is sent as %s", (root, filename, expected) => {
  const frames = framesOf(finalize(thrownAt({ filename, function: "run" }), {}, root));
  // A refused file name takes the function name with it, but the frame remains as an empty object.
  expect(frames).toEqual([expected ? { filename: expected, function: "run" } : {}]);
});

test("an error without frames gets those of the fatal path, and is grouped by what it is", async () => {
  const error = new PageLoadError("ERR_FAILED", "kyr-app://a");
  // The `colno` has the wrong type on purpose: the lenient schema drops that field and keeps the
  // frame.
  const hintWith = (count: number) => ({
    ...syntheticStackHint(Array(count).fill({ lineno: 1, colno: "x" })),
    originalException: error,
  });
  // An empty frame list counts as none, so the hint's frames are used. The fingerprint lists the
  // type, error name, message, origin and code; the origin is derived from the error's URL and its
  // `ERR_` code.
  expect(finalize(thrownAt(), hintWith(1))).toMatchObject({
    tags: { "error.name": "PageLoadError", "error.stack": "synthetic" },
    exception: { values: [{ stacktrace: { frames: [{ lineno: 1 }] } }] },
    fingerprint: [
      "synthetic-stack",
      "Error",
      "PageLoadError",
      "stopped",
      "shell.loadURL",
      "ERR_FAILED",
    ],
  });
  // The schema accepts 1 to 50 frames, so 51 are ignored and the event gets no synthetic
  // fingerprint.
  expect(finalize(thrownAt(), hintWith(51))).not.toHaveProperty("fingerprint");

  // An explicit label takes precedence over the derived "shell.loadURL". The rejection is rethrown
  // after labelling, hence the empty catch.
  await withRejectionOrigin(Promise.reject(error), "viewer.loadURL").catch(() => {});
  // The new name must not become a tag, while the numeric code is turned into the text "-2".
  Object.assign(error, { name: "a1b2c3d4e5f6", code: -2 });
  const withOwnFrames = finalize(thrownAt({ lineno: 9 }), hintWith(1));
  expect(withOwnFrames?.tags).toEqual({ "error.origin": "viewer.loadURL", "error.code": "-2" });
  expect(framesOf(withOwnFrames)).toEqual([{ lineno: 9 }]);
});

test("a harness's crash keeps its diagnosis, its frames and its trace", () => {
  const part = "src/desktop/apps/harness-bin/parts/a.mjs";
  // No trace state is given, so the tag falls back to "last".
  const crash = {
    ...{ code: 1, signal: null, errorType: "StreamableHTTPError", httpStatus: 401 },
    ...{ harnessDebugId: UUID, langfuseTraceId: "b".repeat(32) },
    frames: [{ filename: part, lineno: 0 }, { filename: "app:///harness" }],
  };
  const event = finalize(harnessCrashEvent(UUID, crash, true));
  expect(event).toMatchObject({
    exception: { values: [{ type: "StreamableHTTPError", value: "MCP request unauthorized" }] },
    debug_meta: { images: [{ code_file: "app:///harness", debug_id: UUID }] },
  });
  expect(event?.tags).toEqual({
    ...{ "harness.exit_code": "1", "harness.http_status": "401", "langfuse.session_id": UUID },
    ...{ "langfuse.trace_id": "b".repeat(32), "langfuse.trace_state": "last" },
  });
  expect(framesOf(event)).toEqual(
    ["app:///harness", `app:///${part}`].map((filename) => ({ filename, abs_path: filename })),
  );
});

test("a killed harness is reported without what it did not say", () => {
  // With no frames there is neither a stack trace nor a debug image, despite the debug id. The
  // trace id "x" is invalid, so the state depends on the switch, and "Merger" is no GUID, so there
  // is no session tag.
  const crash = {
    code: null,
    signal: "SIGKILL",
    frames: [],
    harnessDebugId: UUID,
    langfuseTraceId: "x",
  };
  expect(finalize(harnessCrashEvent("Merger", crash, false))).toEqual({
    level: "error",
    tags: {
      "harness.exit_code": "null",
      "harness.exit_signal": "SIGKILL",
      "langfuse.trace_state": "disabled",
    },
    exception: { values: [{ type: "HarnessProcessExit", value: "Harness exited unexpectedly" }] },
    ...{ contexts: {}, breadcrumbs: [] },
  });
});
