import { LIVE_CALLER_ENV, LIVE_HOST_ENV } from "@kyr/agent-protocol/live-document.ts";
import type { AppInfo } from "@kyr/desktop-protocol/results.ts";
import { ZADUVODO_API_KEY_ENV } from "@kyr/harness/llm/vud-client.ts";
import {
  type LangfuseConfig,
  langfuseWorkerEnv,
} from "@kyr/harness/observability/langfuse-config.ts";
import { PRIVACY_FILE_ENV } from "@kyr/harness/observability/privacy-file.ts";
import { traceAttributionEnv } from "@kyr/harness/observability/trace-attribution.ts";
import { LIVE_DOC_RUNTIME_ENV } from "@kyr/runtime-contract/harness-paths.ts";
import { TAVRI_CREDENTIALS_PATH_ENV } from "@kyr/tavri-auth/credentials.ts";
import { aiAuthorLabel } from "../account/author-label.ts";
import type { TavriAuthService } from "../account/tavri-auth-service.ts";
import type { VudApiKeyService } from "../account/vud-api-key-service.ts";
import type { DeveloperSettingsStore } from "../settings/developer-settings.ts";
import type { PrivacyPreferencesStore } from "../settings/privacy-preferences.ts";
import {
  type SandboxPreferencesStore,
  sandboxPreferencesEnv,
} from "../settings/sandbox-preferences.ts";

/**
 * The sources of a harness process's environment. Functions and stores are read again for each
 * process.
 */
export interface WorkerEnvironmentSources {
  appInfo: Pick<AppInfo, "version" | "packaged" | "platform">;
  /** The socket on which the app serves open documents, while it does. */
  liveDocumentSocket: () => string | undefined;
  /** The folder of packages and skills that ships with the app. */
  runtimeDir: string | null;
  /** The app's own folder of search tools. */
  toolsDir: string | undefined;
  /** The Contents folder of an installed macOS app. */
  appBundleDir: string | undefined;
  sandbox: SandboxPreferencesStore;
  privacy: Pick<PrivacyPreferencesStore, "file">;
  developerSettings: Pick<DeveloperSettingsStore, "credentialsPath">;
  vudApiKey: Pick<VudApiKeyService, "currentStoredKey">;
  auth: Pick<TavriAuthService, "currentStatus">;
  /** Where traces go, in a build that has such a place. */
  traceEndpoint: LangfuseConfig | undefined;
  /** Whether chats may be traced. */
  shareChatsEnabled: () => boolean;
}

/**
 * The overrides of the app's environment for a harness process. An undefined entry removes the
 * variable; an absent one keeps the app's value.
 */
export function workerEnvironment(
  sources: WorkerEnvironmentSources,
  { callerToken, unsafe }: { callerToken: string; unsafe: boolean },
): Record<string, string | undefined> {
  const { appInfo, runtimeDir, sandbox } = sources;
  const socket = sources.liveDocumentSocket();
  const judgeKey = sources.vudApiKey.currentStoredKey();
  const status = sources.auth.currentStatus();
  return {
    TESSARY_HARNESS_DIAGNOSTICS: "1",
    VELTRANE_UNSAFE_MODE: unsafe ? "1" : "0",
    // For an agent program that runs the commands of sandboxed tasks. The one in `platform/harness-program` runs none.
    VELTRANE_SANDBOX_REQUIRED: appInfo.packaged && !unsafe ? "1" : undefined,
    ...sandboxPreferencesEnv(sandbox),
    ...(socket !== undefined && { [LIVE_HOST_ENV]: socket, [LIVE_CALLER_ENV]: callerToken }),
    ...(runtimeDir !== null && { [LIVE_DOC_RUNTIME_ENV]: runtimeDir }),
    VELTRANE_SEARCH_TOOLS_DIR: sources.toolsDir,
    VELTRANE_APP_BUNDLE: sources.appBundleDir,
    [TAVRI_CREDENTIALS_PATH_ENV]: sources.developerSettings.credentialsPath,
    ...(judgeKey !== undefined && { [ZADUVODO_API_KEY_ENV]: judgeKey }),
    ...traceAttributionEnv({ status, appInfo }),
    ...langfuseWorkerEnv(sources.shareChatsEnabled() ? sources.traceEndpoint : undefined),
    [PRIVACY_FILE_ENV]: sources.privacy.file,
    // The author label of the agent's changes in documents.
    VELTRANE_DOC_AUTHOR: aiAuthorLabel(status),
  };
}
