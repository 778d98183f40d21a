import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";

let connected: DesktopClient | undefined;

/** Gives the main window's flows their desktop client. The root component does so before any runs. */
export function connectDesktop(client: DesktopClient): void {
  connected = client;
}

/** The desktop client, for code outside components. */
export function desktop(): DesktopClient {
  if (!connected) throw new Error("desktop() was called before the window was connected");
  return connected;
}
