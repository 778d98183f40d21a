import { hash } from "node:crypto";
import type { Readable } from "node:stream";

/** What can be learned from a request's data without reading its files. */

/** Whether a value is a stream of the script runtime. */
export function isStream(value: unknown): value is Readable {
  return isRecord(value) && typeof value.pipe === "function";
}

/** How many bytes of files the data holds: all top-level members and the entries of maps among them. */
export function requestFileBytes(data: unknown): number {
  return [data, ...membersOf(data)].reduce<number>((total, value) => total + sizeOf(value), 0);
}

function sizeOf(value: unknown): number {
  if (!isRecord(value)) return 0;
  if (value.data instanceof Uint8Array) return value.data.length;
  return typeof value.byteLength === "number" ? value.byteLength : 0;
}

export function requestParseMode(data: unknown): string | undefined {
  return isRecord(data) && typeof data.mode === "string" ? data.mode : undefined;
}

/** Whether the data can be sent only once, because an attempt reads its streams to the end. */
export function requestBodyHasConsumedStream(data: unknown): boolean {
  return [data, ...membersOf(data)].some(
    (value) => isStream(value) || (isRecord(value) && isStream(value.data)),
  );
}

function membersOf(data: unknown): unknown[] {
  if (!isRecord(data) || data instanceof Uint8Array || isStream(data)) return [];
  return Object.values(data).flatMap((value) =>
    value instanceof Map ? [...value.values()] : [value],
  );
}

/** Identifies a request in an error without revealing its content. */
export function hashRequestBody(data: unknown): { dataSha256: string; dataBytes: number } {
  const text = fingerprintText(data);
  return { dataSha256: hash("sha256", text), dataBytes: Buffer.byteLength(text) };
}

function fingerprintText(data: unknown): string {
  try {
    const copy = toPlainData(data, (value) => {
      if (isStream(value)) return "[stream]";
      return value instanceof Uint8Array ? `[bytes ${hash("sha256", value)}]` : undefined;
    });
    return JSON.stringify(copy) ?? "";
  } catch {
    return "[unserializable]";
  }
}

/**
 * A copy that JSON can hold, with maps as objects. What `substitute` gives for a value takes its
 * place. A value that contains itself is an error.
 */
export function toPlainData(
  value: unknown,
  substitute: (value: unknown, key?: string) => unknown,
  key?: string,
): unknown {
  const replacement = substitute(value, key);
  if (replacement !== undefined) return replacement;
  if (!isRecord(value)) return value;
  if (Array.isArray(value)) return value.map((item) => toPlainData(item, substitute));
  const members = value instanceof Map ? [...value] : Object.entries(value);
  return Object.fromEntries(
    members.map(([name, member]) => [name, toPlainData(member, substitute, String(name))]),
  );
}

export function isRecord(value: unknown): value is Readonly<Record<string, unknown>> {
  return typeof value === "object" && value !== null;
}
