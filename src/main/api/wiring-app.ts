import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import type { DesktopServices } from "./wiring-context.ts";

type AppMethods = Pick<DesktopApi, "getAppInfo" | "getDeveloperSettings">;

/** The desktop methods about the app itself. */
export function createAppMethods({ appInfo, developerSettings }: DesktopServices): AppMethods {
  return {
    getAppInfo: async () => appInfo,
    getDeveloperSettings: async () => developerSettings.current(),
  };
}
