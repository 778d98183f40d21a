import { isSecretName } from "@kyr/node-kit/secret-names.ts";

/** Where sign-in and credentials write. Details never hold a secret (see `redact`). */
export interface Logger {
  debug(message: string, details?: unknown): void;
  info(message: string, details?: unknown): void;
  warn(message: string, details?: unknown): void;
  error(message: string, details?: unknown): void;
}

const PREFIX = "[tavri-auth] ";

export const consoleLogger: Logger = {
  debug: (message, details = "") => console.debug(PREFIX + message, details),
  info: (message, details = "") => console.info(PREFIX + message, details),
  warn: (message, details = "") => console.warn(PREFIX + message, details),
  error: (message, details = "") => console.error(PREFIX + message, details),
};

/** Writes only what went wrong, in one line each. */
export const quietLogger: Logger = {
  debug: () => {},
  info: () => {},
  warn: writeLine,
  error: writeLine,
};

function writeLine(message: string): void {
  process.stderr.write(`${PREFIX}${message}\n`);
}

const REDACTED = "[REDACTED]";
/** Members around tokens, and whole replies and files in which some stand. */
const MAY_HOLD_SECRETS = /token|body|credentials|cache|authorization/i;

/** A copy of the value that is fit for a log: without what may be secret, and without cycles. */
export function redact(value: unknown, seen = new Set<object>()): unknown {
  if (typeof value === "function") return REDACTED;
  if (typeof value === "bigint" || typeof value === "symbol") return String(value);
  if (typeof value !== "object" || value === null) return value;
  if (seen.has(value)) return REDACTED;
  seen.add(value);
  if (Array.isArray(value)) return value.map((item) => redact(item, seen));
  if (value instanceof Error) return { name: value.name, message: value.message };
  const members = Object.entries(value).map(([key, member]) => [
    key,
    isSecretName(key) || MAY_HOLD_SECRETS.test(key) ? REDACTED : redact(member, seen),
  ]);
  return Object.fromEntries(members);
}
