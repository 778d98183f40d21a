import type { ErrorEvent, EventHint } from "@sentry/node";
import { attachSyntheticStack, errorTags, syntheticFingerprint } from "./sentry-error-locator.ts";
import { redactDocumentFiles } from "./sentry-file-references.ts";
import { redactedMessage } from "./sentry-message-redaction.ts";
import { templatedMessage } from "./sentry-message-templates.ts";
import { limitSentryEvent } from "./sentry-whitelist.ts";

/**
 * The privacy filter that every crash event passes just before it is sent. Returns null for an
 * event that can't be scrubbed.
 */
export function finalizeSentryEvent(
  incoming: ErrorEvent,
  appRoot: string,
  hint: EventHint,
): ErrorEvent | null {
  const { event, synthetic } = attachSyntheticStack(incoming, hint);
  const scrubbed = redactDocumentFiles(classifyMessages(event), appRoot);
  if (!scrubbed) return null;
  // The scrub takes a dotted version, and a key such as "error.name", for a file's name.
  const rebuilt = limitSentryEvent({
    ...scrubbed,
    release: incoming.release,
    tags: { ...scrubbed.tags, ...errorTags(hint, synthetic) },
  });
  return synthetic ? { ...rebuilt, fingerprint: syntheticFingerprint(rebuilt) } : rebuilt;
}

function classifyMessages(event: ErrorEvent): ErrorEvent {
  const { message, exception: { values = [] } = {} } = event;
  const typeOfMessage = values.find(({ value }) => value === message)?.type;
  return {
    ...event,
    message: classifiedMessage(typeOfMessage, message),
    exception: {
      values: values.map((one) => ({ ...one, value: classifiedMessage(one.type, one.value) })),
    },
  };
}

function classifiedMessage(type: string | undefined, value: string | undefined) {
  if (typeof value !== "string") return value;
  return templatedMessage(type, value) ?? redactedMessage(value);
}
