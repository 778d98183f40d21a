/*
 * Runs the window manager queries against a real X server and a real browser, on Linux only.
 * Before each test, a new display without a window manager becomes that of this process through
 * its environment, which the queries and the inspecting programs read. Whatever a test starts is
 * stopped by a hook registered right after the start.
 */
import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { promisify } from "node:util";
import { startLocalServer } from "@kyr/test-kit/local-server.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { type BrowserProcess, startBrowser } from "./browser-process.ts";
import { focusedProcess, hasWindowManager, nameNextWindow } from "./window-manager.ts";

/** Starts an X display without a window manager, and makes it that of this process. */
async function useBareDisplay(): Promise<void> {
  // With -displayfd the server picks a free display and writes its number to descriptor 1, the
  // piped output read below. With -noreset it isn't reset when its last client disconnects, as
  // happens after a single query.
  const server = spawn("Xvfb", ["-displayfd", "1", "-noreset"], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  onTestFinished(() => {
    server.kill();
    vi.unstubAllEnvs();
  });
  const [number] = await once(server.stdout, "data");
  vi.stubEnv("DISPLAY", `:${String(number).trim()}`);
  // With a Wayland display set, askDisplay would return undefined without looking at DISPLAY.
  vi.stubEnv("WAYLAND_DISPLAY", undefined);
}

function openWindow(url: string, proxyPort = 1): BrowserProcess {
  const browser = startBrowser({
    url,
    name: "Desk",
    dataFolder: temporaryFolder(),
    proxyPort,
    userAgent: undefined,
    width: 400,
    height: 300,
    headless: false,
    devToolsPort: undefined,
    env: {},
  });
  onTestFinished(async () => {
    browser.close();
    await browser.exited;
  });
  return browser;
}

async function printed(program: string, ...options: string[]): Promise<string> {
  // The title contains a dash and an umlaut, which the programs print as such only in a UTF-8
  // locale.
  const env = { ...process.env, LC_ALL: "C.UTF-8" };
  return (await promisify(execFile)(program, options, { env })).stdout;
}

describe.runIf(process.platform === "linux")("an X display", () => {
  beforeEach(useBareDisplay);

  test("knows that it has no window manager, and whose window has the keyboard", async () => {
    expect(await hasWindowManager()).toBe(false);
    expect(await focusedProcess()).toBeUndefined();

    const browser = openWindow("data:text/html,<input>");
    expect(await vi.waitUntil(focusedProcess, { timeout: 30_000 })).toBe(browser.pid);
  });

  test("shows a window by its title, and not by an address, before its document has come", async () => {
    // The handler never answers, so the document stays pending and the title can only come from
    // nameNextWindow.
    const server = await startLocalServer(() => {});
    onTestFinished(() => server.close());
    const browser = openWindow("http://window.test/1", Number(new URL(server.origin).port));
    await nameNextWindow(browser.pid!, "My desk – Ü");
    const windows = await printed("xwininfo", "-root", "-children");
    const [, id] = /(0x\w+) "My desk – Ü": \("window.test__1"/.exec(windows) ?? [];
    expect(await printed("xprop", "-id", String(id), "_NET_WM_ICON")).toMatch("not found");
  });
});
