import { createDesktopShell } from "@kyr/shell/create-desktop-shell.ts";
import type { ShellWindow } from "@kyr/shell/window.ts";
import { installedFolderOf } from "@kyr/updater/installed-build.ts";
import packageFile from "../../package.json" with { type: "json" };
import { appFilesAround } from "./app/app-files.ts";
import { automationOf } from "./app/automation.ts";
import { isHeadlessHost } from "./app/environment.ts";
import { createFatalPath, endOnUnhandledFailures, WindowCrashError } from "./app/fatal.ts";
import { adoptUserPath, chooseUserDataFolder } from "./app/start-up.ts";
import { CANVAS_SCHEME_PRIVILEGE, installCanvasProtocol } from "./canvas/canvas-protocol.ts";
import { composeServices } from "./composition.ts";
import { withRejectionOrigin } from "./diagnostics/rejection-origin.ts";
import { captureFatalError, initSentry } from "./diagnostics/sentry.ts";
import { APP_SCHEME_PRIVILEGE, installAppProtocol } from "./pages/app-protocol.ts";
import { installPageEgressFloor } from "./pages/page-egress.ts";
import { installSdkHosts } from "./pages/sdk-hosts.ts";
import { createPrivacyPreferences } from "./settings/privacy-preferences.ts";
import { createSandboxPreferences } from "./settings/sandbox-preferences.ts";
import { appMenuTemplate } from "./window/app-menu.ts";
import { recoverFromCrashes } from "./window/crash-recovery.ts";
import { firstScreenDrawn } from "./window/first-screen.ts";
import { createWindow } from "./window/main-window.ts";
import { THUMBNAIL_SCHEME_PRIVILEGE } from "./window/thumbnail-page.ts";

/** The entry of the main process: everything starts here, in this order. */

const { env } = process;
const files = appFilesAround(import.meta.dirname);
const shell = createDesktopShell({
  name: "Tessary",
  version: packageFile.version,
  appFolder: files.appFolder,
  resourcesFolder: installedFolderOf(files.appFolder),
  automation: automationOf(env),
});
const { app, session } = shell;

const fatal = createFatalPath({ app, dialogs: shell.dialogs, env, report: captureFatalError });
endOnUnhandledFailures(fatal);

const strandedUserData = chooseUserDataFolder(app, env);
const privacy = createPrivacyPreferences(app.userDataFolder);
const sandbox = createSandboxPreferences(app.userDataFolder);
initSentry(() => privacy.current().sendErrorReports, app);
adoptUserPath(env);
shell.registerSchemes([CANVAS_SCHEME_PRIVILEGE, APP_SCHEME_PRIVILEGE, THUMBNAIL_SCHEME_PRIVILEGE]);

let mainWindow: ShellWindow | undefined;
const services = composeServices({
  shell,
  env,
  files,
  privacy,
  sandbox,
  strandedUserData,
  mainWindow: () => mainWindow,
});
const { transport, broadcast, agentManager, appRendererUrl, cloudServerUrl } = services;

async function start(): Promise<void> {
  shell.setThemeSource("system");
  await installPageEgressFloor({
    app,
    session,
    appRendererUrl,
    developmentRendererUrl: services.developmentRendererUrl,
    cloudServerUrl: cloudServerUrl(),
  });
  await services.checkDocumentRuntime();
  shell.setApplicationMenu(
    appMenuTemplate({
      platform: process.platform,
      onSave: () => broadcast({ type: "save-requested" }),
      onOpenSettings: () => broadcast({ type: "settings-requested" }),
      onNewTask: () => broadcast({ type: "new-task-requested" }),
      onCloseTab: () => broadcast({ type: "app-action-requested", action: { kind: "close-tab" } }),
      onCheckForUpdates: () => void services.updater.checkForUpdates(),
    }),
  );
  installAppProtocol({ session, folder: files.pageFolder, cloudServerUrl });
  installCanvasProtocol(session, services.canvasStore, (root, name) =>
    services.fsBroker.readFileBytes(root, name),
  );
  installSdkHosts(session, files.sdkFolder);
  services.installViewerHandshakeRules();
  const hostStarted = services.startLiveHost();
  if (isHeadlessHost(env)) {
    await hostStarted;
    const socket = services.liveDocumentSocket();
    if (socket) console.log(`[main] headless document host ready — socket ${socket}`);
    return;
  }

  const openMainWindow = () => {
    mainWindow = createWindow({ shell, files, transport, rendererUrl: appRendererUrl, env, fatal });
    const { page } = mainWindow;
    const drawn = firstScreenDrawn(page);
    services.attachViewers(mainWindow, drawn);
    services.chatOverlay.attach(mainWindow, drawn);
    services.followMainPage(page);
    const endWithWindow = (reason: string) =>
      void fatal("window crash", new WindowCrashError(reason));
    mainWindow.on("crashed", ({ reason }) => endWithWindow(reason));
    recoverFromCrashes(page, {
      load: () => withRejectionOrigin(page.loadUrl(appRendererUrl), "main-window.loadURL"),
      giveUp: () => endWithWindow("The window keeps crashing."),
    });
    mainWindow.beforeClose(services.settleEdits);
    mainWindow.on("closed", () => {
      mainWindow = undefined;
      services.chatOverlay.destroy();
    });
  };
  openMainWindow();
  app.on("activate", () => {
    if (app.windowCount() === 0) openMainWindow();
  });
  services.updater.start();
}

app
  .whenReady()
  .then(start)
  .catch((error) => fatal("startup", error));

// On macOS too: this shell has no Dock icon without a window, so nobody could open another.
app.on("window-all-closed", () => {
  if (!isHeadlessHost(env)) app.quit();
});

// The harness processes also end by themselves when this process is gone.
app.on("before-quit", () => {
  services.clearCanvasStorage();
  services.closeLiveHost();
  agentManager.disposeAll().catch((error) => {
    console.error("[main] before-quit teardown failed", error);
  });
  void services.tracer.close();
});
