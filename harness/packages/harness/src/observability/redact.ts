import { homedir } from "node:os";
import { isSecretName } from "@kyr/node-kit/secret-names.ts";
import { REDACTED, redactSecrets } from "./redact-secrets.ts";

/** Everything that a trace carries off the machine passes through this module first. */

/** How much of a value a trace keeps. */
export interface RedactLimits {
  maxStringLength: number;
  maxArrayItems: number;
  maxObjectKeys: number;
  /** The nesting level at which any value is replaced. */
  maxDepth: number;
}

/** A value that serialises as JSON. */
export type TraceValue =
  string | number | boolean | null | TraceValue[] | { [key: string]: TraceValue };

/** The limits of every trace. */
export const DEFAULT_REDACT_LIMITS: RedactLimits = {
  maxStringLength: 12_000,
  maxArrayItems: 200,
  maxObjectKeys: 200,
  maxDepth: 12,
};

const TRUNCATION_MARK = "…[truncated ";
/** How far past the string limit secrets are still looked for. */
const SEARCH_MARGIN = 512;
/** The shortest cut-off start of the account's address that is still removed. */
const MIN_CUT_ADDRESS = 3;

const BASE64 = "[A-Za-z0-9+/]";
/** A lookahead checks the length, because `{n,}` overflows the engine's stack on megabytes. */
const base64AtLeast = (length: number) => `(?=${BASE64}{${length}})${BASE64}*={0,2}`;
const WHOLE_BLOB = new RegExp(String.raw`^(?:data:[\w/+.-]+;base64,)?${base64AtLeast(2048)}$`);
const BASE64_RUN = new RegExp(
  String.raw`(?<!${BASE64})(?:(?:${base64AtLeast(60)}\r?\n){20,}${BASE64}*={0,2}|${base64AtLeast(2048)})`,
  "g",
);
const SVG_START = String.raw`data:image/svg\+xml(?:;[\w=.-]+)*,<svg`;
const IMAGE_URI = new RegExp(
  [
    String.raw`${SVG_START}.{0,8192}?<\\?/svg>`,
    `${SVG_START}[^"]{0,8192}`,
    String.raw`data:image/[\w+.-]+(?:;[\w=.-]+)*,[^\s"'<>)\]]*`,
  ].join("|"),
  "gis",
);

/** Bounds a value, and takes out secrets, embedded payloads and the home folder's path. */
export function redactForTrace(
  value: unknown,
  limits = DEFAULT_REDACT_LIMITS,
  homeDir = homedir(),
): TraceValue {
  function traceValueAt(depth: number, value: unknown): TraceValue {
    if (depth >= limits.maxDepth) return "[depth limit]";
    if (typeof value === "string") return redactString(value, limits, homeDir);
    const convert = (inner: unknown) => traceValueAt(depth + 1, inner);
    if (Array.isArray(value)) return redactArray(value, limits.maxArrayItems, convert);
    if (isPlainObject(value)) return redactObject(value, limits.maxObjectKeys, convert);
    return scalarOf(value);
  }
  return traceValueAt(0, value);
}

type Convert = (value: unknown) => TraceValue;

function scalarOf(value: unknown): TraceValue {
  if (value === undefined || value === null) return null;
  if (typeof value === "boolean") return value;
  if (typeof value === "number" && Number.isFinite(value)) return value;
  if (typeof value === "bigint") return value.toString();
  if (value instanceof Date && !Number.isNaN(value.getTime())) return value.toISOString();
  if (value instanceof Uint8Array || value instanceof Uint8ClampedArray)
    return `[bytes ${value.byteLength}]`;
  return "[unrepresentable]";
}

function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (typeof value !== "object" || value === null) return false;
  return [Object.prototype, null].includes(Object.getPrototypeOf(value));
}

function redactArray(items: unknown[], limit: number, convert: Convert): TraceValue {
  const kept = Array.from(items.slice(0, limit), convert);
  return items.length > limit ? [...kept, `[…${items.length - limit} more items]`] : kept;
}

function redactObject(object: Record<string, unknown>, limit: number, convert: Convert) {
  const isImage = typeof object.type === "string" && object.type.toLowerCase() === "image";
  const entries = Object.entries(object);
  const kept = entries.slice(0, limit).map(([key, value]): [string, TraceValue] => {
    if (isSecretName(key)) return [key, REDACTED];
    const isImageData = isImage && key === "data" && typeof value === "string";
    return [key, isImageData ? imageSize(value.length) : convert(value)];
  });
  if (entries.length > limit) kept.push(["…", `${entries.length - limit} more keys`]);
  return Object.fromEntries(kept);
}

function redactString(value: string, { maxStringLength }: RedactLimits, homeDir: string): string {
  if (WHOLE_BLOB.test(value)) return base64Size(value.length);
  let text = value
    .replace(IMAGE_URI, (uri) => imageSize(uri.length))
    .replace(BASE64_RUN, (run) => base64Size(run.length));
  if (homeDir.length > 1) text = text.replaceAll(homeDir, "~");
  if (text.length <= maxStringLength) return redactSecrets(text);

  const windowLength = maxStringLength + SEARCH_MARGIN;
  const redacted = redactSecrets(text.slice(0, windowLength));
  // The window's end may have cut a secret in two, so its last characters are never kept.
  const usable = redacted.length - (text.length > windowLength ? SEARCH_MARGIN : 0);
  const kept = Math.max(0, Math.min(maxStringLength, usable));
  if (kept >= redacted.length) return redacted;
  return `${redacted.slice(0, kept)}${TRUNCATION_MARK}${text.length - kept} chars]`;
}

const kibibytes = (length: number) => Math.max(1, Math.round(length / 1024));
const imageSize = (length: number) => `[image ~${kibibytes(length)} KiB]`;
const base64Size = (length: number) => `[base64 ~${kibibytes(length)} KiB]`;

/** Removes the account's address from a text, also where the string limit has cut it short. */
export function redactAccountEmail(text: string, email?: string): string {
  const address = email?.trim();
  if (!address) return text;
  const headLength = address.lastIndexOf("@") + 1 || address.length;
  const prefixes = (longest: number, shortest: number) =>
    Array.from({ length: longest - shortest + 1 }, (_, cut) =>
      RegExp.escape(address.slice(0, longest - cut)),
    );
  const beforeMark = `(?=${RegExp.escape(TRUNCATION_MARK)})`;
  const forms = [
    ...prefixes(address.length, headLength),
    ...prefixes(headLength - 1, MIN_CUT_ADDRESS).map((prefix) => prefix + beforeMark),
  ];
  return text.replace(new RegExp(forms.join("|"), "gi"), "[account email]");
}
