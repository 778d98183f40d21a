import { viewerHandshakeRefusal } from "@kyr/desktop-protocol/viewer-handshake.ts";

/** A step of a mount did not settle within its time. Only this failure is retried. */
export class MountStallError extends Error {
  override readonly name = "MountStallError";
}

/** A newer mount has taken over. */
export class MountSupersededError extends Error {
  override readonly name = "MountSupersededError";

  constructor(docPath: string) {
    super(`mounting ${docPath} was superseded by a newer mount`);
  }
}

/** The hosted viewer service refused the session. */
class ViewerHandshakeError extends Error {
  override readonly name = "ViewerHandshakeError";
  /** The HTTP status of the refusal. */
  readonly status: number;

  constructor(message: string, status: number, cause: unknown) {
    super(message, { cause });
    this.status = status;
  }
}

/** The refusal behind a failed load, if its status is one that has a text for the person. */
export function handshakeFailure(error: unknown): ViewerHandshakeError | undefined {
  if (!(error instanceof Error && "status" in error) || typeof error.status !== "number") return;
  const refusal = viewerHandshakeRefusal(error.status);
  return refusal === undefined ? undefined : new ViewerHandshakeError(refusal, error.status, error);
}
