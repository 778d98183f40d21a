/** The hosted viewer service did not open a session. */
class HandshakeError extends Error {
  /** The HTTP status of its answer. */
  readonly status: number;

  constructor(status: number) {
    super(`The viewer service did not open a session (HTTP ${status}).`);
    this.status = status;
  }
}

/** After this time no answer is expected. Pages that load a document wait a little longer for the whole load. */
const ANSWER_TIMEOUT_MS = 10_000;

/** Opens a hosted session. The host application adds the credentials to the request. */
export async function openSession(hostedBaseUrl: string, signal: AbortSignal): Promise<void> {
  const response = await fetch(`${hostedBaseUrl}i/viewer/standalone/auth`, {
    method: "POST",
    headers: { Accept: "application/json", "Content-Type": "application/json" },
    body: "{}",
    signal: AbortSignal.any([signal, AbortSignal.timeout(ANSWER_TIMEOUT_MS)]),
  }).catch((cause: unknown) => {
    throw new Error("The viewer service could not be reached, so this document cannot be opened.", {
      cause,
    });
  });
  if (!response.ok) throw new HandshakeError(response.status);
}
