/*
 * Runs the app's self-update from end to end: a staged 1.0.0 is launched as a separate process
 * against a local feed that offers 2.0.0, and is driven through its devtools port. The shared
 * starter publishes archive and manifest, launches the app and returns once a check has reported
 * 2.0.0 as available. The two tests differ in the checksum they pass to it. With the matching one
 * the update is followed through the restart into a second process; with a wrong one the installed
 * build has to stay as it was.
 */
import { once } from "node:events";
import { readdirSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { SERVICE_ADDRESS_SETTINGS } from "@kyr/agent-protocol/service-addresses.ts";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { startTestServices } from "@kyr/local-services/testing/services.ts";
import { updatesFolder } from "@kyr/local-services/updates/feed-routes.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { freePort } from "@kyr/test-kit/free-port.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { readBuildMarker } from "@kyr/updater/installed-build.ts";
import { checksumOf, manifestText } from "@kyr/updater/testing/builds.ts";
import { expect, onTestFinished, test } from "vitest";
import { archiveOf, stageInstalledApp } from "../testing/installed-app.ts";
import { clickToLeave, driveWindow, launchApp } from "../testing/running-app.ts";

declare const kyrIpc: DesktopClient;

const ARCHIVE_NAME = "2.0.0/Tessary-2.0.0-macos-arm64.zip";
const archive = await archiveOf(stageInstalledApp({ version: "2.0.0" }));

/** Starts an installed 1.0.0, whose feed offers 2.0.0 under this checksum. */
async function startWithUpdate(checksum: string) {
  const { origin, dataFolder } = await startTestServices();
  const feed = updatesFolder(dataFolder);
  putFile(join(feed, ARCHIVE_NAME), archive);
  writeFileSync(join(feed, "latest-mac.yml"), manifestText("2.0.0", ARCHIVE_NAME, checksum));

  const { folder, entry } = stageInstalledApp({ version: "1.0.0" });
  const [userData, port] = [temporaryFolder(), await freePort()];
  const settingsFile = join(userData, "developer-settings.json");
  // Differs from the built-in fallback address, so that the first test can tell at its end whether
  // the old settings were handed on.
  const server = "http://127.0.0.1:9";
  writeFileSync(settingsFile, JSON.stringify({ tavriApiBaseUrl: server, authServerUrl: server }));
  const env = { KYR_DEVTOOLS_PORT: String(port), TESSARY_UPDATE_FEED_URL: origin };
  const app = launchApp(userData, env, entry);
  let stderr = "";
  app.stderr!.on("data", (text) => {
    stderr += text;
  });
  /** A relaunched app is no child of the test; its socket tells its process id. */
  const runningIds = () =>
    readdirSync(userData).flatMap((name) => Number(/^live-doc-(\d+)/.exec(name)?.[1]) || []);
  // Goes by the ids in the socket names (`live-doc-4711` gives 4711) and not by `app`, which after
  // a restart is a process that has ended.
  onTestFinished(() => {
    for (const pid of runningIds()) process.kill(pid);
  });
  const { page } = await driveWindow(port);
  const check = await page.evaluate(() => kyrIpc.checkForUpdates());
  expect(check).toEqual({ status: "available", version: "2.0.0" });
  return { app, page, port, folder, runningIds, settingsFile, stderr: () => stderr };
}

test("an update is downloaded, verified and installed, and the new build starts", async () => {
  const { app, page, port, folder, runningIds, settingsFile } = await startWithUpdate(
    checksumOf(archive),
  );
  await page.getByText("Tessary 2.0.0 downloaded").waitFor({ timeout: 60_000 });
  expect(await page.evaluate(() => kyrIpc.getUpdateStatus())).toEqual({
    downloadedVersion: "2.0.0",
  });
  // Has to go before the restart. Otherwise the new process could read the file itself, and the
  // last check would say nothing about what was handed on.
  rmSync(settingsFile);
  // Listens before the click, because an exit that comes before the listener would be missed and
  // the wait would not end.
  const ended = once(app, "exit");
  await clickToLeave(page.getByRole("button", { name: "Restart now" }));
  expect(await ended).toEqual([0, null]);
  // The update leaves nothing beside the app's own folder, such as an unpacked archive or the old
  // build.
  expect(readdirSync(dirname(folder))).toEqual(["Tessary"]);

  await eventually(() => expect(runningIds()).toEqual([expect.not.toBeOneOf([app.pid])]));
  const next = await driveWindow(port);
  const info = await next.page.evaluate(() => kyrIpc.getAppInfo());
  expect(info).toMatchObject({ version: "2.0.0", packaged: true });
  expect(await next.page.evaluate(() => kyrIpc.checkForUpdates())).toHaveProperty(
    "status",
    "up-to-date",
  );
  // The settings that were in use before are gone, and the old process must not hand them on.
  const { active } = await next.page.evaluate(() => kyrIpc.getDeveloperSettings());
  expect(active.tavriApiBaseUrl).toBe(SERVICE_ADDRESS_SETTINGS.cloudApi.fallback);
});

test("an update with a wrong checksum is not", async () => {
  const { app, page, folder, stderr } = await startWithUpdate(checksumOf(Buffer.of(0)));
  await eventually(() => expect(stderr()).toContain("[updater] check or download failed"));
  await expect(page.evaluate(() => kyrIpc.installUpdate())).rejects.toThrow("no update is ready");
  app.kill();
  // The build is looked at only after the process has ended, so that an installation on quitting
  // would show as well.
  await once(app, "exit");
  expect(readBuildMarker(folder)?.version).toBe("1.0.0");
  expect(readdirSync(dirname(folder))).toEqual(["Tessary"]);
});
