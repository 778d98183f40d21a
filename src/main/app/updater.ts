import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import type { UpdateCheckResult } from "@kyr/desktop-protocol/results.ts";
import type { AppUpdater } from "@kyr/updater/app-updater.ts";
import type { Installer } from "@kyr/updater/installer.ts";

const LAUNCH_CHECK_DELAY_MS = 10_000;
const RECURRING_CHECK_INTERVAL_MS = 5 * 60 * 60 * 1000;

/** Schedules update checks and announces an update that is ready. */
export interface UpdaterController {
  /** Checks after ten seconds, and every five hours. */
  start(): void;
  /** Callers share a check that is under way. Never rejects. */
  checkForUpdates(): Promise<UpdateCheckResult>;
  /** Returns at once, then quits. Throws when no update is ready. */
  quitAndInstall(): void;
  /** The update that the installer has accepted. */
  getDownloadedUpdate(): { version: string } | null;
}

export interface UpdaterControllerOptions {
  broadcast(event: DesktopEvent): void;
  nativeUpdater: Pick<Installer, "on">;
  /** Not called when updates are disabled. */
  createUpdater(): AppUpdater;
  /** Default: true. */
  enabled?: boolean;
}

const UP_TO_DATE: UpdateCheckResult = { status: "up-to-date", version: null };

const DISABLED_CONTROLLER: UpdaterController = {
  start() {},
  checkForUpdates: async () => UP_TO_DATE,
  quitAndInstall() {
    throw new Error("updates are disabled in this build");
  },
  getDownloadedUpdate: () => null,
};

/** Creates the app's one updater controller. */
export function createUpdaterController(options: UpdaterControllerOptions): UpdaterController {
  if (options.enabled === false) return DISABLED_CONTROLLER;
  const updater = options.createUpdater();
  updater.logger = console;
  updater.autoDownload = true;
  updater.autoInstallOnAppQuit = true;
  updater.disableDifferentialDownload = true;
  updater.on("error", (error) => console.error("[updater] check or download failed", error));
  const getDownloadedUpdate = followDownloads(updater, options);

  let pendingCheck: Promise<UpdateCheckResult> | undefined;

  function checkForUpdates(): Promise<UpdateCheckResult> {
    pendingCheck ??= check(updater).finally(() => {
      pendingCheck = undefined;
    });
    return pendingCheck;
  }

  return {
    checkForUpdates,
    getDownloadedUpdate,
    start() {
      setTimeout(checkForUpdates, LAUNCH_CHECK_DELAY_MS);
      setInterval(checkForUpdates, RECURRING_CHECK_INTERVAL_MS);
    },
    quitAndInstall() {
      if (!getDownloadedUpdate()) throw new Error("no update is ready to install");
      // The checks go on, because the person can still call the quit off.
      setImmediate(() => updater.quitAndInstall());
    },
  };
}

/** An update is ready once the updater has named its version and the installer has accepted it. */
function followDownloads(updater: AppUpdater, options: UpdaterControllerOptions) {
  let archiveVersion: string | null = null;
  let downloaded: { version: string } | null = null;
  updater.on("update-downloaded", ({ version }) => {
    archiveVersion = version;
  });
  options.nativeUpdater.on("update-downloaded", () => {
    if (archiveVersion === null) {
      console.error(
        "[updater] the native installer accepted an update that the updater never reported downloading",
      );
      return;
    }
    downloaded = { version: archiveVersion };
    options.broadcast({ type: "update-downloaded", version: archiveVersion });
  });
  return () => downloaded;
}

async function check(updater: AppUpdater): Promise<UpdateCheckResult> {
  try {
    const result = await updater.checkForUpdates();
    if (!result?.isUpdateAvailable) return UP_TO_DATE;
    return { status: "available", version: result.updateInfo.version };
  } catch (error) {
    console.error("[updater] checkForUpdates failed", error);
    return { status: "failed", version: null };
  }
}
