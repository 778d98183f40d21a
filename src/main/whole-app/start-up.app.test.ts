import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { LAUNCHER_SCRIPT, launchApp, startApp } from "../testing/running-app.ts";

declare const kyrIpc: DesktopClient;

const PRIVACY = { shareChats: false, sendErrorReports: false, noticeSeen: true };

/** A home in which the earlier app has its data, and the environment that uses the default folder. */
function homeWithLegacyData() {
  const home = temporaryFolder();
  const appData = process.platform === "darwin" ? join(home, "Library/Application Support") : home;
  const legacy = join(appData, "Lorrel");
  mkdirSync(legacy, { recursive: true });
  writeFileSync(join(legacy, "privacy.json"), JSON.stringify(PRIVACY));
  const env = { HOME: home, XDG_CONFIG_HOME: home, KYR_USER_DATA: "" };
  return { legacy, own: join(appData, "Tessary"), env };
}

async function failureOf(env: Record<string, string>): Promise<string> {
  const app = launchApp(temporaryFolder(), env);
  const [stderr, exit] = await Promise.all([text(app.stderr!), once(app, "exit")]);
  expect(exit).toEqual([1, null]);
  return stderr;
}

test("old data that is in use stops the start, and moves across at the next one", async () => {
  const { legacy, own, env } = homeWithLegacyData();
  const socket = join(legacy, `live-doc-${process.pid}.sock`);
  writeFileSync(socket, "");
  expect(await failureOf(env)).toMatch(
    /fatal during userData migration: .*Lorrel is in use by an app that is still open/,
  );

  rmSync(socket);
  const app = await startApp(env);
  onTestFinished(() => app.close());
  expect(await app.page.evaluate(() => kyrIpc.getPrivacyPreferences())).toEqual(PRIVACY);
  expect(existsSync(legacy)).toBe(false);
  expect(readFileSync(join(own, "privacy.json"), "utf8")).toBe(JSON.stringify(PRIVACY));
});

test("old data stays when the app has its own, and the page says so", async () => {
  const { legacy, own, env } = homeWithLegacyData();
  mkdirSync(own);
  writeFileSync(join(own, "sandbox.json"), '{"certificateService":false}');
  const app = await startApp(env);
  onTestFinished(() => app.close());
  const notices = await app.page.evaluate(() => kyrIpc.getStartupNotices());
  expect(notices.strandedUserData).toBe(legacy);
});

test.each([
  [{ KYR_UPDATE_FEED_URL: "https://feed.example" }, "must be a loopback origin"],
  [{ LANGFUSE_BASE_URL: "" }, "LANGFUSE_BASE_URL is not a Langfuse configuration"],
])("the setting %o stops the start", async (env, message) => {
  expect(await failureOf(env)).toMatch(new RegExp(`fatal during uncaughtException: .*${message}`));
});

test("a start says nothing about sandboxes that tasks might lack", async () => {
  const written = vi.spyOn(process.stderr, "write");
  onTestFinished(() => written.mockRestore());
  const app = await startApp();
  onTestFinished(() => app.close());
  expect(written.mock.calls.join("")).not.toMatch(/sandbox|containment/i);
});

test("the app runs on and quits as usual when nobody reads its output any more", async () => {
  const { page, process: launcher, disconnect } = await startApp({}, undefined, LAUNCHER_SCRIPT);
  onTestFinished(() => void launcher.kill("SIGKILL"));
  for (const output of [launcher.stdout!, launcher.stderr!]) output.destroy();
  // The main process repeats what a page reports.
  for (const line of ["one", "two", "three"]) {
    await page.evaluate((line) => console.error(line), line);
    await page.evaluate(() => kyrIpc.getPrivacyPreferences());
  }
  await disconnect();
  launcher.kill();
  expect(await once(launcher, "exit")).toEqual([0, null]);
});
