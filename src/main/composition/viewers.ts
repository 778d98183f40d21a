/*
 * Ties the pool of viewer views to the rest of the app: whether one may mount, how its session is
 * paid, and where its events go. One metering object serves both the pool and the handshake rules,
 * so they work from the same server address. Events from a page are matched to the slot that owns
 * it, and edits are broadcast. A refusal met in the handshake, or one with status 402 while
 * metering, ends in noteViewerRefusal.
 */
import { APP_ORIGIN } from "@kyr/desktop-protocol/app-origin.ts";
import type { ShellWindow } from "@kyr/shell/window.ts";
import type { ShellServerTransport } from "../pages/shell-server-transport.ts";
import { viewerMountRefusal } from "../settings/package-selection-service.ts";
import { createViewerPageView } from "../window/main-window.ts";
import { installViewerAuthHeader, watchViewerHandshake } from "../window/viewer-auth.ts";
import { meterViewerSession, ViewerMeterError } from "../window/viewer-meter.ts";
import { createViewerPool } from "../window/viewer-pool.ts";
import type { Account } from "./account.ts";
import type { Base } from "./base.ts";
import type { Settings } from "./settings.ts";

type Services = Base &
  Settings &
  Account & {
    transport: ShellServerTransport;
    appRendererUrl: string;
    developmentRendererUrl: string | undefined;
  };

/**
 * The longest that one metering request may take: 15 seconds.
 */
const METER_TIMEOUT_MS = 15_000;

/** The native viewer views, and the rules by which their sessions are paid. */
export function composeViewers(services: Services) {
  const { shell, auth, transport, broadcast, packageSelection } = services;
  const metering = composeMetering(services);
  const viewerPool = createViewerPool({
    ...metering,
    transport,
    appRendererUrl: services.appRendererUrl,
    createView: (window, placement) => createViewerPageView(services, window, placement),
    assertMountAllowed() {
      // Asked at each mount, so a package chosen since the last one counts. A refusal is a text,
      // and is thrown as the message of the error.
      const refusal = viewerMountRefusal(
        packageSelection.currentSelection(),
        packageSelection.file,
      );
      if (refusal) throw new Error(refusal);
    },
    // The page then saves them, as it does after any edit.
    onShownWithEdits: () => broadcast({ type: "document-edited" }),
    personAuthor: () => auth.currentStatus().identity?.email,
    aiAuthor: services.currentAiAuthor,
  });
  transport.onViewerEvent((peer, event) => {
    const slot = viewerPool.slotOwning(peer);
    // Without an owning slot, only an edit still matters, and it goes to closeLeft instead of
    // being broadcast here. Page changes and reviews from such a peer are dropped.
    if (!slot) {
      if (event.type === "document-edited") viewerPool.closeLeft(peer);
    } else if (event.type === "page-changed") slot.notePageChange(event.page);
    else if (event.type === "document-reviewed") slot.noteReview(event.isReviewed);
    else {
      // The slot learns of the edit before the broadcast tells others of it.
      slot.noteEdit();
      broadcast({ type: "document-edited" });
    }
  });

  return {
    viewerPool,
    viewerMetering: metering,

    /** Installs the rules for the cloud server in use, in place of any earlier ones. */
    installViewerHandshakeRules(): void {
      // Read once, so both rules below hold for the same server. After a change of server they
      // keep the old address until this method runs again.
      const hostedBaseUrl = metering.hostedBaseUrl();
      // URL.parse gives null instead of throwing on text that isn't an address, so without a
      // development address the origin falls back to APP_ORIGIN.
      installViewerAuthHeader(shell.session, {
        appOrigin: URL.parse(services.developmentRendererUrl ?? "")?.origin ?? APP_ORIGIN,
        isMounting: (pageId) => viewerPool.isMounting(pageId),
        getToken: metering.viewerToken,
        logError: console.error,
        hostedBaseUrl,
      });
      watchViewerHandshake(shell.session, () => noteViewerRefusal(auth), hostedBaseUrl);
    },

    /** Gives a new window its views. A reloaded main page no longer knows what they show. */
    attachViewers(window: ShellWindow, drawn: Promise<void>): void {
      viewerPool.attach(window, drawn);
      // Nobody waits for an event handler, so a failed reset is caught and logged here instead of
      // becoming an unhandled rejection.
      window.page.on("navigated", () => {
        viewerPool.reset().catch((error) => console.error("[viewer-view] release failed", error));
      });
      window.on("closed", () => viewerPool.dispose());
    },
  };
}

function composeMetering({ shell, auth, broadcast, cloudServerUrl }: Services) {
  // Worked out at each call, to follow the server in use. The slash is added unconditionally, so
  // the setting is expected to end without one.
  const hostedBaseUrl = () => `${cloudServerUrl()}/`;
  const viewerToken = () => auth.viewerToken();
  return {
    hostedBaseUrl,
    viewerToken,
    metered: () => shell.app.isPackaged || auth.metersViewer(),
    meterViewerSession: () =>
      meterViewerSession({
        getToken: viewerToken,
        // The clock of a timeout signal starts when it is made, so each request gets its own. It
        // takes the place of a signal in init.
        fetch: (url, init) =>
          fetch(url, { ...init, signal: AbortSignal.timeout(METER_TIMEOUT_MS) }),
        hostedBaseUrl: hostedBaseUrl(),
        origin: APP_ORIGIN,
      }),
    reportMeterRefusal(docPath: string, error: Error): void {
      const { message } = error;
      console.error(
        `[viewer-view] ${docPath} not shown, the viewer session was refused: ${message}`,
      );
      broadcast({ type: "viewer-meter-refused", docPath, message });
      // Status 402 means that payment is required. Other failures are only logged and broadcast.
      if (error instanceof ViewerMeterError && error.status === 402) noteViewerRefusal(auth);
    },
  };
}

function noteViewerRefusal(auth: Account["auth"]): void {
  void auth.noteRefusal({ product: "viewer" });
}
