import type { PrivacyPreferences } from "@kyr/desktop-protocol/results.ts";
import { resolveLangfuseEndpoint } from "@kyr/harness/observability/langfuse-config.ts";
import { traceAttributionEnv } from "@kyr/harness/observability/trace-attribution.ts";
import { createDesktopTracer } from "../diagnostics/desktop-tracer.ts";
import { reportHarnessCrash } from "../diagnostics/harness-crash.ts";
import { relayPageCrashes } from "../diagnostics/page-crash.ts";
import { setSentryCollectionEnabled } from "../diagnostics/sentry.ts";
import type { Account } from "./account.ts";
import type { Base } from "./base.ts";

export type Diagnostics = ReturnType<typeof composeDiagnostics>;

/** Traces and crash reports, under the person's two switches. */
export function composeDiagnostics({ shell, env, privacy, appInfo }: Base, { auth }: Account) {
  // The relay's address is read at each use, because a relay on this machine can move.
  const traceEndpoint = resolveLangfuseEndpoint(env) && {
    get baseUrl() {
      return resolveLangfuseEndpoint(env)!.baseUrl;
    },
  };
  const shareChatsEnabled = () =>
    privacy.current().shareChats && env.TESSARY_DIAGNOSTICS_DISABLED !== "1";
  const tracer = createDesktopTracer({
    config: traceEndpoint,
    attributionEnv: () => traceAttributionEnv({ status: auth.currentStatus(), appInfo }),
    collectionEnabled: shareChatsEnabled,
  });
  if (tracer.enabled) console.error("[main] Langfuse tracing is on, subject to Share chats");
  relayPageCrashes(shell);

  return {
    traceEndpoint,
    shareChatsEnabled,
    tracer,
    onCrash: reportHarnessCrash,
    /** The store, whose updates also switch crash reports on and off. */
    privacy: {
      ...privacy,
      update(change: Parameters<typeof privacy.update>[0]): PrivacyPreferences {
        const preferences = privacy.update(change);
        setSentryCollectionEnabled(preferences.sendErrorReports);
        return preferences;
      },
    },
  };
}
