import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";

// What the bridge script gives the app's own pages.
declare global {
  var kyrIpc: DesktopClient;
  /** `inlineTitleBar`: the system's window buttons lie over the page's top left corner. */
  var kyrChrome: { readonly inlineTitleBar: boolean } | undefined;
  var kyrDroppedFiles: { pathForFile(file: File): Promise<string> } | undefined;
}
