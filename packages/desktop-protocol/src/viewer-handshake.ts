import { SERVICE_ADDRESSES } from "@kyr/agent-protocol/service-addresses.ts";

/** The hosted viewer service that a page uses by default. */
export const VIEWER_HOSTED_BASE_URL = `${SERVICE_ADDRESSES.cloudApi}/`;

const VIEWER_QUOTA_EXHAUSTED_MESSAGE = "Your PDF viewer quota is used up.";

/** Why the service opened no hosted session, by the HTTP status of its answer. */
const VIEWER_HANDSHAKE_REFUSALS: ReadonlyMap<number, string> = new Map([
  [
    401,
    "Veltrane rejected your sign-in, so this document cannot be opened. Sign out and sign in again.",
  ],
  [402, VIEWER_QUOTA_EXHAUSTED_MESSAGE],
  [
    403,
    "Veltrane refused to open a viewer for this account or app, so this document cannot be opened.",
  ],
  [429, "Documents are being opened too quickly. Wait a moment and open this one again."],
]);

/** The message for a refused handshake; undefined for a status that has none. */
export function viewerHandshakeRefusal(status: number): string | undefined {
  return VIEWER_HANDSHAKE_REFUSALS.get(status);
}
