/*
 * Checks the window, its embedded pages and the transport between them and the main process,
 * inside the shell itself and without the rest of the app. The module level creates the shell, the
 * transport and two text servers; `beforeAll` then installs the egress floor and a scheme handler
 * before it opens the one window that the tests share. Tests act from two sides: scripts run in a
 * page call its bridges, while the transport sends requests and events from the main process.
 * Those that need real keys, clicks or a crash attach a driver through the devtools port. As the
 * window is shared, a test that reloads or crashes the page waits until it is loaded again.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import { createDesktopServer } from "@kyr/desktop-protocol/server.ts";
import { createDesktopShell } from "@kyr/shell/create-desktop-shell.ts";
import type { ShellPage } from "@kyr/shell/page.ts";
import type { EmbeddedView, ShellWindow } from "@kyr/shell/window.ts";
import { freePort } from "@kyr/test-kit/free-port.ts";
import { stopPageClock } from "@kyr/test-kit/stop-timers.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { afterAll, beforeAll, expect, test } from "vitest";
import { appFilesAround } from "../app/app-files.ts";
import { APP_PAGE_URL, APP_SCHEME_PRIVILEGE } from "../pages/app-protocol.ts";
import { installPageEgressFloor } from "../pages/page-egress.ts";
import { createShellServerTransport, peerIdOf } from "../pages/shell-server-transport.ts";
import { driveWindow, serveText } from "../testing/running-app.ts";
import {
  createOverlayView,
  createViewerPageView,
  createWindow,
  type PageParts,
} from "../window/main-window.ts";
import { createNativeDialogs } from "../window/native-dialogs.ts";

/**
 * The pieces around a window, put together as the app does it, but with a page of this test's own:
 * it has no content security policy, so that only the egress floor stands between it and the network.
 */

const devToolsPort = await freePort();
const shell = createDesktopShell({
  name: "Tessary",
  version: "0",
  appFolder: resolve("."),
  automation: { devToolsPort },
});
shell.app.userDataFolder = temporaryFolder();
shell.registerSchemes([APP_SCHEME_PRIVILEGE]);
const { session } = shell;

const transport = createShellServerTransport({
  messages: shell.messages,
  // A function, because `window` is declared further down and assigned in `beforeAll`; reading it
  // here at once would throw.
  canvasSender: () => window.page,
});
// One stub is enough, since the tests look at the names of the API's methods in the page and at
// events, but have no API method answered.
createDesktopServer({ sendPrompt: async () => {} } as unknown as DesktopApi, transport);

/**
 * Two servers on the same machine that differ in their port: the floor is told of the first one
 * alone, so the second shows that being local doesn't open the way.
 */
const cloud = await serveText("cloud");
const local = await serveText("local");
let window: ShellWindow;
let parts: PageParts;

beforeAll(async () => {
  await shell.app.whenReady();
  // The floor and the scheme handler have to be in place before `createWindow`, which starts
  // loading the page by itself.
  await installPageEgressFloor({
    app: shell.app,
    session,
    appRendererUrl: APP_PAGE_URL,
    cloudServerUrl: cloud.origin,
  });
  // Answers with the same page whatever the path or query, which is why `?viewer=visible` and
  // `?overlay=chat` load as well.
  session.handleScheme("kyr-app", async () => ({
    status: 200,
    headers: { "Content-Type": "text/html" },
    body: "<!doctype html><title>Test</title><p>Page</p>",
  }));
  const files = appFilesAround(resolve("out/main"));
  parts = { shell, files, transport };
  window = createWindow({
    ...parts,
    rendererUrl: APP_PAGE_URL,
    env: {},
    fatal: async (_, error) => {
      throw error;
    },
  });
  // Nothing may be awaited between `createWindow` and this call, or the page could be loaded
  // before anyone listens.
  await loaded(window.page);
});

afterAll(() => {
  window.close();
  cloud.close();
  local.close();
});

/**
 * Waits for the next load and doesn't ask whether the page is loaded already, so it has to be
 * called while a load is still under way. The listener removes itself after the first event.
 */
function loaded(page: ShellPage): Promise<void> {
  return new Promise((done) => {
    const stop = page.on("loaded", () => {
      stop();
      done();
    });
  });
}

/**
 * Gives the value of the script's last expression, and waits for it if it is a promise. Many
 * scripts end in `; 0` so that a plain number comes back instead of what their last call returned.
 */
const run = (script: string) => window.page.runScript(script);
/**
 * A fetch that fails for whatever reason counts as "blocked"; `JSON.stringify` turns the address
 * into a quoted literal for the script.
 */
