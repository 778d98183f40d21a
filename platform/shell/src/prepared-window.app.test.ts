/*
 * Runs a desktop shell inside the test process and checks how early events reach code that
 * attaches late. The first test prepares a window, then adds the address listener and the scheme,
 * and only then waits for readiness and loads a page. The second makes startup fail before anyone
 * waits for it.
 */
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { PageProxy } from "./chromium/page-proxy.ts";
import { createDesktopShell } from "./create-desktop-shell.ts";

test("the browser starts before the app listens, which still gets the address that it was started with", async () => {
  process.argv.push("desk://open/this");
  onTestFinished(() => void process.argv.pop());
  const folder = temporaryFolder();
  const shell = createDesktopShell({
    name: "Desk",
    version: "1.2.3",
    appFolder: folder,
    automation: {},
  });
  shell.app.userDataFolder = join(folder, "data");
  const frame = { width: 600, height: 400, title: "Desk" };
  await shell.prepareWindow(frame);

  const addresses: string[] = [];
  // Attached only after prepareWindow has resolved, yet before whenReady, so the address must
  // still be undelivered at this point.
  shell.app.on("open-url", ({ url }) => addresses.push(url));
  shell.registerSchemes([{ scheme: "kyr-app", standard: true, secure: true }]);
  shell.session.handleScheme("kyr-app", async () => ({
    status: 200,
    headers: { "Content-Type": "text/html" },
    body: "<title>Page</title>",
  }));
  await shell.app.whenReady();
  expect(addresses).toEqual(["desk://open/this"]);

  const window = shell.createWindow({ ...frame, page: { devTools: false } });
  onTestFinished(() => window.close());
  await window.page.loadUrl("kyr-app://desk/index.html");
  expect(await window.page.runScript("document.title")).toBe("Page");
});

test("an app that waits for the shell only later still learns why it could not start", async () => {
  // Patched on the prototype because the shell creates its own proxy; only the next call to listen
  // rejects.
  vi.spyOn(PageProxy.prototype, "listen").mockRejectedValueOnce(new Error("No port is free."));
  const options = { name: "Desk", version: "1.2.3", appFolder: temporaryFolder(), automation: {} };
  const { app } = createDesktopShell(options);
  // Gives the rejection time to settle with nobody awaiting it, when Node would report an
  // unhandled one.
  await new Promise(setImmediate);
  await expect(app.whenReady()).rejects.toThrow("No port is free.");
});
