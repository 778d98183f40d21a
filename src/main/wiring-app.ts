import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import type { AppInfo } from "@kyr/desktop-protocol/results.ts";

type AppMethods = Pick<DesktopApi, "getAppInfo">;

/** The desktop methods about the app itself. */
export function createAppMethods({ appInfo }: { appInfo: AppInfo }): AppMethods {
  return { getAppInfo: async () => appInfo };
}
