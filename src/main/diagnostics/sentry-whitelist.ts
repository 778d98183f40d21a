/*
 * Rebuilds a crash event field by field, testing each copied value against a pattern, a closed
 * list or a type. A value that fails mostly becomes undefined and its key is removed, but a
 * message turns into the omission text and an unlisted error type into "Error". It runs after file
 * references have been scrubbed and messages classified, so its patterns expect the forms that
 * those steps write. A new field must be added to limitSentryEvent, with a test of its value,
 * before it can appear in a report.
 */
import type { ErrorEvent, Exception, StackFrame } from "@sentry/node";
import { keepSentryBreadcrumb } from "./sentry-breadcrumbs.ts";
import { REJECTION_ORIGINS } from "./sentry-error-locator.ts";
import { CODE_ROOT, PAGE_SCRIPT } from "./sentry-file-references.ts";
import { isRedactedMessage, OMITTED } from "./sentry-message-redaction.ts";
import { isTemplatedMessage } from "./sentry-message-templates.ts";

/** Everything that a crash report may hold. What is not copied here is never sent. */

const SAFE_TAGS = [
  "stage",
  ...[
    "harness.exit_code",
    "harness.exit_signal",
    "harness.spawn_error_code",
    "harness.http_status",
  ],
  ...["langfuse.session_id", "langfuse.trace_id", "langfuse.trace_state"],
];
const SAFE_TAG_VALUE = /^[\w.-]{1,100}$/;
/**
 * Unlike other tag values, these may hold "$", as in "$ZodError", but no dot.
 */
const SAFE_ERROR_TAG_VALUE = /^[\w$-]{1,64}$/;
const SAFE_FUNCTION = /^[A-Za-z_$][\w.$-]{0,100}$/;
const SAFE_ERROR_TYPES = [
  ...["Error", "TypeError", "RangeError", "ReferenceError", "SyntaxError", "URIError"],
  ...["AggregateError", "HarnessProcessExit", "StreamableHTTPError", "McpSignInRequiredError"],
];
const SAFE_LEVELS = /^(?:fatal|error|warning|info|debug|log)$/;
const SAFE_PLATFORMS = /^(?:javascript|node)$/;
const SAFE_CONTEXTS = ["os", "runtime", "browser"];
const HEX_ID = /^[0-9a-f]{32}$/i;
const SENTRY_RELEASE = /^[\w-]{1,64}@\d[A-Za-z0-9.+-]{0,63}$/;
const CODE_FORMS = [
  String.raw`${CODE_ROOT}out/(?:main|preload|renderer)/[\w./-]+\.m?js`,
  String.raw`${CODE_ROOT}src/(?:desktop|harness)/[\w./-]+\.m?[jt]s`,
  `${CODE_ROOT}harness`,
  PAGE_SCRIPT,
  String.raw`node:[\w./-]+`,
];
const SAFE_CODE = new RegExp(`^(?:${CODE_FORMS.join("|")})$`);

/** A new event, built from the whitelisted fields of this one. */
export function limitSentryEvent(event: ErrorEvent): ErrorEvent {
  const images = keepImages(event);
  // The undefined type is there for the ErrorEvent type and is removed again with the other absent
  // fields. Only this level is cleaned, so nested objects have to call withoutAbsent themselves.
  return withoutAbsent({
    type: undefined,
    event_id: matching(HEX_ID, event.event_id),
    timestamp: Number.isFinite(event.timestamp) ? event.timestamp : undefined,
    level: matching(SAFE_LEVELS, event.level),
    platform: matching(SAFE_PLATFORMS, event.platform),
    release: matching(SENTRY_RELEASE, event.release),
    environment: matching(SAFE_TAG_VALUE, event.environment),
    message: event.message === undefined ? undefined : keepMessage(event.message),
    tags: Object.fromEntries(Object.entries(event.tags ?? {}).filter((tag) => isSafeTag(...tag))),
    contexts: keepContexts(event),
    breadcrumbs: (event.breadcrumbs ?? []).flatMap((crumb) => keepSentryBreadcrumb(crumb) ?? []),
    exception: { values: (event.exception?.values ?? []).map(keepException) },
    debug_meta: images.length > 0 ? { images } : undefined,
  });
}

