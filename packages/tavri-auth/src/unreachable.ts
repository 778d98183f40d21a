import { describeError } from "@kyr/agent-protocol/errors.ts";

/** The failure of a request that got no whole answer, as the person may read it. */
export function unreachable(url: string, error: unknown): Error {
  const reason = reasonOf(error);
  return new Error(`${new URL(url).origin} could not be reached: ${reason}`, { cause: error });
}

/** The HTTP client itself only says that it failed; the reason is one level below. */
function reasonOf(error: unknown): string {
  const { name, cause } = error as { name?: string; cause?: NodeJS.ErrnoException };
  if (name === "TimeoutError") return "no answer came in time";
  // A host that was tried at several addresses fails without a message of its own.
  return cause?.message || cause?.code || describeError(error);
}
