import type { AgentManager } from "@kyr/agent-runtime/tasks/agent-manager.ts";
import type { TavriEndpointSettings } from "@kyr/desktop-protocol/records.ts";
import type { DeveloperSettingsStatus } from "@kyr/desktop-protocol/results.ts";
import type { ShellWindow } from "@kyr/shell/window.ts";
import type { TavriAuthService } from "../account/tavri-auth-service.ts";
import {
  type DeveloperSettingsStore,
  parseServerSettings,
} from "../settings/developer-settings.ts";
import type { ViewerPool } from "../window/viewer-pool.ts";

/** Everything that depends on which cloud server is in use. */
export interface ServerSwitchServices {
  developerSettings: DeveloperSettingsStore;
  auth: Pick<TavriAuthService, "changeServer">;
  agentManager: Pick<AgentManager, "listAgents">;
  viewerPool: Pick<ViewerPool, "attach" | "dispose">;
  mainWindow(): ShellWindow | undefined;
  /** Lets pages reach this server in place of the one before. */
  movePageEgress(cloudServerUrl: string): Promise<void>;
  installViewerHandshakeRules(): void;
}

/** Points the app at another cloud server, while nobody is signed in or signing in. */
export function createServerSwitch(
  deps: ServerSwitchServices & { closeAgent(agentId: string): Promise<unknown> },
) {
  const { developerSettings, viewerPool } = deps;

  function attachViewers(): void {
    const window = deps.mainWindow();
    if (window) viewerPool.attach(window);
  }

  async function moveTo(settings: TavriEndpointSettings, previousUrl: string): Promise<void> {
    for (const { id, status } of await deps.agentManager.listAgents()) {
      if (status === "running") await deps.closeAgent(id);
    }
    // The views go first, so that none keeps a connection to the previous server.
    viewerPool.dispose();
    try {
      await deps.movePageEgress(settings.tavriApiBaseUrl);
      developerSettings.save(settings);
    } catch (error) {
      await deps.movePageEgress(previousUrl);
      attachViewers();
      throw error;
    }
    deps.installViewerHandshakeRules();
    attachViewers();
  }

  return {
    /** After a failure the app is still on the previous server, though its jobs may have been closed. */
    async save(value: unknown): Promise<DeveloperSettingsStatus> {
      const settings = parseServerSettings(value);
      await deps.auth.changeServer(async () => {
        const activeUrl = developerSettings.current().active.tavriApiBaseUrl;
        if (settings.tavriApiBaseUrl === activeUrl) developerSettings.save(settings);
        else await moveTo(settings, activeUrl);
        return developerSettings.credentialsPath;
      });
      return developerSettings.current();
    },
  };
}
