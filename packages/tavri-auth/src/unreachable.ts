import { describeError } from "@kyr/agent-protocol/errors.ts";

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
