import { SERVICE_ADDRESSES } from "@kyr/agent-protocol/service-addresses.ts";
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import type { AppInfo } from "@kyr/desktop-protocol/results.ts";
import { createDesktopServer } from "@kyr/desktop-protocol/server.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import type { DesktopShell } from "@kyr/shell/desktop-shell.ts";
import type { ShellWindow } from "@kyr/shell/window.ts";
import { APP_PAGE_URL } from "./app-protocol.ts";
import type { Environment } from "./environment.ts";
import { DEVELOPMENT_RENDERER_VARIABLE } from "./page-egress.ts";
import { createShellServerTransport } from "./shell-server-transport.ts";
import { createAppMethods } from "./wiring-app.ts";

export interface CompositionParts {
  shell: DesktopShell;
  env: Environment;
  mainWindow: () => ShellWindow | undefined;
}

/**
 * Builds every service of the main process, in this order and in one go, and connects them. Nothing
 * here waits, so that no event of the system meets a half-built app.
 */
export function composeServices({ shell, env, mainWindow }: CompositionParts) {
  const { app, messages } = shell;
  const harnessPaths = resolveHarnessPaths(env);
  const appInfo = describeApp(app, harnessPaths.root);
  const developmentRendererUrl =
    (!app.isPackaged && env[DEVELOPMENT_RENDERER_VARIABLE]) || undefined;

  const transport = createShellServerTransport({
    messages,
    canvasSender: () => mainWindow()?.page,
  });
  createDesktopServer({ ...createAppMethods({ appInfo }) }, transport);

  return {
    transport,
    /** The way of every desktop event to the pages. */
    broadcast: (event: DesktopEvent) => transport.publish(event),
    developmentRendererUrl,
    rendererUrl: developmentRendererUrl ?? APP_PAGE_URL,
    /** The cloud server in use. */
    cloudServerUrl: () => SERVICE_ADDRESSES.cloudApi,
  };
}

function describeApp(app: DesktopShell["app"], harnessHome: string): AppInfo {
  const { shell, browser, runtime, system } = app.versions;
  return {
    name: app.name,
    version: app.version,
    packaged: app.isPackaged,
    platform: process.platform,
    arch: process.arch,
    osVersion: system,
    shellVersion: shell,
    chromiumVersion: browser,
    runtimeVersion: runtime,
    harnessHome,
  };
}
