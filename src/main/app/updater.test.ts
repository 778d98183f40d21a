/*
 * Runs the controller, the updater, the feed provider and an installer together against a local
 * HTTP server. `appWith` wires one such app for a test and returns its spies along with the list
 * of requested paths, so that a test can compare the controller's answers with what was fetched
 * and broadcast. A check can resolve before its download ends, so tests of the download wait for a
 * spy with `eventually` before they assert. The console spies belong to the whole module and are
 * cleared between tests.
 */
import { mkdirSync, rmSync } from "node:fs";
import type { ServerResponse } from "node:http";
import { dirname, join } from "node:path";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { startTestServer } from "@kyr/test-kit/local-server.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { Installer } from "@kyr/updater/installer.ts";
import { checksumOf, manifestText, smallBuild } from "@kyr/updater/testing/builds.ts";
import { afterEach, expect, test, vi } from "vitest";
import { assertLoopbackOrigin, MANIFEST_KEY, TessaryUpdater } from "./update-feed.ts";
import { createUpdaterController } from "./updater.ts";

const stderr = vi.spyOn(console, "error").mockImplementation(() => {});
vi.spyOn(console, "info").mockImplementation(() => {});
afterEach(() => {
  // Clearing drops the recorded calls but keeps the silent implementation. Without it, a test that
  // waits for an error to be logged would pass at once on one from an earlier test.
  stderr.mockClear();
  vi.useRealTimers();
});

/**
 * Relative to the channel's prefix. The provider's pattern requires the same version in the folder
 * and in the file name.
 */
const NAME = "1.10.0/Tessary-1.10.0-macos-arm64.zip";
const ARCHIVE = await smallBuild("1.10.0");
const SUM = checksumOf(ARCHIVE);

interface Feed {
  manifest?: string;
  /**
   * Takes over the reply to an archive request, and so must end or destroy it.
   */
  sendArchive?: (response: ServerResponse) => unknown;
}

/** An installed 1.9.0 with a feed of its own. */
async function appWith(feed: Feed = {}) {
  const { manifest = manifestText("1.10.0", NAME, SUM), sendArchive } = feed;
  const requests: string[] = [];
  const { origin } = await startTestServer(({ url = "" }, response) => {
    requests.push(url);
    // Only the ending of the path is looked at, so a wrong path still gets an answer. Tests that
    // care about the path compare `requests`.
    if (url.endsWith(".yml")) response.end(manifest);
    else if (sendArchive) sendArchive(response);
    else response.end(ARCHIVE);
  });
  const folder = join(temporaryFolder(), "Tessary");
  mkdirSync(folder);
  const installer = new Installer({ folder, entry: "main.mjs" });
  // Keeps the installer from acting when the test process exits. A call to it is also the sign by
  // which the tests know that a download has been completed.
  const installAtExit = vi.spyOn(installer, "installAtExit").mockImplementation(() => {});
  const app = { version: "1.9.0", isPackaged: true, relaunch: vi.fn(), quit: vi.fn() };
  const broadcast = vi.fn();
  // The path shows that only the origin counts: `feedUrl` resolves `/key` against it, which
  // replaces `/ignored/path`.
  const updater = new TessaryUpdater(app, installer, `${origin}/ignored/path`);
  const controller = createUpdaterController({
    broadcast,
    nativeUpdater: installer,
    createUpdater: () => updater,
  });
  return { controller, updater, app, broadcast, requests, installAtExit, folder };
}

test("callers share one check; the update is fetched once, announced, and installed after the reply", async () => {
  const { controller, app, broadcast, requests, installAtExit } = await appWith();
  expect(controller.quitAndInstall).toThrow("no update is ready to install");
  const available = { status: "available", version: "1.10.0" };
  // Both calls are made before either is awaited, so the second finds `pendingCheck` set and gets
  // the same promise.
  const checks = [controller.checkForUpdates(), controller.checkForUpdates()];
  expect(await Promise.all(checks)).toEqual([available, available]);
  await eventually(() => expect(installAtExit).toHaveBeenCalled());
  expect(broadcast.mock.calls).toEqual([[{ type: "update-downloaded", version: "1.10.0" }]]);
  expect(controller.getDownloadedUpdate()).toEqual({ version: "1.10.0" });

  // The first check has cleared `pendingCheck`, so this one asks the feed again. The archive is
  // not fetched a second time.
  await controller.checkForUpdates();
  controller.quitAndInstall();
  // `quitAndInstall` defers the quit with `setImmediate`, so nothing has happened yet in the same
  // turn.
  expect(app.quit).not.toHaveBeenCalled();
  await eventually(() => expect(app.quit).toHaveBeenCalledAfter(app.relaunch));
  const manifest = `/${MANIFEST_KEY}`;
  expect(requests).toEqual([manifest, `/tessary/mac/stable/arm64/${NAME}`, manifest]);
});

const entry = (url: string, sum = SUM) => ({ manifest: manifestText("1.10.0", url, sum) });
const NO_SUM = "no valid SHA-512 checksum";
const NOT_ALLOWED = "refused non-allowlisted object key";

