import { once } from "node:events";
import { existsSync, readdirSync, readFileSync, readlinkSync } from "node:fs";
import { dirname, join } from "node:path";
import { text } from "node:stream/consumers";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import type { Frame } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { rendererOf } from "../testing/renderer-process.ts";
import { launchApp, type RunningApp, serveText, startApp } from "../testing/running-app.ts";

declare const kyrIpc: DesktopClient;

const cloud = await serveText("cloud");
const other = await serveText("other");
let app: RunningApp;

beforeAll(async () => {
  app = await startApp({ TESSARY_CLOUD_API_URL: cloud.origin });
});

afterAll(async () => {
  await app?.close();
  cloud.close();
  other.close();
});

test("the page can ask what the app is made of", async () => {
  await app.page.getByRole("heading", { name: "Tessary" }).waitFor();
  const { version } = JSON.parse(readFileSync("package.json", "utf8"));
  expect(await app.page.evaluate(() => kyrIpc.getAppInfo())).toMatchObject({
    name: "Tessary",
    version,
    packaged: false,
    chromiumVersion: expect.stringMatching(/^\d+\.\d/),
    harnessHome: join(app.userData, "harness"),
  });
});

test.each([
  ["readFileBytes", ["nobody", "a.md"], /^no workspace root registered for agent nobody$/],
  ["sendPrompt", ["a", "b", "c"], /^invalid arguments for sendPrompt: ./],
])(
  "the call %s(...%j) fails with a typed error, and the next one works",
  async (method, args, message) => {
    const failure = await app.page.evaluate(
      async ([name, given]) => {
        const call = kyrIpc[name as "setLiveDocument"] as (...args: unknown[]) => Promise<unknown>;
        const error: Error = await call(...given).then(
          () => new Error("It did not fail."),
          (thrown) => thrown,
        );
        return { ...error, name: error.name, message: error.message };
      },
      [method, args] as const,
    );
    const expected = { name: "IpcError", code: "unknown", method };
    expect(failure).toEqual({ ...expected, message: expect.stringMatching(message) });
    expect(await app.page.evaluate(() => kyrIpc.getAppInfo())).toHaveProperty("name", "Tessary");
  },
);

test("a key of the menu reaches the page as an event", async () => {
  await app.page.evaluate(() => {
    const seen = Promise.withResolvers<string>();
    kyrIpc.on((event) => seen.resolve(event.type));
    Object.assign(globalThis, { seen: seen.promise });
  });
  await app.page.locator("body").press("Control+s");
  expect(await app.page.evaluate("seen")).toBe("save-requested");
});

test("the page reaches the configured cloud server, and no other one of this machine", async () => {
  const read = (url: string) =>
    app.page.evaluate(
      (url) =>
        fetch(url).then(
          (answer) => answer.text(),
          () => "blocked",
        ),
      url,
    );
  expect(await read(cloud.origin)).toBe("cloud");
  expect(await read(other.origin)).toBe("blocked");
});

const BECOME_MAC = `process.on("SIGUSR2", () => Object.defineProperty(process, "platform", { value: "darwin" }))`;

test("the app ends with its window, on macOS too", async () => {
  const script = `data:text/javascript,${encodeURIComponent(BECOME_MAC)}`;
  const closing = await startApp({ NODE_OPTIONS: `--import=${script}` });
  closing.process.kill("SIGUSR2");
  await closing.window.close();
  await expect.poll(() => closing.process.exitCode, { timeout: 60_000 }).toBe(0);
});

async function browserOf({ window }: RunningApp): Promise<number> {
  const browser = await window.context().browser()!.newBrowserCDPSession();
  const { processInfo } = await browser.send("SystemInfo.getProcessInfo");
  return processInfo.find(({ type }) => type === "browser")!.id;
}

/** Kills the process of a frame, and returns the new one that the app shows the frame with. */
async function secondRendererOf(
  app: RunningApp,
  frameOf: (app: RunningApp) => Frame,
): Promise<number> {
  const frame = frameOf(app);
  const first = await rendererOf(frame);
  const endFirst = () => process.kill(first, "SIGKILL");
  const recovered = await app.withoutDriver(new URL(frame.url()).host, endFirst);
  const second = await rendererOf(frameOf(recovered));
  await recovered.disconnect();
  return second;
}

const secondRendererOfPage = (app: RunningApp) => secondRendererOf(app, ({ page }) => page);
const secondRendererOfWindow = (app: RunningApp) =>
  secondRendererOf(app, ({ window }) => window.mainFrame());

test.each([
  ["its browser is killed", browserOf, "The browser that draws the window has ended (killed)."],
  ["its page's process is killed twice", secondRendererOfPage, "The window keeps crashing."],
  ["its window's process is killed twice", secondRendererOfWindow, "The window keeps crashing."],
])("the app says so and ends with 1 when %s", async (_, findVictim, reason) => {
  const dying = await startApp();
  const ended = once(dying.process, "exit");
  const victim = await findVictim(dying);
  await dying.disconnect();
  process.kill(victim, "SIGKILL");
  expect(await ended).toEqual([1, null]);
  expect(readFileSync(join(dying.userData, "startup-error.log"), "utf8")).toContain(reason);
  await dying.close();
});

test("what killed apps left behind is removed at the next start", async () => {
  const userData = temporaryFolder();
  const killed = [await startApp({}, userData), await startApp({}, userData)];
  const socketFolders = ["pages", "pages-2"].map((profile) =>
    dirname(readlinkSync(join(userData, profile, "SingletonSocket"))),
  );
  for (const { process: child, window } of killed) {
    const browser = await window.context().browser()!.newBrowserCDPSession();
    const { processInfo } = await browser.send("SystemInfo.getProcessInfo");
    const { id } = processInfo.find(({ type }) => type === "browser")!;
    child.kill("SIGSTOP");
    process.kill(-id, "SIGKILL");
    child.kill("SIGKILL");
    await once(child, "exit");
  }
  const next = await startApp({}, userData);
  await expect
    .poll(() =>
      readdirSync(userData)
        .filter((name) => /^(open-url|pages)/.test(name))
        .sort(),
    )
    .toEqual([`open-url-${next.process.pid}.sock`, "pages"]);
  expect(socketFolders.filter(existsSync)).toEqual([]);
  await next.close();
});

test.each([
  ["startup", "KYR_RENDERER_URL must name a port", { KYR_RENDERER_URL: "http://localhost/" }, []],
  ["document runtime capability", 'lists "a" twice', {}, ["a", "a"]],
])(
  "a failure in the stage %s is written down and ends the app",
  async (stage, message, env, enabled) => {
    const userData = temporaryFolder();
    const home = { VELTRANE_HARNESS_HOME: join(userData, "harness") };
    const { packageSelectionFile } = resolveHarnessPaths(home).config;
    putFile(packageSelectionFile, JSON.stringify({ enabled }));
    const failing = launchApp(userData, { ...home, ...env });
    const [stderr, code] = await Promise.all([
      text(failing.stderr!),
      new Promise((done) => failing.on("exit", done)),
    ]);
    expect(code).toBe(1);
    expect(stderr).toContain(`[main] fatal during ${stage}: `);
    expect(readFileSync(join(userData, "startup-error.log"), "utf8")).toContain(message);
  },
);
