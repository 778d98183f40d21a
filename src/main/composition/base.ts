import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import type { AppInfo } from "@kyr/desktop-protocol/results.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import type { DesktopShell } from "@kyr/shell/desktop-shell.ts";
import type { ShellWindow } from "@kyr/shell/window.ts";
import type { AppFiles } from "../app/app-files.ts";
import type { PrivacyPreferencesStore } from "../settings/privacy-preferences.ts";
import type { SandboxPreferencesStore } from "../settings/sandbox-preferences.ts";

/** What the entry hands to the composition root. */
export interface CompositionParts {
  shell: DesktopShell;
  /** The process's own: the cloud server in use is written into it, for harnesses to inherit. */
  env: NodeJS.ProcessEnv;
  files: AppFiles;
  privacy: PrivacyPreferencesStore;
  sandbox: SandboxPreferencesStore;
  /** An earlier app's data folder that was left in place, because this app has data too. */
  strandedUserData: string | null;
  mainWindow: () => ShellWindow | undefined;
}

export type Base = ReturnType<typeof composeBase>;

/** What nearly every service is built from: the shell, the preferences, the paths, the broadcast. */
export function composeBase(parts: CompositionParts, broadcast: (event: DesktopEvent) => void) {
  const { app, system } = parts.shell;
  const harnessPaths = resolveHarnessPaths(parts.env);
  const appInfo = describeApp(app, harnessPaths.root);
  return {
    ...parts,
    /** Sends a desktop event to every page. */
    broadcast,
    openBrowser: (url: string) => system.openExternal(url),
    /** Waits one turn, so that the call that asked for it is answered. No before-quit step runs. */
    relaunchApp(): void {
      setImmediate(() => {
        app.relaunch();
        app.exit(0);
      });
    },
    harnessPaths,
    appInfo,
    /** The same with the browser's version, which takes a moment to find out. */
    async fullAppInfo(): Promise<AppInfo> {
      return { ...appInfo, chromiumVersion: await app.versions.browser() };
    },
  };
}

/** What the app knows of itself without running the browser. */
function describeApp(
  app: DesktopShell["app"],
  harnessHome: string,
): Omit<AppInfo, "chromiumVersion"> {
  const { versions } = app;
  return {
    name: app.name,
    version: app.version,
    packaged: app.isPackaged,
    platform: process.platform,
    arch: process.arch,
    osVersion: versions.system,
    shellVersion: versions.shell,
    runtimeVersion: versions.runtime,
    harnessHome,
  };
}
