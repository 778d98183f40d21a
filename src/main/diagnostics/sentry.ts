import { SERVICE_ADDRESSES } from "@kyr/agent-protocol/service-addresses.ts";
import type { Event, NodeClient } from "@sentry/node";
import type { ReportedApp } from "./sentry-client.ts";
import { syntheticStackHint } from "./sentry-error-locator.ts";

/**
 * Crash reporting of the main process. Reports are sent only from a packaged build, and only while
 * the person allows them. The client's library loads in the background; calls made meanwhile are
 * queued.
 */

/** Resolves to undefined where nothing is ever sent, so that the library is not loaded at all. */
let client: Promise<NodeClient | undefined> | undefined;

/** Starts the client, once per process. `collectionEnabled` reads the person's switch. */
export function initSentry(
  collectionEnabled: () => boolean,
  app: ReportedApp & { isPackaged: boolean },
  dsn = SERVICE_ADDRESSES.crashReports,
): void {
  client =
    app.isPackaged && dsn
      ? import("./sentry-client.ts").then(({ startSentryClient }) =>
          startSentryClient(app, dsn, collectionEnabled),
        )
      : Promise.resolve(undefined);
  setSentryCollectionEnabled(collectionEnabled());
}

/** Applies a change of the person's switch. */
export function setSentryCollectionEnabled(enabled: boolean): void {
  if (!client) {
    throw new Error(
      "setSentryCollectionEnabled called before initSentry: the diagnostics toggle has no effect",
    );
  }
  withClient((started) => {
    started.getOptions().enabled = enabled;
  });
}

/** Reports an event that the caller has built. */
export function captureCrashEvent(event: Event): void {
  withClient((started) => started.captureEvent(event));
}

/** Reports the error that ends the app, and resolves when it has been sent or the time is over. */
export async function captureFatalError(error: unknown, stage: string, timeoutMs: number) {
  const { stack = "" } = new Error();
  const started = await client;
  if (!started) return;
  started.captureException(error, {
    ...syntheticStackHint(started.getOptions().stackParser(stack)),
    originalException: error,
    captureContext: { tags: { stage } },
  });
  await started.flush(timeoutMs);
}

/**
 * Calls `use` once the client has started. A failed start is an unhandled rejection, which ends the
 * app.
 */
function withClient(use: (started: NodeClient) => unknown): void {
  void client?.then((started) => started && use(started));
}
