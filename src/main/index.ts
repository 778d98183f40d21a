/*
 * Builds the shell, arms the handling of fatal failures, then settles the user data folder and the
 * preferences before a window is prepared. `startApp` receives the results of these steps as one
 * object. What it returns replaces `secureWork`, through which the fatal path reaches the running
 * app.
 */
import { adoptSystemProxy } from "@kyr/node-kit/system-proxy.ts";
import { createDesktopShell } from "@kyr/shell/create-desktop-shell.ts";
import { installedFolderOf } from "@kyr/updater/installed-build.ts";
import packageFile from "../../package.json" with { type: "json" };
import { appFilesAround } from "./app/app-files.ts";
import { automationOf } from "./app/automation.ts";
import { isHeadlessHost } from "./app/environment.ts";
import { createFatalPath, endOnUnhandledFailures } from "./app/fatal.ts";
import { adoptUserPath, chooseUserDataFolder, closeFoldersToOthers } from "./app/start-up.ts";
import { captureFatalError, initSentry } from "./diagnostics/sentry.ts";
import { createPrivacyPreferences } from "./settings/privacy-preferences.ts";
import { createSandboxPreferences } from "./settings/sandbox-preferences.ts";
import { mainWindowFrame } from "./window/main-window.ts";

/**
 * The entry of the main process: everything starts here, in this order. The browser takes longest, so
 * it starts before the app's services are even loaded.
 */

const { env } = process;
const files = appFilesAround(import.meta.dirname);
const shell = createDesktopShell({
  name: "Tessary",
  version: packageFile.version,
  appFolder: files.appFolder,
  resourcesFolder: installedFolderOf(files.appFolder),
  automation: automationOf(env),
});
const { app } = shell;

let secureWork = async (): Promise<unknown> => undefined;
const fatal = createFatalPath({
  app,
  dialogs: shell.dialogs,
  env,
  report: captureFatalError,
  // Looks the variable up at call time. Passed directly, the placeholder would stay in use after
  // the last line has replaced it.
  secureWork: () => secureWork(),
});
endOnUnhandledFailures(fatal);

const strandedUserData = chooseUserDataFolder(app, env);
closeFoldersToOthers(app, env);
/**
 * `app.userDataFolder` is read here, so the folder has to be chosen before.
 */
const privacy = createPrivacyPreferences(app.userDataFolder);
const sandbox = createSandboxPreferences(app.userDataFolder);
initSentry(() => privacy.current().sendErrorReports, app);
adoptUserPath(env);
adoptSystemProxy();
if (!isHeadlessHost(env)) await shell.prepareWindow(mainWindowFrame({ shell, files, env }));

/**
 * A static import would be evaluated before the first statement of this module, and so before
 * failures are handled.
 */
const { startApp } = await import("./start-app.ts");
secureWork = startApp({ shell, env, files, privacy, sandbox, strandedUserData, fatal });
