import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { join, resolve } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { untilPageListed } from "@kyr/shell/testing/driver.ts";
import { freePort, type LocalServer, startLocalServer } from "@kyr/test-kit/local-server.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { type Browser, chromium, type Frame, type Page } from "playwright-core";

/** The built app as a process of its own, with a window that a test can use like a person does. */
export interface RunningApp extends WindowDriver {
  process: ChildProcess;
  userData: string;
}

export interface WindowDriver {
  /** The window's top document: menus and dialogs stand in it, around the app's page. */
  window: Page;
  /** The app's own page. */
  page: Frame;
  close(): Promise<void>;
}

export type AppEnvironment = Readonly<Record<string, string>>;

// The test runner ends its processes by a signal; this makes their "exit" handlers run.
process.once("SIGTERM", () => process.exit());

/** Starts the built app with data folders of its own. */
export function launchApp(userData: string, env: AppEnvironment = {}): ChildProcess {
  const app = spawn(process.execPath, [resolve("out/main/index.mjs")], {
    stdio: ["ignore", "inherit", "pipe"],
    env: {
      ...process.env,
      KYR_AUTOMATED_RUN: "1",
      KYR_USER_DATA: userData,
      VELTRANE_HARNESS_HOME: join(userData, "harness"),
      ...env,
    },
  });
  // A test that fails half-way leaves nothing behind.
  process.once("exit", () => app.kill());
  return app;
}

/** Starts the app, over the data of an earlier run if need be, and waits until its window shows the page. */
export async function startApp(
  env: AppEnvironment = {},
  userData = temporaryFolder(),
): Promise<RunningApp> {
  const port = await freePort();
  const app = launchApp(userData, { KYR_DEVTOOLS_PORT: String(port), ...env });
  app.stderr?.pipe(process.stderr);
  const driver = await driveWindow(port);
  return {
    ...driver,
    process: app,
    userData,
    async close() {
      await driver.close();
      if (app.exitCode === null && app.kill()) await once(app, "exit");
    },
  };
}

/** A server of this machine that answers every request with the same text. */
export function serveText(text: string): Promise<LocalServer> {
  return startLocalServer((_, response) => {
    response.writeHead(200, { "access-control-allow-origin": "*" }).end(text);
  });
}

/** Takes hold of the window whose browser answers at this port. */
export async function driveWindow(port: number): Promise<WindowDriver> {
  const address = `http://127.0.0.1:${port}`;
  await untilPageListed(port, "/index.html");
  return soon(async () => {
    const browser = await chromium.connectOverCDP(address);
    const found = await soon(() => findPage(browser));
    if (await isLoaded(found.page)) return { ...found, close: () => browser.close() };
    await browser.close();
    return undefined;
  });
}

/**
 * Whether the test driver has seen the page load. Where it comes in the middle of a load it may miss
 * the end, and would then wait for it with every click.
 */
function isLoaded(page: Frame): Promise<boolean> {
  return page.waitForLoadState("load", { timeout: 3000 }).then(
    () => true,
    () => false,
  );
}

/** How long a busy machine may take to show a window. */
const PATIENCE_MS = 30_000;

async function soon<T>(find: () => T | Promise<T>): Promise<NonNullable<T>> {
  for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await pause(50)) {
    const found = await find();
    if (found) return found;
  }
  throw new Error("The app did not show its window.");
}

function findPage(browser: Browser): Pick<WindowDriver, "window" | "page"> | undefined {
  for (const window of browser.contexts().flatMap((context) => context.pages())) {
    const page = window.frames().find((frame) => isWindowPage(frame.url()));
    if (page) return { window, page };
  }
  return undefined;
}

/** The chat overlay and the viewer views load the same document, with a query that says so. */
function isWindowPage(address: string): boolean {
  return URL.parse(address)?.pathname === "/index.html" && !/[?&](overlay|viewer)=/.test(address);
}
