import type { z } from "zod";

/**
 * Where the screen that connects model providers is found. The chat offers to open it below an error
 * that names it.
 */
export const ADVANCED_SETTINGS_PATH =
  "Settings › Advanced (click the version line under About five times to show it)";

/** The result of a call of a tool that the agent doesn't have. Some models make up tools. */
export function missingToolError(toolName: string): string {
  return `Tool ${toolName} not found`;
}

/** The text of any thrown value. */
export function describeError(value: unknown): string {
  if (value instanceof Error) return value.message;
  if (typeof value !== "object" || value === null) return String(value);
  return jsonOf(value) ?? defaultTextOf(value);
}

/** The JSON text of an object, unless it can't be serialised or is empty. */
function jsonOf(value: object): string | undefined {
  try {
    const json = JSON.stringify(value);
    return json === "{}" ? undefined : json;
  } catch {
    return undefined;
  }
}

function defaultTextOf(value: object): string {
  try {
    return String(value);
  } catch {
    // `String` throws for an object without a prototype.
    return Object.prototype.toString.call(value);
  }
}

/** What a schema refused, in one line: "value.id: expected number; ops: expected array". */
export function describeMismatch(error: z.ZodError): string {
  return error.issues
    .map((issue) =>
      issue.path.length > 0 ? `${issue.path.join(".")}: ${issue.message}` : issue.message,
    )
    .join("; ");
}

/** The user-facing error for a request that got no complete response. */
export function unreachable(url: string, error: unknown): Error {
  const reason = reasonOf(error);
  return new Error(`${new URL(url).origin} could not be reached: ${reason}`, { cause: error });
}

/**
 * Extracts the reason from the error's cause, because the HTTP client's own message only says that
 * it failed.
 */
function reasonOf(error: unknown): string {
  const { name, cause } = error as { name?: string; cause?: NodeJS.ErrnoException };
  if (name === "TimeoutError") return "no answer came in time";
  // A host that was tried at several addresses fails without a message of its own.
  return cause?.message || cause?.code || describeError(error);
}
