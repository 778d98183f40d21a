import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import type { Automation } from "../automation.ts";
import { createDesktopShell } from "../create-desktop-shell.ts";
import type { DesktopShell } from "../desktop-shell.ts";
import type { ShellWindow } from "../window.ts";

/** A bridge script that exposes the endpoint's operations as the global `desk`. */
const BRIDGE = `
const { endpoint, exposeGlobal, pathForFile } = globalThis.kyrBridgeContext;
const browserFetch = globalThis.fetch;
exposeGlobal("desk", {
  pathForFile,
  call: (...values) => endpoint.invoke("call", ...values),
  send: (value) => endpoint.send("from-page", value),
  /** Makes large values fail to travel, as they do when the browser is too busy. */
  refuseTransfers(refused) {
    globalThis.fetch = refused ? async () => { throw new TypeError("Failed to fetch"); } : browserFetch;
  },
  listen(listener) {
    const receive = (value) => listener(value);
    endpoint.addListener("to-page", receive);
    return () => endpoint.removeListener("to-page", receive);
  },
});`;

export const DESK_URL = "kyr-app://desk/index.html";

export interface TestShell {
  shell: DesktopShell;
  /** The file of a bridge script that exposes `desk`. */
  bridgeScript: string;
  openWindow(): ShellWindow;
}

/**
 * A shell whose "kyr-app" and "kyr-canvas" pages are given by their path, or by their address. Bytes
 * are served as they are.
 */
export async function startTestShell(
  pages: Record<string, string | Uint8Array> = {},
  automation: Automation = {},
): Promise<TestShell> {
  const folder = temporaryFolder();
  const bridgeScript = join(folder, "bridge.js");
  writeFileSync(bridgeScript, BRIDGE);
  const shell = createDesktopShell({
    name: "Desk",
    version: "1.2.3",
    appFolder: folder,
    automation,
  });
  shell.app.userDataFolder = join(folder, "data");
  const standard = { standard: true, secure: true };
  shell.registerSchemes([
    { scheme: "kyr-canvas", ...standard },
    { scheme: "kyr-app", ...standard, supportFetch: true, stream: true },
  ]);
  for (const scheme of ["kyr-app", "kyr-canvas"]) {
    shell.session.handleScheme(scheme, async ({ url }) => {
      const body = pages[url] ?? pages[new URL(url).pathname];
      if (body === undefined) return { status: 404 };
      const type =
        typeof body === "string" ? "text/html; charset=utf-8" : "application/octet-stream";
      return { status: 200, headers: { "Content-Type": type }, body };
    });
  }
  await shell.app.whenReady();
  return {
    shell,
    bridgeScript,
    openWindow: () =>
      shell.createWindow({
        width: 1000,
        height: 700,
        title: "Desk",
        page: { bridgeScript, devTools: false },
      }),
  };
}
