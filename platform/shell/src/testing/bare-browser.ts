import { spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable, Writable } from "node:stream";
import { browserPath, hasDisplay } from "../chromium/browser-process.ts";
import { DevToolsConnection } from "../chromium/devtools.ts";
import { superuserOptions } from "../find-chromium.mjs";

/** Opens a Chromium window on an empty page, as fast as Chromium does it alone. Resolves to the function that closes it. */
export async function openBareWindow(dataFolder: string): Promise<() => Promise<unknown>> {
  const options = [
    "--app=data:text/html,<title>Empty</title>",
    `--user-data-dir=${dataFolder}`,
    "--remote-debugging-pipe",
    "--no-first-run",
    ...(hasDisplay() ? [] : ["--headless"]),
    ...superuserOptions(),
  ];
  const child = spawn(browserPath(), options, {
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
  });
  const connection = new DevToolsConnection(child.stdio[3] as Writable, child.stdio[4] as Readable);
  const { browser } = connection;
  const shown = Promise.withResolvers<void>();
  browser.on("Target.attachedToTarget", async ({ sessionId, targetInfo }) => {
    if (targetInfo.type !== "page") return;
    const page = connection.session(sessionId);
    page.on("Page.lifecycleEvent", ({ name }) => name === "load" && shown.resolve());
    page.post("Page.enable");
    page.post("Page.setLifecycleEventsEnabled", { enabled: true });
  });
  browser.post("Target.setAutoAttach", {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
  });
  await shown.promise;
  return () => {
    browser.post("Browser.close");
    return once(child, "exit");
  };
}