const fetched = (url: string) =>
  run(`fetch(${JSON.stringify(url)}).then((r) => r.text(), () => "blocked")`);

test("a page reaches the cloud server and nothing else on this machine", async () => {
  const { port } = new URL(local.origin);
  expect(await fetched(cloud.origin)).toBe("cloud");
  for (const host of ["127.0.0.1", "localhost", "[::1]", "0.0.0.0", "127.1"]) {
    expect(await fetched(`http://${host}:${port}`)).toBe("blocked");
  }
  expect(await fetched("https://outside.example")).toBe("blocked");
});

test("the main process gets work done by the page, byte arrays included", async () => {
  // The bytes 0 and 255 are the two ends of the range, and `toEqual` also checks that a
  // `Uint8Array` arrives and not a plain array or object.
  await run(`kyrDocumentBridge.onRequest(async (request) => {
    if (request.op === "readBytes") return { bytes: new Uint8Array([0, 255]), version: 3 };
    throw new Error("No " + request.op + ".");
  }); 0`);
  const peer = peerIdOf(window.page);
  expect(await transport.requestDocument(peer, { id: "d1", op: "readBytes" })).toEqual({
    bytes: new Uint8Array([0, 255]),
    version: 3,
  });
  await expect(transport.requestDocument(peer, { id: "d2", op: "dirty" })).rejects.toThrow(
    "No dirty.",
  );
  // The type allows any number as version, the schema doesn't allow -1. The message expected is
  // the schema's and not "No markSaved.", which the handler registered above would have thrown;
  // the final dot in the pattern asks for some detail after the dash.
  const malformed = { id: "d3", op: "markSaved", version: -1 } as const;
  await expect(transport.requestDocument(peer, malformed)).rejects.toThrow(
    /^documentRequest: payload did not match its schema — ./,
  );
});

test("canvas work is done by the main window's page", async () => {
  // The handler sends back what is left of the request without `op` and `id`. That leaves the
  // agent's id and a `tabId` of `undefined`, which `toEqual` treats like a missing key.
  await run("kyrCanvasBridge.onRequest(async ({ op, id, ...rest }) => rest); 0");
  const request = { id: "canvas1", agentId: "a", op: "closeTab", tabId: undefined } as const;
  expect(await transport.requestCanvas(request)).toEqual({ agentId: "a" });
});

test("events arrive in the order in which they were sent", async () => {
  await run("globalThis.seen = []; kyrIpc.on((event) => seen.push(event.agentId)); 0");
  const ids = Array.from({ length: 200 }, (_, index) => String(index));
  // All 200 are sent in one go without waiting, so that they are under way together. A swapped,
  // lost or doubled event would leave a list that no further polling can make equal.
  for (const agentId of ids) transport.publish({ type: "agent-removed", agentId });
  await expect.poll(() => run("seen")).toEqual(ids);
});

test("a listener that fails is logged, and the others still get the event", async () => {
  const messages: string[] = [];
  const stop = window.page.on("console-message", ({ text }) => messages.push(text));
  // The failing listener is registered first, so the second hears the event only if the failure
  // doesn't end the delivery. The second also removes both of them while the event is still being
  // delivered, which must not disturb it and leaves nothing behind for later tests.
  await run(`globalThis.heard = [];
    const stops = [
      kyrIpc.on(() => { throw new Error("No ears."); }),
      kyrIpc.on(({ type }) => { heard.push(type); for (const stop of stops) stop(); }),
    ]; 0`);
  transport.publish({ type: "billing-completed" });
  await expect.poll(() => run("heard")).toEqual(["billing-completed"]);
  await expect.poll(() => messages.join()).toContain("No ears.");
  stop();
});

test("a page has its own globals and no way around them", async () => {
  // `getOwnPropertyNames` also lists properties that aren't enumerable, so a global can't escape
  // the list by being hidden from `Object.keys`.
  const globals = `Object.getOwnPropertyNames(globalThis).filter((name) => /kyr/i.test(name)).sort()`;
  expect(await run(globals)).toEqual([
    "kyrCanvasBridge",
    "kyrChrome",
    "kyrCrashRelay",
    "kyrDocumentBridge",
    "kyrDroppedFiles",
    "kyrIpc",
  ]);
  expect(await run("kyrChrome.inlineTitleBar")).toBe(false);
  // Has to be adjusted whenever a member is added to `kyrIpc` or taken away, so that none reaches
  // the page unnoticed.
  expect(await run("Object.keys(kyrIpc).length")).toBe(113);
  // Outside strict mode an assignment to a read-only property is ignored without an error, so the
  // proof is that the method is still a function afterwards.
  expect(await run("kyrIpc.getAppInfo = 1; kyrIpc = 1; typeof kyrIpc.getAppInfo")).toBe("function");
});

