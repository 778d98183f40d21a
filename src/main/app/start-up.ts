import { chmodSync, mkdirSync } from "node:fs";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import type { DesktopApp } from "@kyr/shell/app.ts";
import { userDataOverride } from "./environment.ts";
import { FatalStageError } from "./fatal.ts";
import {
  isDefaultUserDataLocation,
  LEGACY_USER_DATA_NAMES,
  migrateFromLegacyNames,
} from "./user-data-migration.ts";
import { applyUserPath, spawnShell } from "./user-path.ts";

/** The steps of the start that come before any service. Each fails under its own stage name. */

/**
 * Chooses the user-data folder, taking over an earlier app's if there is one. Returns the earlier
 * folder when both hold data. It must run before the shell is ready and writes into the folder.
 */
export function chooseUserDataFolder(app: DesktopApp, env: Environment): string | null {
  const override = userDataOverride(env);
  if (override !== undefined) {
    app.userDataFolder = override;
    return null;
  }
  const { applicationDataFolder: appData, name: appName, userDataFolder: userData } = app;
  if (!isDefaultUserDataLocation({ appData, appName, userData })) return null;
  return inStage("userData migration", () => adoptLegacyData(appData, userData));
}

function adoptLegacyData(appData: string, to: string): string | null {
  const names = LEGACY_USER_DATA_NAMES;
  const { status, from, warnings } = migrateFromLegacyNames({ appData, names, to });
  if (status === "legacy-in-use") {
    throw new Error(
      `${from} is in use by an app that is still open — Lorrel, if you have it running. Quit it, then open Tessary again, and your data moves across on that launch.`,
    );
  }
  if (status === "moved") console.log(`[main] moved application data from ${from} to ${to}`);
  if (status === "kept-both")
    console.warn(`[main] ${from} still holds data; this app is using ${to}`);
  for (const warning of warnings) console.warn(`[main] userData migration: ${warning}`);
  return status === "kept-both" ? from : null;
}

/** Closes the folders of the app to other users: they hold copies and texts of the person's documents. */
export function closeFoldersToOthers(app: DesktopApp, env: Environment): void {
  for (const folder of [app.userDataFolder, resolveHarnessPaths(env).root]) {
    try {
      mkdirSync(folder, { recursive: true });
      chmodSync(folder, 0o700);
    } catch (error) {
      // Some network file systems have no permissions.
      console.warn(`[main] ${folder} may be open to other users: ${describeError(error)}`);
    }
  }
}

/** Gives this process, and so its children, the PATH of the person's login shell. */
export function adoptUserPath(env: NodeJS.ProcessEnv): void {
  if (env.KYR_SKIP_USER_PATH_RESOLUTION === "1") return;
  inStage("user PATH resolution", () =>
    applyUserPath({ env, platform: process.platform, runShell: spawnShell }),
  );
}

function inStage<Result>(stage: string, step: () => Result): Result {
  try {
    return step();
  } catch (error) {
    throw new FatalStageError(stage, error);
  }
}
