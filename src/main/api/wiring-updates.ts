import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import type { UpdaterController } from "../app/updater.ts";

/** What the methods about updates need. */
export interface UpdateServices {
  updater: UpdaterController;
}

type UpdateMethods = Pick<DesktopApi, "checkForUpdates" | "getUpdateStatus" | "installUpdate">;

/** The desktop methods that check for an update and install it. */
export function createUpdateMethods({ updater }: UpdateServices): UpdateMethods {
  return {
    checkForUpdates: () => updater.checkForUpdates(),
    getUpdateStatus: async () => ({
      downloadedVersion: updater.getDownloadedUpdate()?.version ?? null,
    }),
    installUpdate: async () => updater.quitAndInstall(),
  };
}
