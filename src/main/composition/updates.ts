/*
 * Makes one Installer and shares it between the controller, as its native updater, and the
 * TessaryUpdater that the controller can create.
 */
import { Installer } from "@kyr/updater/installer.ts";
import { MAIN_ENTRY } from "../app/app-files.ts";
import { assertLoopbackOrigin, TessaryUpdater } from "../app/update-feed.ts";
import { createUpdaterController } from "../app/updater.ts";
import type { Base } from "./base.ts";

/** The updater: on in an installed build, and in a working copy with a development feed. */
export function composeUpdates({ shell: { app }, env, broadcast }: Base) {
  const developmentFeed = env.KYR_UPDATE_FEED_URL;
  // Comes before anything is built, so an address that fails the check stops the composition.
  if (developmentFeed !== undefined) assertLoopbackOrigin(developmentFeed);
  const installer = new Installer({ folder: app.resourcesFolder, entry: MAIN_ENTRY });
  return {
    updater: createUpdaterController({
      broadcast,
      nativeUpdater: installer,
      enabled: app.isPackaged || developmentFeed !== undefined,
      // A factory, so building the updater is left to the controller.
      createUpdater: () => new TessaryUpdater(app, installer, developmentFeed),
    }),
  };
}