test("a page stays where it is, opens no window and gets no permission", async () => {
  await run(`location.href = "https://outside.example"; 0`);
  // Even the app's own page under another query is refused. The address is compared at the end,
  // after the other round trips, so that a navigation has had time to happen.
  await run(`location.href = ${JSON.stringify(`${APP_PAGE_URL}?viewer=visible`)}; 0`);
  expect(await run("String(window.open('https://outside.example'))")).toBe("null");
  expect(
    await run("navigator.permissions.query({ name: 'geolocation' }).then((p) => p.state)"),
  ).toBe("denied");
  expect(window.page.url).toBe(APP_PAGE_URL);
});

test("a document request ends when its page is loaded anew, not at an anchor", async () => {
  // The handler's promise stays open for good, so that only the page's going away can end the
  // request.
  await run("kyrDocumentBridge.onRequest(() => new Promise(() => {})); 0");
  const waiting = transport.requestDocument(peerIdOf(window.page), { id: "d9", op: "dirty" });
  // Caught at once, so that the rejection has a handler whenever it comes; it also turns the
  // message into an ordinary value for the race below.
  const outcome = waiting.catch((error: Error) => error.message);
  await run("location.hash = 'part'; 0");
  // The round trip to the page gives the change of anchor time to take effect. Had it ended the
  // request, the error's message would win the race.
  expect(await Promise.race([outcome, run("'still waiting'")])).toBe("still waiting");
  window.page.reload();
  expect(await outcome).toBe(
    "the page holding this document went away before the operation finished",
  );
  // The rejection comes when the old page goes, before the new one is loaded, so this listener is
  // in time. The next test needs the page in place.
  await loaded(window.page);
});

test("a page that crashes ends what it was asked, and works again once it is reloaded", async () => {
  const driver = await driveWindow(devToolsPort, []);
  const context = driver.window.context();
  // Two sessions are needed: the one inside goes down with the page, and the one around it can
  // still ask where the focus is.
  const around = await context.newCDPSession(driver.window);
  const inside = await context.newCDPSession(driver.page);
  await run("kyrDocumentBridge.onRequest(() => new Promise(() => {})); 0");
  // Both are asked before the crash, and `allSettled` handles their rejections from the start. One
  // is a request through the transport, the other a script, and each ends with a message of its
  // own.
  const outcomes = Promise.allSettled([
    transport.requestDocument(peerIdOf(window.page), { id: "d10", op: "readBytes" }),
    run("new Promise(() => {})"),
  ]);
  // Not awaited, because the page that would answer is the one that crashes; a rejection of the
  // command is expected and dropped.
  inside.send("Page.crash").catch(() => {});
  expect(await outcomes).toMatchObject([
    { reason: { message: expect.stringContaining("went away before the operation finished") } },
    { reason: { message: "the page has gone" } },
  ]);
  // Else the menu's keys would go to the page that is no more.
  const expression = "document.activeElement.tagName";
  await expect
    .poll(() => around.send("Runtime.evaluate", { expression }))
    .toMatchObject({ result: { value: "BODY" } });
  window.page.reload();
  await loaded(window.page);
  // "Test" is the title of the page served above and "object" the type of `kyrIpc`, so both the
  // page and its bridge are back.
  expect(await run("document.title + typeof kyrIpc")).toBe("Testobject");
  await driver.close();
});

test("a viewer page can only serve its document and report what happens to it", async () => {
  const { page } = createViewerPageView(parts, window, "underneath");
  await page.loadUrl(`${APP_PAGE_URL}?viewer=visible`);
  const events: unknown[] = [];
  transport.onViewerEvent((peer, event) => events.push([peer, event]));
  const globals = `Object.getOwnPropertyNames(globalThis).filter((name) => /kyr/i.test(name)).sort()`;
  expect(await page.runScript(globals)).toEqual(["kyrDocumentBridge", "kyrViewerEvents"]);
  // This first event isn't expected to come through. It is sent before the second one, so that it
  // would be in the list by the time the second arrives.
  await page.runScript("kyrViewerEvents.pageChanged({ pageIndex: 1 }); 0");
  await page.runScript("kyrViewerEvents.documentEdited(); 0");
  await expect.poll(() => events).toEqual([[peerIdOf(page), { type: "document-edited" }]]);
  page.close();
});

