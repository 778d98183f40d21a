import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";

/** Where the checkout page sends the person after a purchase. */
const BILLING_COMPLETE_URL = "tessary://billing/complete";

export interface DeepLinkActions {
  /** Brings the main window to the front. */
  showWindow: () => void;
  /** Reads the sign-in's balance anew. */
  refreshAccount: () => Promise<unknown>;
  broadcast: (event: DesktopEvent) => void;
  warn: (line: string) => void;
}

/**
 * Handles a URL that the system passes to the app. Returns false when it is not one of the app's.
 */
export function handleTessaryLink(
  url: string,
  { showWindow, refreshAccount, broadcast, warn }: DeepLinkActions,
): boolean {
  if (!url.startsWith("tessary:")) return false;
  showWindow();
  if (url === BILLING_COMPLETE_URL) {
    broadcast({ type: "billing-completed" });
    refreshAccount().catch((error) => {
      warn(`[main] balance re-read after a purchase failed: ${describeError(error)}`);
    });
  }
  return true;
}
