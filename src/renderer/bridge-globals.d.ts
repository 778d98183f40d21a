import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";

declare global {
  /** What the bridge script gives the app's own pages. */
  var kyrIpc: DesktopClient;
}