test("the chat overlay stays above a viewer that comes later", async () => {
  const overlay = createOverlayView(parts, window);
  const viewer = createViewerPageView(parts, window, "on-top");
  const driver = await driveWindow(devToolsPort, []);
  // Reads the stacking order from the frame that shows the page. A `zIndex` of `auto` would become
  // `NaN`, whose difference is not greater than 0, so the poll goes on until both have a number.
  const heightOf = ({ page }: EmbeddedView) =>
    driver.window
      .locator(`iframe[data-id="${page.id}"]`)
      .evaluate((frame) => Number(getComputedStyle(frame).zIndex));
  await expect
    .poll(async () => (await heightOf(overlay)) - (await heightOf(viewer)))
    .toBeGreaterThan(0);
  await driver.close();
  for (const { page } of [overlay, viewer]) page.close();
});

test("the chat overlay's page has the desktop methods and gets events", async () => {
  const { page } = createOverlayView(parts, window);
  await page.loadUrl(`${APP_PAGE_URL}?overlay=chat`);
  await page.runScript("globalThis.seen = []; kyrIpc.on(({ type }) => seen.push(type)); 0");
  // No receiver is named: a published event reaches the overlay's page as it reaches the main
  // window's.
  transport.publish({ type: "billing-completed" });
  await expect.poll(() => page.runScript("seen")).toEqual(["billing-completed"]);
  page.close();
});

test("native dialogs are answered with the keys alone, and with the mouse", async () => {
  const driver = await driveWindow(devToolsPort, []);
  const { keyboard } = driver.window;
  const { askAboutUnsavedChanges, chooseDocumentFile } = createNativeDialogs({
    dialogs: shell.dialogs,
    mainWindow: () => window,
    env: {},
  });
  // Takes the question as a promise that is already running, waits until a dialog of either role
  // is there, acts on it, and then gives what the question was answered with.
  const answering = async <T>(question: Promise<T>, answer: () => Promise<void>) => {
    await driver.window.getByRole("dialog").or(driver.window.getByRole("alertdialog")).waitFor();
    await answer();
    return question;
  };
  const press = async (...keys: string[]) => {
    for (const key of keys) await keyboard.press(key);
  };
  // Waits until the dialog is no longer marked as disabled, which is the state in which it ignores
  // keys.
  const pressLater = async (...keys: string[]) => {
    await driver.window.locator("dialog:not([aria-disabled])").waitFor();
    await press(...keys);
  };

  const ask = () => askAboutUnsavedChanges("contracts/Lease.docx");
  // The first keys may be meant for the text that the person is writing.
  const clock = await stopPageClock((script) => driver.window.evaluate(script));
  // With the clock stopped, the first three keys fall into the time in which the dialog is
  // disabled. Of the later ones, Enter does nothing while no button is chosen, and two Tabs lead
  // to Discard. Had the early Tab counted, the third Tab would have led elsewhere.
  const typeOn = async () => {
    await press("Tab", "Enter", "Space");
    await clock.goOn();
    await pressLater("Enter", "Tab", "Tab", "Enter");
  };
  expect(await answering(ask(), typeOn)).toBe("discard");
  // So are those after a key of text, for another second.
  const turnAway = async () => {
    await pressLater("Tab", "a", "Enter", "Tab", "Enter");
    await pressLater("Tab", "Enter");
  };
  // One Tab leads to Save, where two led to Discard above. So the Tabs before and just after the
  // letter must not count, or the answer would be another one.
  expect(await answering(ask(), turnAway)).toBe("save");
  expect(await answering(ask(), () => press("Escape"))).toBe("cancel");
  const discard = driver.window.getByRole("button", { name: "Discard" });
  expect(await answering(ask(), () => discard.click())).toBe("discard");

  const folder = temporaryFolder();
  const document = join(folder, "papers", "Lease.pdf");
  mkdirSync(join(folder, "papers"));
  writeFileSync(document, "%PDF-");
  // Enter in the path field lists that folder, Enter on a folder goes into it, and Enter on a file
  // answers the question with its full path.
  const chosen = await answering(chooseDocumentFile(), async () => {
    await driver.window.getByLabel("Path").fill(folder);
    await press("Enter");
    await driver.window.getByRole("option", { name: "papers" }).waitFor();
    await press("Tab", "Tab");
    await driver.window.getByRole("option", { name: "papers" }).press("Enter");
    await driver.window.getByRole("option", { name: "Lease.pdf" }).press("Enter");
  });
  expect(chosen).toBe(document);
  await driver.close();
});
