import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import type { StartupNotices } from "@kyr/desktop-protocol/results.ts";
import type { LiveDocumentHost } from "../live-documents/live-document-host.ts";

/** What went wrong at start-up without stopping the app. */
export interface StartupServices {
  liveHost(): LiveDocumentHost | null;
  /** The message of the host's last failure. */
  liveHostFailure(): string | null;
  /** An earlier data folder that still holds data. */
  strandedUserData: string | null;
  /** Edits that an earlier run could not save, in files beside their documents. */
  recoveredEdits(): Promise<StartupNotices["recoveredEdits"]>;
}

/** The desktop method that a page calls once, for what happened before it could listen. */
export function createStartupMethods(
  services: StartupServices,
): Pick<DesktopApi, "getStartupNotices"> {
  return {
    getStartupNotices: async () => ({
      liveHost: { running: services.liveHost() !== null, failure: services.liveHostFailure() },
      strandedUserData: services.strandedUserData,
      recoveredEdits: await services.recoveredEdits(),
    }),
  };
}
