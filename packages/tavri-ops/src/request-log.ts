import { appendFileSync, chmodSync, mkdirSync } from "node:fs";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { isSecretName } from "@kyr/node-kit/secret-names.ts";
import {
  isUsableSessionId,
  resolveHarnessPaths,
  SESSION_ENV,
  tavriLogFile,
  UNATTRIBUTED_SESSION,
} from "@kyr/runtime-contract/harness-paths.ts";
import type { ClientOptions } from "@kyr/tavri-client/client-options.ts";
import type { AttemptInfo, AttemptOutcome, ClientResponse } from "@kyr/tavri-client/request.ts";
import { isStream, toPlainData } from "@kyr/tavri-client/request-data.ts";

/** One line of the log: an attempt to reach the cloud service, and what came of it. */
export interface RequestLogRecord
  extends Pick<
    AttemptInfo,
    "method" | "endpoint" | "baseUrl" | "product" | "mode" | "fileBytes" | "attempt" | "durationMs"
  > {
  /** The time of the reply, in ISO 8601. */
  at: string;
  session: string;
  pid: number;
  ok: boolean;
  status?: number;
  statusText?: string;
  headers?: Record<string, string>;
  /** JSON in a text, since it may have been cut. */
  request?: string;
  response?: string;
  error?: { name: string; message: string; code?: string; details?: string };
}

/** The reply headers that say what a request cost and how to find it at the service. */
const KEPT_HEADERS = [
  "x-request-id",
  "content-type",
  "content-length",
  "retry-after",
  "x-veltrane-request-cost-usd",
  "x-veltrane-balance-usd",
  "x-ormskel-request-cost",
  "x-ormskel-remaining-credits",
];

/** The longest value, and the longest error message. */
const MAX_VALUE_CHARS = 4000;
const MAX_LINE_CHARS = 16_000;
const MAX_HEADER_CHARS = 200;
const MAX_THROWN_VALUE_CHARS = 500;

export interface TavriRequestLogOptions {
  env?: Environment;
  now?: () => Date;
  /** By default the log folder of the harness home. */
  dir?: string;
}

type RequestLog = NonNullable<ClientOptions["requestLog"]>;

/**
 * Makes the hook that writes every attempt of a cloud client into the file of the current session.
 * `VELTRANE_TAVRI_LOG=off` switches it off. A failure to write is logged once and never reaches the
 * client.
 */
export function createTavriRequestLog({
  env = process.env,
  now = () => new Date(),
  dir,
}: TavriRequestLogOptions = {}): RequestLog {
  if (env.VELTRANE_TAVRI_LOG === "off") return () => {};
  const folder = dir ?? resolveHarnessPaths(env).state.tavriLogDir;
  let hasWarned = false;
  return (info, outcome) => {
    try {
      const session = sessionFor(env);
      const record = buildRecord(info, outcome, now(), session);
      const line = truncate(JSON.stringify(record), MAX_LINE_CHARS);
      appendPrivately(folder, tavriLogFile(folder, session), `${line}\n`);
    } catch (error) {
      if (hasWarned) return;
      hasWarned = true;
      const reason = describeError(error);
      console.error(`[tavri-request-log] could not record a Tavri request: ${reason}`);
    }
  };
}

/** Appends to the log and keeps it readable by its owner only, even in an existing folder. */
function appendPrivately(folder: string, file: string, text: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  chmodSync(folder, 0o700);
  appendFileSync(file, text, { mode: 0o600 });
}

function sessionFor(env: Environment): string {
  const id = env[SESSION_ENV] ?? "";
  return isUsableSessionId(id) ? id : UNATTRIBUTED_SESSION;
}

function buildRecord(
  info: AttemptInfo,
  outcome: AttemptOutcome,
  at: Date,
  session: string,
): RequestLogRecord {
  const { method, endpoint, baseUrl, product, mode, fileBytes, attempt, durationMs, data } = info;
  const reply = "error" in outcome ? undefined : outcome;
  return {
    at: at.toISOString(),
    session,
    pid: process.pid,
    method,
    endpoint,
    baseUrl,
    product,
    mode,
    fileBytes,
    attempt,
    durationMs,
    ok: reply !== undefined && reply.status < 400,
    status: reply?.status,
    statusText: reply?.statusText,
    headers: reply && keptHeaders(reply),
    request: serialize(data),
    response: serialize(reply?.data),
    error: "error" in outcome ? describeFailure(outcome.error) : undefined,
  };
}

function keptHeaders({ headers }: ClientResponse): Record<string, string> | undefined {
  const kept = KEPT_HEADERS.filter((name) => headers[name] !== undefined).map((name) => [
    name,
    truncate(String(headers[name]), MAX_HEADER_CHARS),
  ]);
  return kept.length > 0 ? Object.fromEntries(kept) : undefined;
}

function describeFailure(error: unknown): RequestLogRecord["error"] {
  if (!(error instanceof Error)) {
    return { name: "unknown", message: truncate(describeError(error), MAX_THROWN_VALUE_CHARS) };
  }
  const { name, message, code, details } = error as Error & { code?: unknown; details?: unknown };
  return {
    name,
    message: truncate(message, MAX_VALUE_CHARS),
    ...(typeof code === "string" && { code }),
    ...(details !== undefined && { details: serialize(details) }),
  };
}

/** The value as JSON that is fit for a log: without secrets, without the content of files, and short. */
function serialize(value: unknown): string | undefined {
  if (value === undefined) return undefined;
  try {
    return truncate(JSON.stringify(toPlainData(value, substituteFor)), MAX_VALUE_CHARS);
  } catch (error) {
    return `<unserializable: ${describeError(error)}>`;
  }
}

function substituteFor(value: unknown, member = ""): string | undefined {
  if (value === null) return undefined;
  if (isSecretName(member)) return "[REDACTED]";
  if (value instanceof Uint8Array) return `<${value.length} bytes>`;
  if (isStream(value)) return "<stream>";
  const isPlain = ["string", "number", "boolean", "object"].includes(typeof value);
  return isPlain ? undefined : String(value);
}

function truncate(text: string, limit: number): string {
  if (text.length <= limit) return text;
  return `${text.slice(0, limit)}…[truncated ${text.length - limit} chars]`;
}
