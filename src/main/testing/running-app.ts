import assert from "node:assert";
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { join, resolve } from "node:path";
import { connectDriver } from "@kyr/shell/testing/driver.ts";
import { freePort } from "@kyr/test-kit/free-port.ts";
import { type LocalServer, startLocalServer } from "@kyr/test-kit/local-server.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { untilPasses } from "@kyr/test-kit/until-passes.ts";
import type { Frame, Locator, Page } from "playwright-core";
import { MAIN_ENTRY } from "../app/app-files.ts";
import { PAGE_RECOVERED } from "../window/crash-recovery.ts";

/** The built app as a process of its own, with a window that a test can use like a person does. */
export interface RunningApp extends WindowDriver {
  process: ChildProcess;
  userData: string;
  /** Ends the driver's connection, and leaves the app running. */
  disconnect(): Promise<void>;
  /** Waits until the window has gone and the launcher's next app shows its own. */
  relaunched(): Promise<RunningApp>;
  /**
   * Lets the process end that draws the frames of this host. The driver leaves first, because it
   * would give up the whole window. It connects anew when the app has closed those frames, as it does
   * with a viewer, or loaded them again.
   */
  withoutDriver(host: string, endProcess: () => void): Promise<RunningApp>;
}

export interface WindowDriver {
  /** The window's top document: menus and dialogs stand in it, around the app's page. */
  window: Page;
  /** The app's own page. */
  page: Frame;
  close(): Promise<void>;
}

/** What `npm start` runs: it starts the app, and again after each relaunch. */
export const LAUNCHER_SCRIPT = "scripts/open-app.mjs";

export type AppEnvironment = Readonly<Record<string, string>>;

// The test runner ends its processes by a signal; this makes their "exit" handlers run.
process.once("SIGTERM", () => process.exit());

/** Starts the built app with data folders of its own. `entry` names another script that starts it. */
export function launchApp(
  userData: string,
  env: AppEnvironment = {},
  entry = resolve(MAIN_ENTRY),
): ChildProcess {
  const app = spawn(process.execPath, [entry], {
    stdio: ["ignore", "pipe", "pipe", "ipc"],
    env: {
      ...process.env,
      KYR_AUTOMATED_RUN: "1",
      KYR_USER_DATA: userData,
      VELTRANE_HARNESS_HOME: join(userData, "harness"),
      CLAUDE_CONFIG_DIR: join(userData, "claude"),
      CODEX_HOME: join(userData, "codex"),
      TESSARY_TRACE_RELAY_URL: "",
      TESSARY_CRASH_REPORTS_DSN: "",
      ...env,
    },
  });
  app.stdout!.pipe(process.stdout);
  // A test that fails half-way leaves nothing behind.
  const end = () => app.kill();
  process.once("exit", end);
  app.once("exit", () => process.off("exit", end));
  return app;
}

/** Starts the app, over the data of an earlier run if need be, and waits until its window shows the page. */
export async function startApp(
  env: AppEnvironment = {},
  userData = temporaryFolder(),
  entry?: string,
): Promise<RunningApp> {
  const port = await freePort();
  const app = launchApp(userData, { KYR_DEVTOOLS_PORT: String(port), ...env }, entry);
  app.stderr?.pipe(process.stderr);
  return driveApp(app, userData, port);
}

async function driveApp(app: ChildProcess, userData: string, port: number): Promise<RunningApp> {
  const driver = await driveWindow(port).catch((cause) => {
    const end = app.exitCode ?? app.signalCode;
    throw end === null ? cause : new Error(`The app has ended (${end}).`, { cause });
  });
  return {
    ...driver,
    process: app,
    userData,
    disconnect: driver.close,
    async relaunched() {
      if (!driver.window.isClosed()) await driver.window.waitForEvent("close");
      return driveApp(app, userData, port);
    },
    async withoutDriver(host, endProcess) {
      const targets = async (): Promise<{ id: string; url: string }[]> =>
        (await fetch(`http://127.0.0.1:${port}/json/list`)).json();
      const doomed = (await targets()).find(({ url }) => url.includes(host))?.id;
      await driver.close();
      let log = "";
      app.stderr!.on("data", (text) => {
        log += text;
      });
      endProcess();
      await untilPasses(async () => {
        const isClosed = (await targets()).every(({ id }) => id !== doomed);
        assert(isClosed || log.includes(PAGE_RECOVERED), "The frame is still dead.");
      });
      return driveApp(app, userData, port);
    },
    async close() {
      await driver.close();
      if (app.exitCode === null && app.kill()) await once(app, "exit");
    },
  };
}

/** Clicks on what closes the window, which may be gone before the driver has seen its click through. */
export async function clickToLeave(button: Locator): Promise<void> {
  await Promise.allSettled([button.click()]);
}

/** A server of this machine that answers every request with the same text. */
export function serveText(text: string): Promise<LocalServer> {
  return startLocalServer((_, response) => {
    response.writeHead(200, { "access-control-allow-origin": "*" }).end(text);
  });
}

/** The queries of the views that the app opens with its window. */
const FIRST_VIEWS = ["?viewer=visible", "?overlay=chat"];

/** Connects to the window whose browser listens at this port, once these views have loaded. */
export async function driveWindow(port: number, views = FIRST_VIEWS): Promise<WindowDriver> {
  const { page, frame, disconnect } = await connectDriver(port, views);
  return { window: page, page: frame, close: disconnect };
}
