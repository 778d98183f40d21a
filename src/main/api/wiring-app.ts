import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import type { AppInfo } from "@kyr/desktop-protocol/results.ts";
import type { DeveloperSettingsStore } from "../settings/developer-settings.ts";

/** What the methods about the app need. */
export interface AppServices {
  appInfo: AppInfo;
  developerSettings: Pick<DeveloperSettingsStore, "current">;
}

type AppMethods = Pick<DesktopApi, "getAppInfo" | "getDeveloperSettings">;

/** The desktop methods about the app itself. */
export function createAppMethods({ appInfo, developerSettings }: AppServices): AppMethods {
  return {
    getAppInfo: async () => appInfo,
    getDeveloperSettings: async () => developerSettings.current(),
  };
}
