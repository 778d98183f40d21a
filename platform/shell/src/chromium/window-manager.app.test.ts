import { spawn } from "node:child_process";
import { once } from "node:events";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { startBrowser } from "./browser-process.ts";
import { focusedProcess, hasWindowManager } from "./window-manager.ts";

/** Starts an X display without a window manager, and makes it that of this process. */
async function useBareDisplay(): Promise<void> {
  const server = spawn("Xvfb", ["-displayfd", "1", "-noreset"], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  onTestFinished(() => {
    server.kill();
    vi.unstubAllEnvs();
  });
  const [number] = await once(server.stdout, "data");
  vi.stubEnv("DISPLAY", `:${String(number).trim()}`);
  vi.stubEnv("WAYLAND_DISPLAY", undefined);
}

test.runIf(process.platform === "linux")(
  "an X display tells that it has no window manager, and whose window has the keyboard",
  async () => {
    await useBareDisplay();
    expect(await hasWindowManager()).toBe(false);
    expect(await focusedProcess()).toBeUndefined();

    const browser = startBrowser({
      url: "data:text/html,<input>",
      name: "Desk",
      dataFolder: temporaryFolder(),
      proxyPort: 1,
      userAgent: undefined,
      width: 400,
      height: 300,
      headless: false,
      devToolsPort: undefined,
    });
    onTestFinished(async () => {
      browser.close();
      await browser.exited;
    });
    expect(await vi.waitUntil(focusedProcess, { timeout: 30_000 })).toBe(browser.pid);
  },
);
