import { TIMED_OUT, valueWithin } from "@kyr/node-kit/within-time.ts";
import type { ShellWindow } from "@kyr/shell/window.ts";
import { createDocumentReader } from "./api/document-reader.ts";
import { isHeadlessHost } from "./app/environment.ts";
import { type FatalPath, WindowCrashError } from "./app/fatal.ts";
import { CANVAS_SCHEME_PRIVILEGE, installCanvasProtocol } from "./canvas/canvas-protocol.ts";
import type { CompositionParts } from "./composition/base.ts";
import { composeServices } from "./composition.ts";
import { withRejectionOrigin } from "./diagnostics/rejection-origin.ts";
import { APP_SCHEME_PRIVILEGE, installAppProtocol } from "./pages/app-protocol.ts";
import { installPageEgressFloor } from "./pages/page-egress.ts";
import { installSdkHosts } from "./pages/sdk-hosts.ts";
import { appMenuTemplate } from "./window/app-menu.ts";
import { recoverFromCrashes } from "./window/crash-recovery.ts";
import { firstScreenDrawn } from "./window/first-screen.ts";
import { createWindow } from "./window/main-window.ts";
import { THUMBNAIL_SCHEME_PRIVILEGE } from "./window/thumbnail-page.ts";
import { outsideDocumentPath } from "./workspaces/external-links.ts";

export interface AppParts extends Omit<CompositionParts, "mainWindow"> {
  fatal: FatalPath;
}

/** How long closing waits for the last words that were typed in its pages, which may hang. */
const LAST_WORDS_MS = 3000;

/** How long closing then waits for documents that are still loading, and get what was typed for them. */
const LAST_DOCUMENTS_MS = 15_000;

type Services = ReturnType<typeof composeServices>;

/**
 * Builds the services, and opens the main window when the shell is ready. Returns the function that
 * saves or keeps unsaved edits before the app ends at once.
 */
export function startApp({ fatal, ...parts }: AppParts): () => Promise<unknown> {
  const { shell, env } = parts;
  const { app } = shell;
  shell.registerSchemes([
    CANVAS_SCHEME_PRIVILEGE,
    APP_SCHEME_PRIVILEGE,
    THUMBNAIL_SCHEME_PRIVILEGE,
  ]);
  let mainWindow: ShellWindow | undefined;
  const services = composeServices({ ...parts, mainWindow: () => mainWindow });

  function openMainWindow(): void {
    const { transport, appRendererUrl: rendererUrl } = services;
    mainWindow = createWindow({ ...parts, transport, rendererUrl, fatal });
    connectMainWindow(mainWindow, services, fatal);
    mainWindow.on("closed", () => {
      mainWindow = undefined;
      services.chatOverlay.destroy();
    });
  }

  async function start(): Promise<void> {
    await preparePages(parts, services);
    const hostStarted = services.startLiveHost();
    if (isHeadlessHost(env)) {
      await hostStarted;
      const socket = services.liveDocumentSocket();
      if (socket) console.log(`[main] headless document host ready — socket ${socket}`);
      return;
    }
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
    services.agentManager.disposeAll().catch((error) => {
      console.error("[main] before-quit teardown failed", error);
    });
    void services.tracer.close();
  });

  return () => services.settleEdits(false);
}

/** Sets the rules for all pages, the menu, and what the app's own addresses answer. */
async function preparePages(
  { shell, files }: Pick<AppParts, "shell" | "files">,
  services: Services,
): Promise<void> {
  const { app, session } = shell;
  const { appRendererUrl, developmentRendererUrl, broadcast, cloudServerUrl } = services;
  const { readDocumentFile } = createDocumentReader(services, {
    outsidePath: (root, subpath) =>
      outsideDocumentPath(services.fsBroker, services.outsideDocuments, root, subpath),
  });
  shell.setThemeSource("system");
  await installPageEgressFloor({
    app,
    session,
    appRendererUrl,
    developmentRendererUrl,
    cloudServerUrl: cloudServerUrl(),
  });
  await services.checkDocumentRuntime();
  shell.setApplicationMenu(
    appMenuTemplate({
      platform: process.platform,
      onSave: () => broadcast({ type: "save-requested" }),
      onOpenSettings: () => broadcast({ type: "settings-requested" }),
      onNewTask: () => broadcast({ type: "new-task-requested" }),
      onCloseTab() {
        const isInViewer = services.viewerPool.slot(0).page?.isFocused() ?? false;
        broadcast({ type: "app-action-requested", action: { kind: "close-tab", isInViewer } });
      },
      onCheckForUpdates: () => void services.updater.checkForUpdates(),
    }),
  );
  installAppProtocol({ session, folder: files.pageFolder, cloudServerUrl });
  installCanvasProtocol(session, services.canvasStore, async (root, name) => {
    const { bytes } = await readDocumentFile(root, name);
    return bytes;
  });
  installSdkHosts(session, files.sdkFolder);
  services.installViewerHandshakeRules();
}

/** Gives the window its views, and sees to its crashes and to unsaved edits. */
function connectMainWindow(window: ShellWindow, services: Services, fatal: FatalPath): void {
  const { page } = window;
  const drawn = firstScreenDrawn(page);
  services.attachViewers(window, drawn);
  services.chatOverlay.attach(window, drawn);
  services.followMainPage(page);
  const endWithWindow = (reason: string) =>
    void fatal("window crash", new WindowCrashError(reason));
  window.on("crashed", ({ reason }) => endWithWindow(reason));
  recoverFromCrashes(page, {
    async load() {
      // The viewers have processes of their own, and the new page will release them.
      await services.settleEdits(false);
      await withRejectionOrigin(page.loadUrl(services.appRendererUrl), "main-window.loadURL");
    },
    giveUp: () => endWithWindow("The window keeps crashing."),
  });
  window.beforeClose(async () => {
    // A page's script would wait until it has loaded; that of its frame doesn't.
    const answers = [page, services.chatOverlay.page].map((each) =>
      each?.frames()[0]?.runScript("globalThis.__kyrHandOverWords?.()"),
    );
    const handedOver = await valueWithin(Promise.allSettled(answers), LAST_WORDS_MS);
    if (handedOver === TIMED_OUT) return "leave";
    // What was typed for a document that is still loading is saved in it.
    const typed = page.frames()[0]?.runScript("globalThis.__kyrDocumentKeyboard?.untilTyped()");
    await valueWithin(Promise.resolve(typed), LAST_DOCUMENTS_MS);
    return "leave";
  });
  window.beforeClose(services.settleEdits);
}
