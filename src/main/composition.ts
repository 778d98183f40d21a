import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { AgentManager } from "@kyr/agent-runtime/agent-manager.ts";
import { FsBroker } from "@kyr/agent-runtime/fs-broker.ts";
import { resolveHarnessBin } from "@kyr/agent-runtime/harness-bin.ts";
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import type { AppInfo } from "@kyr/desktop-protocol/results.ts";
import { createDesktopServer } from "@kyr/desktop-protocol/server.ts";
import { realpathIfPresent } from "@kyr/docbundle/files.ts";
import { filesModeWorkdirMatcher, isFilesModeWorkdir } from "@kyr/harness/added-files.ts";
import { resolveLangfuseEndpoint } from "@kyr/harness/observability/langfuse-config.ts";
import { deniedReadPaths } from "@kyr/harness/sandbox/manifest.ts";
import { migrateStoredSecrets } from "@kyr/harness/secrets-migration.ts";
import { type HarnessPaths, resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import { assertDocumentRuntimeCapable } from "@kyr/runtime-contract/package-selection.ts";
import type { DesktopShell } from "@kyr/shell/desktop-shell.ts";
import { dataUrlOf } from "@kyr/shell/image.ts";
import type { ShellWindow } from "@kyr/shell/window.ts";
import { defaultTavriCredentialsPath } from "@kyr/tavri-auth/credentials.ts";
import { ApiKeyService } from "./api-key-service.ts";
import { resolveAppBundleContentsDir, resolveBundledToolsDir } from "./app-bundle.ts";
import { APP_PAGE_URL } from "./app-protocol.ts";
import { handleTessaryLink } from "./deep-links.ts";
import { createDeveloperSettings } from "./developer-settings.ts";
import { resolveDocumentRuntimeDir } from "./document-runtime-dir.ts";
import { createExternalLinkOpener, createOutsideDocuments } from "./external-links.ts";
import { FatalStageError } from "./fatal.ts";
import { managedWorkspaceMatcher } from "./managed-workspace.ts";
import { createMcpServersService, reportSkippedMcpServers } from "./mcp-servers.ts";
import { ModelAuthService } from "./model-auth-service.ts";
import { createNativeDialogs } from "./native-dialogs.ts";
import { createPackageSelectionService } from "./package-selection-service.ts";
import { DEVELOPMENT_RENDERER_VARIABLE } from "./page-egress.ts";
import { createPrivacyPreferences } from "./privacy-preferences.ts";
import { SAMPLE_AGREEMENT_NAME } from "./sample-agreement.ts";
import { createSandboxPreferences } from "./sandbox-preferences.ts";
import { tellPages } from "./service-events.ts";
import { SessionsRunner } from "./sessions-runner.ts";
import { createShellServerTransport } from "./shell-server-transport.ts";
import { createSkillsService } from "./skills.ts";
import { TavriAuthService } from "./tavri-auth-service.ts";
import { VudApiKeyService } from "./vud-api-key-service.ts";
import { createDesktopApi } from "./wiring.ts";
import { createWorkerFactory, type LiveCaller } from "./worker-factory.ts";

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
