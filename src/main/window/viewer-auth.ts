import { describeError } from "@kyr/agent-protocol/errors.ts";
import { VIEWER_HOSTED_BASE_URL } from "@kyr/desktop-protocol/viewer-handshake.ts";
import type { ShellSession } from "@kyr/shell/session.ts";

/** Where a hosted viewer service opens a session. Its base URL ends in a slash. */
export function viewerHandshakeUrl(hostedBaseUrl = VIEWER_HOSTED_BASE_URL): string {
  return `${hostedBaseUrl}i/viewer/standalone/auth`;
}

/** What the rule that signs handshakes needs. */
export interface ViewerAuthOptions {
  appOrigin: string;
  /** Whether the app is mounting a document in the page with this id. */
  isMounting(pageId: number | undefined): boolean;
  /** Asked afresh for each request. */
  getToken(): Promise<string>;
  logError(text: string): void;
  hostedBaseUrl?: string;
}

/**
 * Adds the access token to the handshakes of the app's own pages, so that no page ever holds it, and
 * cancels all others: each handshake is paid for, and agents run scripts in open documents. Replaces
 * an earlier installation.
 */
export function installViewerAuthHeader(
  session: Pick<ShellSession, "onBeforeSendHeaders">,
  { appOrigin, isMounting, getToken, logError, hostedBaseUrl }: ViewerAuthOptions,
): void {
  session.onBeforeSendHeaders(viewerHandshakeUrl(hostedBaseUrl), async ({ headers, pageId }) => {
    const origin = Object.entries(headers).find(([name]) => name.toLowerCase() === "origin")?.[1];
    if (origin !== appOrigin) {
      const sender = origin ?? "a request with no origin";
      logError(`[viewer-auth] refused a viewer handshake from ${sender}`);
      return { cancel: true };
    }
    if (!isMounting(pageId)) {
      logError("[viewer-auth] refused a viewer handshake from a page that opens no document");
      return { cancel: true };
    }
    try {
      return { headers: { ...headers, Authorization: `Bearer ${await getToken()}` } };
    } catch (error) {
      logError(`[viewer-auth] no access token for the viewer handshake: ${describeError(error)}`);
      return { cancel: true };
    }
  });
}

/** Calls back when a page's handshake finds the allowance used up. Replaces an earlier watcher. */
export function watchViewerHandshake(
  session: Pick<ShellSession, "onCompleted">,
  onRefused: () => void,
  hostedBaseUrl?: string,
): void {
  session.onCompleted(viewerHandshakeUrl(hostedBaseUrl), ({ statusCode }) => {
    if (statusCode === 402) onRefused();
  });
}
