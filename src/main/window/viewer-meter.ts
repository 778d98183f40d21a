import { unreachable } from "@kyr/agent-protocol/errors.ts";
import { viewerHandshakeRefusal } from "@kyr/desktop-protocol/viewer-handshake.ts";
import { viewerHandshakeUrl } from "./viewer-auth.ts";

/** The hosted viewer service refused to open a session. */
export class ViewerMeterError extends Error {
  override readonly name = "ViewerMeterError";
  /** The HTTP status of its answer. */
  readonly status: number;

  constructor(status: number) {
    super(
      viewerHandshakeRefusal(status) ??
        `Veltrane could not meter this viewer session (HTTP ${status}).`,
    );
    this.status = status;
  }
}

/** What a charge is made with. */
export interface MeterOptions {
  getToken(): Promise<string>;
  fetch(url: string, init: RequestInit): Promise<Response>;
  hostedBaseUrl?: string;
  /** The app's origin, which identifies it to the service. */
  origin: string;
}

/** Spends one viewer session, for an engine that makes no handshake of its own. */
export async function meterViewerSession(options: MeterOptions): Promise<void> {
  const token = await options.getToken();
  const url = viewerHandshakeUrl(options.hostedBaseUrl);
  const request = options.fetch(url, {
    method: "POST",
    headers: {
      Accept: "application/json",
      Authorization: `Bearer ${token}`,
      "Content-Type": "application/json",
      Origin: options.origin,
    },
    body: "{}",
  });
  const response = await request.catch((error: unknown) => {
    throw unreachable(url, error);
  });
  await response.body?.cancel();
  if (!response.ok) throw new ViewerMeterError(response.status);
}
