import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { FsBroker } from "@kyr/agent-runtime/files/fs-broker.ts";
import { AgentManager } from "@kyr/agent-runtime/tasks/agent-manager.ts";
import { resolveHarnessBin } from "@kyr/agent-runtime/worker/harness-bin.ts";
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import type { AppInfo } from "@kyr/desktop-protocol/results.ts";
import { createDesktopServer } from "@kyr/desktop-protocol/server.ts";
import { filesModeWorkdirMatcher, isFilesModeWorkdir } from "@kyr/harness/added-files.ts";
import { resolveLangfuseEndpoint } from "@kyr/harness/observability/langfuse-config.ts";
import { deniedReadPaths } from "@kyr/harness/sandbox/manifest.ts";
import { migrateStoredSecrets } from "@kyr/harness/secrets-migration.ts";
import { realpathIfPresent } from "@kyr/node-kit/files.ts";
import { type HarnessPaths, resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import { assertDocumentRuntimeCapable } from "@kyr/runtime-contract/package-selection.ts";
import type { DesktopShell } from "@kyr/shell/desktop-shell.ts";
import { dataUrlOf } from "@kyr/shell/image.ts";
import type { ShellWindow } from "@kyr/shell/window.ts";
import { defaultTavriCredentialsPath } from "@kyr/tavri-auth/credentials.ts";
import { ApiKeyService } from "./account/api-key-service.ts";
import { ModelAuthService } from "./account/model-auth-service.ts";
import { TavriAuthService } from "./account/tavri-auth-service.ts";
import { VudApiKeyService } from "./account/vud-api-key-service.ts";
import { SessionsRunner } from "./agents/sessions-runner.ts";
import { createWorkerFactory, type LiveCaller } from "./agents/worker-factory.ts";
import { createDesktopApi } from "./api/wiring.ts";
import { resolveAppBundleContentsDir, resolveBundledToolsDir } from "./app/app-bundle.ts";
import { handleTessaryLink } from "./app/deep-links.ts";
import { resolveDocumentRuntimeDir } from "./app/document-runtime-dir.ts";
import { FatalStageError } from "./app/fatal.ts";
import { APP_PAGE_URL } from "./pages/app-protocol.ts";
import { DEVELOPMENT_RENDERER_VARIABLE } from "./pages/page-egress.ts";
import { createShellServerTransport } from "./pages/shell-server-transport.ts";
import { tellPages } from "./service-events.ts";
import { createDeveloperSettings } from "./settings/developer-settings.ts";
import { createMcpServersService, reportSkippedMcpServers } from "./settings/mcp-servers.ts";
import { createPackageSelectionService } from "./settings/package-selection-service.ts";
import { createPrivacyPreferences } from "./settings/privacy-preferences.ts";
import { createSandboxPreferences } from "./settings/sandbox-preferences.ts";
import { createSkillsService } from "./settings/skills.ts";
import { createNativeDialogs } from "./window/native-dialogs.ts";
import { createExternalLinkOpener, createOutsideDocuments } from "./workspaces/external-links.ts";
import { managedWorkspaceMatcher } from "./workspaces/managed-workspace.ts";
import { SAMPLE_AGREEMENT_NAME } from "./workspaces/sample-agreement.ts";

export interface CompositionParts {
  shell: DesktopShell;
  /** The process's own: the cloud server in use is written into it, for agent processes to inherit. */
  env: NodeJS.ProcessEnv;
  mainWindow: () => ShellWindow | undefined;
}

/** The longer side of a document's thumbnail, in pixels. */
const THUMBNAIL_SIDE = 320;

/**
 * Builds every service of the main process, in this order and in one go, and connects them. Nothing
 * here waits, so that no event of the system meets a half-built app.
 */
export function composeServices({ shell, env, mainWindow }: CompositionParts) {
  const { app, messages, system } = shell;
  const { isPackaged, executablePath: execPath, resourcesFolder: resourcesPath } = app;
  const broadcast = (event: DesktopEvent) => transport.publish(event);
  const openBrowser = (url: string) => system.openExternal(url);

  const privacy = createPrivacyPreferences(app.userDataFolder);
  const sandbox = createSandboxPreferences(app.userDataFolder);
  const harnessPaths = resolveHarnessPaths(env);
  const { addedFilesDir, jobWorkspacesDir } = harnessPaths.state;

  // Files, and what ships with the app
  const workspaceScratchByRoot = new Map<string, string>();
  const fsBroker = new FsBroker({
    isLinkedRoot: (root) => isFilesModeWorkdir(root, addedFilesDir),
    scratchFor: (root) =>
      workspaceScratchByRoot.get(resolve(root)) ??
      workspaceScratchByRoot.get(realpathIfPresent(root) ?? ""),
  });
  const developerSettings = createDeveloperSettings(
    app.userDataFolder,
    env,
    defaultTavriCredentialsPath(env),
  );
  const cloudServerUrl = () => developerSettings.current().active.tavriApiBaseUrl;
  const harnessBin = () => resolveHarnessBin({ resourcesFolder: resourcesPath });
  const runtimeDir = resolveDocumentRuntimeDir({
    env,
    isPackaged,
    resourcesPath,
    execPath,
    harnessBinPath: harnessBin(),
  });
  const toolsDir = resolveBundledToolsDir({ isPackaged, resourcesPath, appPath: app.appFolder });
  const appBundleDir = resolveAppBundleContentsDir({
    isPackaged,
    platform: process.platform,
    execPath,
    exists: existsSync,
  });
  const packageSelection = createPackageSelectionService({ runtimeDir, env });
  const skills = createSkillsService({
    runtimeDir,
    workspaceRoots: async () => {
      const agents = await agentManager.listAgents();
      return [...new Set(agents.map(({ workspaceRoot }) => workspaceRoot))];
    },
    env,
  });
  const mcpServers = createMcpServersService({ openBrowser, env });
  const onMcpSkipped = reportSkippedMcpServers(mcpServers, (reason, serverNames) =>
    broadcast({ type: "mcp-servers-skipped", reason, serverNames }),
  );

  // The account, the keys and the models
  const auth = new TavriAuthService({
    credentialsPath: developerSettings.credentialsPath,
    openBrowser,
    env,
  });
  app.on("open-url", (event) => {
    const isOwn = handleTessaryLink(event.url, {
      showWindow: () => showWindow(mainWindow()),
      refreshAccount: () => auth.getStatus(),
      broadcast,
      warn: console.warn,
    });
    if (isOwn) event.preventDefault();
  });
  moveStoredSecrets(harnessPaths, app.userDataFolder);
  const { authFile, vudKeyFile, secretsDir } = harnessPaths.config;
  const apiKey = new ApiKeyService({ authFile });
  const vudApiKey = new VudApiKeyService({ credentialFile: vudKeyFile, environment: env });
  const modelAuth = new ModelAuthService({
    openBrowser,
    emit: (event) => broadcast({ type: "codex-login", event }),
    environment: env,
  });

  const appInfo = describeApp(app, harnessPaths.root);
  const traceEndpoint = resolveLangfuseEndpoint(env);
  const shareChatsEnabled = () =>
    privacy.current().shareChats && env.TESSARY_DIAGNOSTICS_DISABLED !== "1";
  if (!isPackaged) {
    console.error(
      "[main] UNPACKAGED BUILD: a Sandboxed job whose sandbox cannot start RUNS WITHOUT CONTAINMENT (the harness prints why, per job). A packaged build refuses to run the task instead.",
    );
  }
  const outsideDocuments = createOutsideDocuments(() =>
    deniedReadPaths({ home: homedir(), secretsDir }),
  );
  const transport = createShellServerTransport({
    messages,
    canvasSender: () => mainWindow()?.page,
  });

  // Tasks
  const liveCallers = new Map<string, LiveCaller>();
  const agentManager = new AgentManager({
    sessionStore: new SessionsRunner(harnessBin),
    isLinkedRoot: filesModeWorkdirMatcher(addedFilesDir),
    isEmptyWorkspaceRoot: managedWorkspaceMatcher(jobWorkspacesDir),
    workerFactory: createWorkerFactory({
      liveCallers,
      harnessBin,
      appInfo,
      runtimeDir,
      toolsDir,
      appBundleDir,
      sandbox,
      privacy,
      developerSettings,
      vudApiKey,
      auth,
      traceEndpoint,
      shareChatsEnabled,
      onMcpSkipped,
    }),
  });

  // The pages' side
  const api = createDesktopApi({
    ...createNativeDialogs({ dialogs: shell.dialogs, mainWindow, env }),
    harnessPaths,
    privacy,
    sandbox,
    agentManager,
    fsBroker,
    workspaceScratchByRoot,
    auth,
    apiKey,
    vudApiKey,
    modelAuth,
    developerSettings,
    packageSelection,
    skills,
    mcpServers,
    renderThumbnail: async (path) => dataUrlOf(await system.thumbnail(path, THUMBNAIL_SIDE)),
    sampleAgreementPath: join(
      resourcesPath ?? join(app.appFolder, "resources"),
      "samples",
      SAMPLE_AGREEMENT_NAME,
    ),
    openExternalLink: createExternalLinkOpener(system),
    outsideDocuments,
    appInfo,
    broadcast,
  });
  createDesktopServer(api, transport);
  tellPages({ auth, apiKey, vudApiKey, modelAuth, agentManager }, broadcast);

  const developmentRendererUrl = (!isPackaged && env[DEVELOPMENT_RENDERER_VARIABLE]) || undefined;
  return {
    transport,
    /** The way of every desktop event to the pages. */
    broadcast,
    agentManager,
    /** Fails when the app can't serve the packages that the person has chosen for the agent. */
    async checkDocumentRuntime(): Promise<void> {
      try {
        const { file, currentSelection } = packageSelection;
        await assertDocumentRuntimeCapable(runtimeDir, currentSelection(), file);
      } catch (error) {
        throw new FatalStageError("document runtime capability", error);
      }
    },
    developmentRendererUrl,
    appRendererUrl: developmentRendererUrl ?? APP_PAGE_URL,
    /** The cloud server in use. */
    cloudServerUrl,
  };
}

/** Credential files of earlier versions move before anything opens them. */
function moveStoredSecrets({ config }: HarnessPaths, userDataFolder: string): void {
  try {
    migrateStoredSecrets(config, join(userDataFolder, "vud", "vud-credential.json"));
  } catch (error) {
    throw new FatalStageError("secrets migration", error);
  }
}

function showWindow(window: ShellWindow | undefined): void {
  if (!window || window.isDestroyed()) return;
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}

function describeApp(app: DesktopShell["app"], harnessHome: string): AppInfo {
  const { versions } = app;
  return {
    name: app.name,
    version: app.version,
    packaged: app.isPackaged,
    platform: process.platform,
    arch: process.arch,
    osVersion: versions.system,
    shellVersion: versions.shell,
    // It takes its time, which the start of the app doesn't need.
    get chromiumVersion() {
      return versions.browser;
    },
    runtimeVersion: versions.runtime,
    harnessHome,
  };
}