/**
 * An exception without a value also gets the omission text; for the event's own message, the
 * caller tests for undefined first.
 */
function keepMessage(value: unknown): string {
  return isSafeMessage(value) ? value : OMITTED;
}

function isSafeMessage(value: unknown): value is string {
  // Both tests are needed: the template "'GPU' process exited with 'oom'" is not stable under
  // redaction, which would replace its quoted words.
  return typeof value === "string" && (isTemplatedMessage(value) || isRedactedMessage(value));
}

function isSafeTag(key: string, value: unknown): boolean {
  // An object would be sent whole, even when its string form looks harmless.
  if (typeof value === "object" && value !== null) return false;
  // Numbers are tested in their text form, but the filter keeps the original value, so an exit
  // code of 1 stays a number.
  const text = String(value);
  switch (key) {
    case "error.origin":
      return REJECTION_ORIGINS.includes(text);
    case "error.stack":
      return text === "synthetic";
    case "error.name":
    case "error.code":
      // The pattern alone would pass an identifier such as "a1b2c3d4e5f6". Redaction would turn
      // that into a token mark, so the second test rejects it.
      return SAFE_ERROR_TAG_VALUE.test(text) && isRedactedMessage(text);
    default:
      return SAFE_TAGS.includes(key) && SAFE_TAG_VALUE.test(text);
  }
}

function keepContexts({ contexts = {} }: ErrorEvent) {
  // Name and version are judged separately: a name with a space, such as "Mac OS", is dropped
  // while its version stays. A context with neither is left out.
  const kept = SAFE_CONTEXTS.flatMap((key) => {
    const name = matching(SAFE_TAG_VALUE, contexts[key]?.name);
    const version = matching(SAFE_TAG_VALUE, contexts[key]?.version);
    return name || version ? [[key, withoutAbsent({ name, version })] as const] : [];
  });
  return Object.fromEntries(kept);
}

function keepException({ type = "", value, stacktrace }: Exception): Exception {
  return {
    type: SAFE_ERROR_TYPES.includes(type) ? type : "Error",
    value: keepMessage(value),
    ...(stacktrace?.frames && { stacktrace: { frames: stacktrace.frames.map(keepFrame) } }),
  };
}

function keepFrame(frame: StackFrame): StackFrame {
  // The function's name is kept only when this passes, so a frame from unknown code does not
  // reveal its names either.
  const filename = matching(SAFE_CODE, frame.filename);
  // A missing position defaults to 0 and is dropped like a zero, negative or fractional one.
  const position = (value = 0) => (Number.isSafeInteger(value) && value > 0 ? value : undefined);
  return withoutAbsent({
    filename,
    abs_path: matching(SAFE_CODE, frame.abs_path),
    lineno: position(frame.lineno),
    colno: position(frame.colno),
    function: filename && matching(SAFE_FUNCTION, frame.function),
    in_app: typeof frame.in_app === "boolean" ? frame.in_app : undefined,
  });
}

function keepImages({ debug_meta }: ErrorEvent) {
  return (debug_meta?.images ?? []).flatMap((image) => {
    if (image.type !== "sourcemap") return [];
    const { type, code_file, debug_id } = image;
    // A debug ID may be written with hyphens, as 8-4-4-4-12 digits; without them it must be 32 hex
    // digits.
    const hasId = typeof debug_id === "string" && HEX_ID.test(debug_id.replaceAll("-", ""));
    return hasId && matching(SAFE_CODE, code_file) ? [{ type, code_file, debug_id }] : [];
  });
}

function matching<Value>(form: RegExp, value: Value): (Value & string) | undefined {
  return typeof value === "string" && form.test(value) ? value : undefined;
}

function withoutAbsent<Fields extends object>(fields: Fields): Fields {
  return Object.fromEntries(
    Object.entries(fields).filter(([, value]) => value !== undefined),
  ) as Fields;
}
