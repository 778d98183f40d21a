import { compare } from "@kyr/test-kit/bench.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { browserVersion } from "./chromium/browser-process.ts";
import { openBareWindow } from "./testing/bare-browser.ts";
import { DESK_URL, startTestShell } from "./testing/test-shell.ts";
import type { ShellWindow } from "./window.ts";

const SIZE = 50_000_000;
const BYTES = new Uint8Array(SIZE).fill(7);
const ROUND_TRIPS = 200;

const { shell, openWindow } = await startTestShell({
  "/index.html": "<!doctype html><title>Desk</title>",
  "/bytes": BYTES,
  "/": "<!doctype html><title>Canvas</title>",
});

async function openPage(): Promise<ShellWindow> {
  const window = openWindow();
  await window.page.loadUrl(DESK_URL);
  return window;
}

const bareData = temporaryFolder();
await compare({
  name: "a window with its page, opened and closed, against a bare Chromium window",
  limit: 1.5,
  async subject() {
    const window = await openPage();
    // Opening the next window waits until this one's browser has ended.
    window.close();
  },
  baseline: () => openBareWindow(bareData).then((close) => close()),
});

let version: Promise<string>;
await compare({
  name: "how long asking for the browser's version holds up the process, against the whole answer",
  limit: 0.5,
  subject() {
    version = browserVersion();
  },
  baseline: () => browserVersion(),
  cleanUp: () => version,
});

const window = await openPage();
const { page } = window;
const callRepeatedly = () =>
  page.runScript(`(async () => {
    for (let count = 0; count < ${ROUND_TRIPS}; count++) await desk.call(count);
  })()`);
shell.messages.handle("call", (_, value) => value);
await compare({
  name: "a message and its answer against an empty script",
  limit: 3,
  subject: callRepeatedly,
  async baseline() {
    for (let count = 0; count < ROUND_TRIPS; count++) await page.runScript("0");
  },
});

const fetchBytes = () =>
  page.runScript("fetch('/bytes').then((answer) => answer.arrayBuffer()).then(() => 0)");
await page.runScript("desk.listen((bytes) => desk.send(bytes)); 0");
await compare({
  name: "50 MB to a page and back against one fetch of them",
  limit: 3,
  async subject() {
    const back = Promise.withResolvers<unknown>();
    const stop = shell.messages.on("from-page", (_, value) => back.resolve(value));
    page.send("to-page", BYTES);
    await back.promise;
    stop();
  },
  baseline: fetchBytes,
});
const longScript = `"${"A".repeat(SIZE)}"`;
await compare({
  name: "a script of 50 MB with a result as long against one fetch of 50 MB",
  limit: 6,
  subject: () => page.runScript(longScript),
  baseline: fetchBytes,
});

await page.runScript(`new Promise((onload) => document.body.append(
  Object.assign(document.createElement("iframe"), { src: "kyr-canvas://page/", onload }))).then(() => 0)`);
const canvas = page.frames()[1]!;
for (const [noise, statement] of Object.entries({
  logs: `console.log("Noise", count)`,
  throws: `queueMicrotask(() => { throw new Error("Noise") })`,
  rejects: `Promise.reject(new Error("Noise"))`,
})) {
  await compare({
    name: `messages while a canvas page ${noise} against messages while it only computes`,
    limit: 2,
    subject: () => callWhileCanvasRuns(statement),
    baseline: () => callWhileCanvasRuns("Math.random()"),
  });
}

async function callWhileCanvasRuns(statement: string): Promise<void> {
  await canvas.runScript(
    `globalThis.timer = setInterval(() => { for (let count = 0; count < 200; count++) ${statement}; })`,
  );
  await callRepeatedly();
  await canvas.runScript("clearInterval(timer)");
}

// Exits with the code that the measurements have set.
process.exit();
