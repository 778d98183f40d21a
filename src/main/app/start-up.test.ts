/*
 * Checks the permissions on real folders, one that does not exist yet and one that is already
 * there.
 */
import { chmodSync, statSync } from "node:fs";
import { join } from "node:path";
import type { DesktopApp } from "@kyr/shell/app.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { closeFoldersToOthers } from "./start-up.ts";

test("the app's folders are closed to other users, also those that an earlier version left open", () => {
  const [userDataFolder, harnessHome] = [join(temporaryFolder(), "new"), temporaryFolder()];
  // Creating a folder that exists leaves its mode alone, so only the explicit chmod can turn 755
  // into 700.
  chmodSync(harnessHome, 0o755);
  closeFoldersToOthers({ userDataFolder } as DesktopApp, { VELTRANE_HARNESS_HOME: harnessHome });
  for (const folder of [userDataFolder, harnessHome])
    expect(statSync(folder).mode & 0o777).toBe(0o700);
});
