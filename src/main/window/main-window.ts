/*
 * Creates the main window and the views that lie in it, and starts loading the window's page. The
 * window and the chat overlay share one bridge script and are bound to the transport, while
 * document views get another bridge and are not bound here. `createOverlayView` notes its view for
 * the window, and `createViewerPageView` looks it up to keep the overlay above the documents.
 * Environment variables switch on a screenshot and a canvas check, which both wait for the page's
 * `loaded` event.
 */
import { writeFile } from "node:fs/promises";
import { setTimeout as pause } from "node:timers/promises";
import type { Environment } from "@kyr/node-kit/environment.ts";
import type { DesktopShell } from "@kyr/shell/desktop-shell.ts";
import type { ShellPage } from "@kyr/shell/page.ts";
import type { EmbeddedView, PageSettings, ShellWindow, WindowFrame } from "@kyr/shell/window.ts";
import type { AppFiles } from "../app/app-files.ts";
import { windowsStayInactive } from "../app/environment.ts";
import type { FatalPath } from "../app/fatal.ts";
import { withRejectionOrigin } from "../diagnostics/rejection-origin.ts";
import type { ShellServerTransport } from "../pages/shell-server-transport.ts";
import { checkCanvasOnceLoaded } from "./debug-canvas.ts";

/** What every page of the app is made with. */
export interface PageParts {
  shell: DesktopShell;
  files: AppFiles;
  transport: Pick<ShellServerTransport, "bindPeer">;
}

export interface MainWindowParts extends PageParts {
  /** The page to show. */
  rendererUrl: string;
  env: Environment;
  /**
   * Receives the error when the debug screenshot can't be taken or written.
   */
  fatal: FatalPath;
}

/** What the system shows of the main window. */
export function mainWindowFrame({
  shell,
  files,
  env,
}: Pick<MainWindowParts, "shell" | "files" | "env">): WindowFrame {
  return {
    width: 1440,
    height: 900,
    title: shell.app.name,
    iconPath: files.icon,
    inactive: windowsStayInactive(env),
  };
}

/** Opens the main window on the app's page. */
export function createWindow(parts: MainWindowParts): ShellWindow {
  const { shell, files, transport, rendererUrl, env, fatal } = parts;
  const window = shell.createWindow({
    ...mainWindowFrame(parts),
    page: pageSettings(parts, files.mainBridge),
  });
  const { page } = window;
  // The binding and all listeners come before `loadUrl`, or an early message, failure or `loaded`
  // event could go unheard.
  transport.bindPeer(page);
  relayTrouble(page);
  if (env.KYR_DEBUG_SCREENSHOT)
    captureOnceLoaded(window, shell, env.KYR_DEBUG_SCREENSHOT, env, fatal);
  if (env.KYR_DEBUG_CANVAS === "1") checkCanvasOnceLoaded(page);
  // Not awaited: the caller gets the window while its page is still loading.
  void withRejectionOrigin(page.loadUrl(rendererUrl), "main-window.loadURL");
  return window;
}

/**
 * The latest overlay of each window. The weak keys let a window that is gone be collected along
 * with its entry.
 */
const overlayViews = new WeakMap<ShellWindow, EmbeddedView>();

/** The view of the chat overlay: the app's page again, above everything else in the window. */
export function createOverlayView(parts: PageParts, window: ShellWindow): EmbeddedView {
  const settings = { ...pageSettings(parts, parts.files.mainBridge), name: "Chat" };
  const view = window.addView(settings, "on-top");
  parts.transport.bindPeer(view.page);
  overlayViews.set(window, view);
  return view;
}

/** A view that shows documents, below the chat overlay. It receives no events. */
export function createViewerPageView(
  parts: PageParts,
  window: ShellWindow,
  placement: "on-top" | "underneath",
): EmbeddedView {
  const settings = {
    ...pageSettings(parts, parts.files.viewerBridge),
    name: "Document",
    savesDownloads: true,
    // Agents run scripts in open documents.
    runsForeignScripts: true,
  };
  const view = window.addView(settings, placement);
  // A new view placed on top would cover the chat, so the overlay is raised again. The entry stays
  // after the overlay has been closed, hence the check before the page's view is moved.
  const overlay = overlayViews.get(window);
  if (overlay && !overlay.page.isDestroyed()) overlay.moveToTop();
  return view;
}

function pageSettings({ shell }: PageParts, bridgeScript: string): PageSettings {
  // Developer tools are there only while the app runs unpackaged.
  return { bridgeScript, devTools: !shell.app.isPackaged };
}

/** Writes the page's warnings, errors and failed loads to standard error. */
function relayTrouble(page: ShellPage): void {
  page.on("console-message", ({ level, text, source, line }) => {
    // Messages below level 2 are dropped.
    if (level < 2) return;
    const place = [source, line].filter((part) => part !== undefined).join(":");
    console.error(`[renderer] ${text}${place && ` (${place})`}`);
  });
  page.on("load-failed", ({ isMainFrame, code, description, url }) => {
    console.error(
      `[renderer] did-fail-load main=${isMainFrame} code=${code} ${description} ${url}`,
    );
  });
}

function captureOnceLoaded(
  window: ShellWindow,
  { app }: DesktopShell,
  path: string,
  env: Environment,
  fatal: FatalPath,
): void {
  // Unset means 1500 ms. Text that is no number, such as `abc`, becomes NaN and then 0, so the
  // capture follows without a delay.
  const delay = Number(env.KYR_DEBUG_SCREENSHOT_DELAY_MS ?? 1500) || 0;
  const stopListening = window.page.on("loaded", async () => {
    // Only the first load is captured, so a reload doesn't write the file again.
    stopListening();
    try {
      await pause(delay);
      const image = await window.capture();
      await writeFile(path, image.png);
      console.error(`[main] debug screenshot written to ${path}`);
    } catch (error) {
      // Returning here keeps a failed capture from reaching the exit with code 0 below.
      return fatal("debug screenshot", error);
    }
    if (env.KYR_DEBUG_SCREENSHOT_EXIT === "1") app.exit(0);
  });
}
