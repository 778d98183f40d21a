/*
 * Starts a small app as a real child process and checks how it and its browser end together. The
 * helper collects the app's output lines and takes the data folder from the one that starts with
 * "data: ". That folder then identifies the browser's processes in the system's process list. The
 * tests send signals to either side and compare exit codes, later lines and remaining processes.
 */
import { type ChildProcess, execFile, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { readdirSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { BROWSER_SETTING } from "./find-chromium.mjs";

interface SmallApp {
  child: ChildProcess;
  lines: string[];
  /** The ids of the browser's running processes, its own first. */
  browserProcesses(): number[];
}

const script = fileURLToPath(new URL("./testing/small-app.ts", import.meta.url));

async function startSmallApp(...args: string[]): Promise<SmallApp> {
  const child = spawn(process.execPath, [script, ...args], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  const lines: string[] = [];
  // One chunk can carry several lines, and the filter drops the empty piece after a final newline:
  // "a\nb\n" adds "a" and "b".
  child.stdout!.setEncoding("utf8").on("data", (text: string) => {
    lines.push(...text.split("\n").filter(Boolean));
  });
  await expect.poll(() => lines.at(-1)).toMatch(/^data: /);
  const folder = lines.at(-1)!.slice("data: ".length);
  return {
    child,
    lines,
    // Asks ps anew on each call, so it also works after the app has exited.
    browserProcesses() {
      const all = execFileSync("ps", ["-eo", "pid=,args="], { encoding: "utf8" }).split("\n");
      const own = all.filter((line) => line.includes(`--user-data-dir=${folder}`));
      // Process ids wrap around, so the browser's own need not be the lowest.
      const isChild = (line: string) => Number(line.includes("--type="));
      // Processes without --type= sort first: a child 40 and the browser 900 give [900, 40].
      // parseInt stops at the space after the id.
      return own.sort((a, b) => isChild(a) - isChild(b)).map((line) => Number.parseInt(line, 10));
    },
  };
}

test("an app that gets SIGTERM closes its browser and ends with code 0", async () => {
  const app = await startSmallApp();
  expect(app.browserProcesses().length).toBeGreaterThan(1);
  app.child.kill("SIGTERM");
  // Code 0 with a null signal means that the app exited by itself instead of being killed by
  // SIGTERM.
  expect(await once(app.child, "exit")).toEqual([0, null]);
  expect(app.lines.slice(1)).toEqual(["before quit", "all closed"]);
  expect(app.browserProcesses()).toEqual([]);
});

test("network requests run inside the browser process, not in one of their own", async () => {
  const app = await startSmallApp();
  const ids = app.browserProcesses().join();
  const commands = execFileSync("ps", ["-o", "args=", "-p", ids], { encoding: "utf8" });
  // The app ends before the assertions, so a failing one leaves no processes running.
  app.child.kill("SIGTERM");
  await once(app.child, "exit");
  expect(commands).toContain("--type=renderer");
  expect(commands).not.toContain("network.mojom");
});

test("an app without a window runs on until it gets SIGTERM", async () => {
  const app = await startSmallApp("no-window");
  // Listens before the pause, so an early exit isn't missed; the same promise is awaited again
  // below.
  const ended = once(app.child, "exit");
  expect(await Promise.race([ended, pause(500, "running")])).toBe("running");
  app.child.kill("SIGTERM");
  expect(await ended).toEqual([0, null]);
  expect(app.lines.slice(1)).toEqual(["before quit"]);
});

test("two apps that start together on the same data have a window each", async () => {
  const data = temporaryFolder();
  const apps = await Promise.all([startSmallApp("window", data), startSmallApp("window", data)]);
  for (const app of apps) {
    expect(app.lines).toHaveLength(1);
    app.child.kill("SIGTERM");
    await once(app.child, "exit");
  }
});

test("a browser that is killed is reported as a crash, not as a closed window", async () => {
  const app = await startSmallApp();
  process.kill(app.browserProcesses()[0]!, "SIGKILL");
  // Unlike "exit", "close" waits until the output streams have ended, so the lines are complete.
  expect(await once(app.child, "close")).toEqual([1, null]);
  // Sorted, so the test doesn't depend on which line came first; capitals sort before small
  // letters.
  expect(app.lines.slice(1).sort()).toEqual([
    "The browser that draws the window has ended (killed).",
    "gone: browser killed",
  ]);
  await expect.poll(() => app.browserProcesses()).toEqual([]);
});

test("a browser that hangs is ended with its app", async () => {
  const app = await startSmallApp();
  // A stopped process can't react to a request to close, but it can still be killed.
  for (const id of app.browserProcesses()) process.kill(id, "SIGSTOP");
  app.child.kill("SIGTERM");
  expect(await once(app.child, "exit")).toEqual([0, null]);
  await expect.poll(() => app.browserProcesses()).toEqual([]);
});

test("an app that dies leaves no browser behind, and its stored pages to the next one", async () => {
  const data = temporaryFolder();
  const app = await startSmallApp("window", data);
  // SIGKILL can't be caught, so the app gets no chance to close its browser itself.
  app.child.kill("SIGKILL");
  await once(app.child, "exit");
  // Has to come before the next start, whose browser could match the same folder.
  await expect.poll(() => app.browserProcesses()).toEqual([]);
  const next = await startSmallApp("window", data);
  expect(readdirSync(data).filter((name) => name.startsWith("pages"))).toEqual(["pages"]);
  next.child.kill("SIGTERM");
  await once(next.child, "exit");
});

test("a browser that can't start fails the app, and says why", async () => {
  // Node refuses the options of a browser.
  const env = { ...process.env, [BROWSER_SETTING]: process.execPath };
  // The promisified execFile rejects on a nonzero exit code, with the code and stderr on the
  // error.
  const outcome = promisify(execFile)(process.execPath, [script], { env });
  await expect(outcome).rejects.toMatchObject({
    code: 1,
    stderr: expect.stringMatching(/The browser that draws the window.*bad option/s),
  });
});
