import { SERVICE_ADDRESSES } from "@kyr/agent-protocol/service-addresses.ts";
import type { AgentManager } from "@kyr/agent-runtime/tasks/agent-manager.ts";
import type { DesktopApp } from "@kyr/shell/app.ts";
import type { ShellWindow } from "@kyr/shell/window.ts";
import type { TavriAuthService } from "../account/tavri-auth-service.ts";
import type { DeveloperSettingsStore } from "../settings/developer-settings.ts";
import type { ViewerPool } from "../window/viewer-pool.ts";

/** Everything that has to learn where the services of this machine are now. */
export interface MovingServices {
  /** The process's own, from which every part takes the addresses, and which new processes inherit. */
  env: NodeJS.ProcessEnv;
  developerSettings: Pick<DeveloperSettingsStore, "follow" | "credentialsPath">;
  auth: Pick<TavriAuthService, "followServer" | "onStatusChanged">;
  agentManager: Pick<AgentManager, "renewProcesses">;
  viewerPool: Pick<ViewerPool, "attach">;
  mainWindow(): ShellWindow | undefined;
  /** Lets pages reach this server in place of the one before. */
  movePageEgress(cloudServerUrl: string): Promise<void>;
  installViewerHandshakeRules(): void;
}

/**
 * Follows the services of this machine when the launcher had to start them at another address. Jobs go
 * on with what they are doing, and the person signs in again.
 */
export function followMovedServices(app: Pick<DesktopApp, "on">, services: MovingServices): void {
  const { env, developerSettings, auth, agentManager } = services;

  async function follow(changed: Readonly<Record<string, string>>): Promise<void> {
    const before = SERVICE_ADDRESSES.cloudApi;
    Object.assign(env, changed);
    const now = SERVICE_ADDRESSES.cloudApi;
    agentManager.renewProcesses();
    // The person may have chosen another server.
    if (!developerSettings.follow(before, now)) return;
    console.error(`[main] the cloud services have moved to ${now}`);
    await services.movePageEgress(now);
    services.installViewerHandshakeRules();
    auth.followServer(developerSettings.credentialsPath);
    loadPagesAtSignIn();
  }

  /** Pages keep the addresses that they were loaded with. At a sign-in, nothing is open in them. */
  function loadPagesAtSignIn(): void {
    const stop = auth.onStatusChanged(({ signedIn }) => {
      const window = services.mainWindow();
      if (!signedIn || !window) return;
      stop();
      window.page.reload();
      services.viewerPool.attach(window);
    });
  }

  app.on("settings-changed", (changed) => {
    follow(changed).catch((error) => {
      console.error("[main] the moved cloud services could not be followed", error);
    });
  });
}