// The last column is part of the logged message. 63 bytes make valid Base64 that is one byte
// short. The unpadded checksum still decodes to 64 bytes, but encoding them again gives a
// different text. The wrong checksum is well formed, so it fails only against the downloaded
// bytes. The prefix is put before an address or a `../` path, and the resulting key is matched
// before any URL is built, so neither can lead out of the channel.
test.each<[string, Feed, string]>([
  ["a short checksum", entry(NAME, Buffer.alloc(63).toString("base64")), NO_SUM],
  ["a checksum without padding", entry(NAME, SUM.replace(/=+$/, "")), NO_SUM],
  ["a wrong checksum", entry(NAME, checksumOf(Buffer.of(1))), "but its manifest says"],
  ["two versions", entry("1.10.0/Tessary-1.10.1-macos-arm64.zip"), NOT_ALLOWED],
  ["an address elsewhere", entry(`https://elsewhere.example/${NAME}`), NOT_ALLOWED],
  ["another folder", entry(`../x64/${NAME}`), NOT_ALLOWED],
  [
    "a download that breaks off",
    { sendArchive: (reply) => reply.write(ARCHIVE.subarray(0, 9), () => reply.destroy()) },
    "terminated",
  ],
  [
    "a redirect",
    { sendArchive: (reply) => reply.writeHead(302, { location: "/other.zip" }).end() },
    "fetch failed",
  ],
])("an update with %s is logged and never announced", async (_, feed, message) => {
  const { controller, broadcast, installAtExit } = await appWith(feed);
  await controller.checkForUpdates();
  // The awaited check never rejects, so its end says nothing about the download. The failure shows
  // up only through the updater's `error` event, which the controller logs.
  await eventually(() => expect(stderr).toHaveBeenCalled());
  expect(stderr).toHaveBeenCalledWith(
    "[updater] check or download failed",
    expect.objectContaining({ message: expect.stringContaining(message) }),
  );
  expect(broadcast).not.toHaveBeenCalled();
  expect(installAtExit).not.toHaveBeenCalled();
  expect(controller.getDownloadedUpdate()).toBeNull();
});

test("nothing is downloaded for a build that can't be replaced", async () => {
  const { controller, requests, folder } = await appWith();
  // Removes the folder around the installed app, and the app with it.
  rmSync(dirname(folder), { recursive: true });
  await controller.checkForUpdates();
  await eventually(() => expect(stderr).toHaveBeenCalled());
  expect(requests).toEqual([`/${MANIFEST_KEY}`]);
});

// 1.8.12 is older than 1.9.0 despite its larger last number, because 8 < 9 decides first. For the
// sign-in page, `check` catches the error and turns it into "failed".
test.each([
  ["the same version", manifestText("1.9.0", NAME, SUM), "up-to-date"],
  ["an older version", manifestText("1.8.12", NAME, SUM), "up-to-date"],
  ["a sign-in page", "<html>Welcome: to: the guest network", "failed"],
])("a feed with %s gives its status and no download", async (_, manifest, status) => {
  const { controller, requests } = await appWith({ manifest });
  expect(await controller.checkForUpdates()).toEqual({ status, version: null });
  expect(requests).toHaveLength(1);
});

test("checks run ten seconds and every five hours after the start", async () => {
  const { controller, updater } = await appWith();
  // Comes after `appWith`, whose server needs real timers to start. From zero, `Date.now()` gives
  // the time since `start`.
  vi.useFakeTimers({ now: 0 });
  const times: number[] = [];
  vi.spyOn(updater, "checkForUpdates").mockImplementation(async () => {
    times.push(Date.now());
    // Each check fails, which shows that a failure neither stops the interval nor leaves
    // `pendingCheck` set.
    throw new Error("offline");
  });
  controller.start();
  await vi.advanceTimersByTimeAsync(36_000_000);
  // The interval counts from `start` and not from the first check, so the second time is
  // 18,000,000 and not 18,010,000.
  expect(times).toEqual([10_000, 18_000_000, 36_000_000]);
});

test("checks go on after a restart for an update that was called off", async () => {
  const { controller, updater, app, installAtExit } = await appWith();
  await controller.checkForUpdates();
  await eventually(() => expect(installAtExit).toHaveBeenCalled());
  vi.useFakeTimers();
  const check = vi.spyOn(updater, "checkForUpdates").mockResolvedValue(null);
  controller.start();
  await vi.advanceTimersByTimeAsync(10_000);
  controller.quitAndInstall();
  // `quit` is a mock, so the app lives on as if the quit had been called off. The clock ends at
  // 18,010,000 ms, past one interval: with the launch check, that makes two calls.
  await vi.advanceTimersByTimeAsync(18_000_000);
  expect(app.quit).toHaveBeenCalled();
  expect(check).toHaveBeenCalledTimes(2);
});

test("a build without updates makes no updater", async () => {
  const controller = createUpdaterController({
    enabled: false,
    broadcast() {},
    nativeUpdater: new Installer({ folder: undefined, entry: "" }),
    createUpdater: () => expect.unreachable(),
  });
  expect(await controller.checkForUpdates()).toEqual({ status: "up-to-date", version: null });
  expect(controller.quitAndInstall).toThrow("updates are disabled in this build");
});

test("a development feed must be on this machine", () => {
  for (const url of ["http://[::1]:8/", "http://localhost"]) assertLoopbackOrigin(url);
  // The empty text does not parse, the second host merely begins with `localhost`, and in the
  // third `localhost` is the user name before the host `feed.example`.
  for (const url of ["", "http://localhost.example", "http://localhost@feed.example"]) {
    expect(() => assertLoopbackOrigin(url)).toThrow(`must be a loopback origin, got ${url}`);
  }
});
