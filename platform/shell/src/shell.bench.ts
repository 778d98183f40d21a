import { compare } from "@kyr/test-kit/bench.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { openAndCloseBareWindow } from "./testing/bare-browser.ts";
import { DESK_URL, startTestShell } from "./testing/test-shell.ts";
import type { ShellWindow } from "./window.ts";

const SIZE = 50_000_000;
const BYTES = new Uint8Array(SIZE).fill(7);
const ROUND_TRIPS = 200;

const { shell, openWindow } = await startTestShell({
  "/index.html": "<!doctype html><title>Desk</title>",
  "/bytes": "x".repeat(SIZE),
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
    // The next one waits until the browser of this one has ended.
    window.close();
  },
  baseline: () => openAndCloseBareWindow(bareData),
});

const window = await openPage();
const { page } = window;
shell.messages.handle("call", (_, value) => value);
await compare({
  name: "a message and its answer against an empty script",
  limit: 3,
  subject: () =>
    page.runScript(`(async () => {
    for (let count = 0; count < ${ROUND_TRIPS}; count++) await desk.call(count);
  })()`),
  async baseline() {
    for (let count = 0; count < ROUND_TRIPS; count++) await page.runScript("0");
  },
});

await page.runScript("desk.hear((bytes) => desk.tell(bytes)); 0");
await compare({
  name: "50 MB to a page and back against one fetch of them",
  limit: 3,
  async subject() {
    const back = Promise.withResolvers<unknown>();
    const stop = shell.messages.on("tell", (_, value) => back.resolve(value));
    page.send("hear", BYTES);
    await back.promise;
    stop();
  },
  baseline: () =>
    page.runScript("fetch('/bytes').then((answer) => answer.arrayBuffer()).then(() => 0)"),
});
// With the code that the measurements set.
process.exit();
