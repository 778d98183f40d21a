/*
 * Measures how long the app takes from its launch to a window with sidebar buttons, relative to
 * opening a bare browser window. The subject polls the DevTools port until the page answers that
 * it is usable. Either side leaves its way of closing in a shared variable, which cleanUp then
 * calls.
 */
import { once } from "node:events";
import { setTimeout as pause } from "node:timers/promises";
import { openBareWindow } from "@kyr/shell/testing/bare-browser.ts";
import { compare } from "@kyr/test-kit/bench.ts";
import { freePort } from "@kyr/test-kit/free-port.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { launchApp } from "../testing/running-app.ts";

/** Resolves in the window's page at the first frame that has the sidebar's buttons. */
const IS_USABLE = `new Promise((resolve) => {
  const look = () => document.querySelector("#root aside button") ? resolve(true) : requestAnimationFrame(look);
  requestAnimationFrame(look);
})`;

/**
 * Made once and not per round, so later starts find the data that earlier ones left.
 */
const [userData, bareData, configHome] = [temporaryFolder(), temporaryFolder(), temporaryFolder()];

let close: () => Promise<unknown>;

await compare({
  name: "the app, from its start to a usable window, against a bare Chromium window",
  limit: 2.5,
  async subject() {
    const port = await freePort();
    const app = launchApp(userData, {
      KYR_DEVTOOLS_PORT: String(port),
      XDG_CONFIG_HOME: configHome,
      // Takes the place of a sign-in.
      VELTRANE_TAVRI_PROCESSOR_API_KEY: "bench",
    });
    // A test driver takes longer to attach than the app takes to start, so the page is asked directly.
    while (!(await isUsable(port).catch(() => false))) await pause(25);
    close = () => {
      app.kill();
      return once(app, "exit");
    };
  },
  async baseline() {
    close = await openBareWindow(bareData);
  },
  // The arrow reads close when it is called; passed directly, it would be read before either side
  // has set it.
  cleanUp: () => close(),
});

/**
 * Throws while nothing listens on the port yet, which the caller counts as not usable. A port that
 * answers without listing the page gives false.
 */
async function isUsable(port: number): Promise<boolean> {
  const listing = await fetch(`http://127.0.0.1:${port}/json/list`);
  const targets: { url: string; webSocketDebuggerUrl: string }[] = await listing.json();
  const page = targets.find(({ url }) => url.endsWith("/index.html"));
  if (!page) return false;
  const socket = new WebSocket(page.webSocketDebuggerUrl);
  await once(socket, "open");
  // With awaitPromise the reply comes only when the promise settles, so one message is enough.
  const params = { expression: IS_USABLE, awaitPromise: true };
  socket.send(JSON.stringify({ id: 1, method: "Runtime.evaluate", params }));
  const [{ data }] = await once(socket, "message");
  socket.close();
  // An error reply has no inner result and gives false, so the caller asks again.
  return JSON.parse(data).result?.result.value === true;
}
