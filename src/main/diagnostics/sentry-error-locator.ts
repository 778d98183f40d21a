import type { ErrorEvent, EventHint, StackFrame } from "@sentry/node";
import { z } from "zod";
import { PAGE_LOAD_ORIGINS, rejectionOriginOf } from "./rejection-origin.ts";
import { OMITTED } from "./sentry-message-redaction.ts";

/** Says where an error comes from, for errors whose message and stack don't. */

const REFUSED_LOAD = "shell.loadURL";
const NETWORK_FAILURE = "shell.net";

/** Every value that the tag "error.origin" may have. */
export const REJECTION_ORIGINS: readonly string[] = [
  ...PAGE_LOAD_ORIGINS,
  REFUSED_LOAD,
  NETWORK_FAILURE,
];

const lenient = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined);

/** A stack frame, whose fields of the wrong type are dropped. */
export const lenientFrameSchema = z.object({
  filename: lenient(z.string()),
  abs_path: lenient(z.string()),
  function: lenient(z.string()),
  lineno: lenient(z.number()),
  colno: lenient(z.number()),
  in_app: lenient(z.boolean()),
});

const syntheticStackSchema = z.object({
  syntheticFrames: z.array(lenientFrameSchema).min(1).max(50),
});

/** The part of a capture's hint that offers frames to an error without any of its own. */
export function syntheticStackHint(frames: StackFrame[]): EventHint {
  return { data: { syntheticFrames: frames } };
}

/** Gives the hint's frames to a primary exception that has none. */
export function attachSyntheticStack(event: ErrorEvent, hint: EventHint) {
  const values = event.exception?.values ?? [];
  const primary = values.at(-1);
  const frames = syntheticStackSchema.safeParse(hint.data).data?.syntheticFrames;
  if (!primary || primary.stacktrace?.frames?.length || !frames) return { event, synthetic: false };
  const exception = { values: values.with(-1, { ...primary, stacktrace: { frames } }) };
  return { event: { ...event, exception }, synthetic: true };
}

/** Groups events with a synthetic stack, which would otherwise all look alike. */
export function syntheticFingerprint({ exception, tags = {} }: ErrorEvent): string[] {
  const primary = exception?.values?.at(-1);
  return [
    "synthetic-stack",
    primary?.type ?? "Error",
    tags["error.name"] ?? "",
    primary?.value ?? OMITTED,
    tags["error.origin"] ?? "",
    tags["error.code"] ?? "",
  ].map(String);
}

/** The tags that describe the thrown value. They still have to pass `isSafeTag`. */
export function errorTags(hint: EventHint, syntheticStack: boolean): Record<string, string> {
  const thrown = hint.originalException;
  const fields = fieldsOf(thrown);
  const origin = originOf(thrown, fields);
  return {
    ...(fields.name !== undefined && { "error.name": fields.name }),
    ...(fields.code !== undefined && { "error.code": fields.code }),
    ...(origin !== undefined && { "error.origin": origin }),
    ...(syntheticStack && { "error.stack": "synthetic" }),
  };
}

function fieldsOf(thrown: unknown) {
  function read(field: string): string | undefined {
    try {
      const value: unknown = thrown instanceof Error && Reflect.get(thrown, field);
      if (field === "code" && typeof value === "number") return String(value);
      return typeof value === "string" ? value : undefined;
    } catch {
      return undefined;
    }
  }
  return { name: read("name"), code: read("code"), message: read("message"), url: read("url") };
}

function originOf(thrown: unknown, { code, message, url }: ReturnType<typeof fieldsOf>) {
  const marked = rejectionOriginOf(thrown);
  if (marked !== undefined) return marked;
  if (url !== undefined && code?.startsWith("ERR_")) return REFUSED_LOAD;
  return message?.startsWith("net::ERR_") ? NETWORK_FAILURE : undefined;
}
