import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { guardFromStrayPresses } from "@kyr/node-kit/press-guard.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { freePort } from "@kyr/test-kit/free-port.ts";
import { stopPageClock } from "@kyr/test-kit/stop-timers.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import type { Locator } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { browserPath } from "./chromium/browser-process.ts";
import { BROWSER_SETTING } from "./find-chromium.mjs";
import type { PageFrame, ScriptTarget } from "./page.ts";
import { connectDriver, type Driver } from "./testing/driver.ts";
import { FORGE_BRIDGE, NESTED, THEFTS } from "./testing/page-attacks.ts";
import { DESK_URL, startTestShell, type TestShell } from "./testing/test-shell.ts";
import type { PageSettings, ShellWindow } from "./window.ts";

/**
 * What a canvas page may try. The shell runs in the test's own process, so a failure that would end
 * the app fails the run as an unhandled error.
 */

const PAGES = {
  "/index.html": `<!doctype html><title>Desk</title><input id="composer"><div id="frames"></div>`,
  "/view.html": `<!doctype html><title>Document</title><input id="field">`,
  "/": `<!doctype html><title>Canvas</title>
    <meta http-equiv="Content-Security-Policy" content="default-src 'none'; script-src 'unsafe-inline'">
    <input id="field">
    <script>
      const add = (tag, fields) => document.body.appendChild(Object.assign(document.createElement(tag), fields));
    </script>`,
};

const VIEW_URL = "kyr-app://document/";

const folder = temporaryFolder();
const home = temporaryFolder();
const networkLog = join(folder, "network.json");
const saves = vi.fn();
let host: TestShell;
let window: ShellWindow;
let driver: Driver;
let canvas: PageFrame;
let canvasCount = 0;
let devToolsPort: number;

beforeAll(async () => {
  const loggingBrowser = join(folder, "browser");
  const script = `#!/bin/sh\nexec "${browserPath()}" --log-net-log="${networkLog}" "$@"`;
  writeFileSync(loggingBrowser, script, { mode: 0o755 });
  vi.stubEnv(BROWSER_SETTING, loggingBrowser);
  // The file dialogs begin there. Other runs of these tests may be at work in the person's own.
  vi.stubEnv("HOME", home);
  devToolsPort = await freePort();
  host = await startTestShell(PAGES, { devToolsPort });
  await host.shell.session.setProxy({ proxy: "socks5://127.0.0.1:1", bypass: "<-loopback>" });
  host.shell.messages.handle("call", (_, value) => value);
  const save = { label: "Save", accelerator: "CmdOrCtrl+S", action: saves };
  host.shell.setApplicationMenu([{ label: "File", items: [save] }]);
  window = host.openWindow();
  await window.page.loadUrl(DESK_URL);
});

afterAll(() => window.close());

beforeEach(async () => {
  canvas = await addCanvas();
});

afterEach(async () => {
  await driver?.disconnect();
  expect(await window.page.runScript("desk.call('alive')")).toBe("alive");
  await window.page.runScript("document.getElementById('frames').replaceChildren()");
});

async function addCanvas(): Promise<PageFrame> {
  const url = `kyr-canvas://page${++canvasCount}/`;
  await window.page.runScript(`new Promise((resolve) => {
    const frame = document.createElement("iframe");
    frame.setAttribute("sandbox", "allow-scripts allow-same-origin allow-forms");
    frame.src = "${url}";
    frame.onload = () => resolve(0);
    document.getElementById("frames").append(frame);
  })`);
  return window.page.frames().find((frame) => frame.url === url)!;
}

/** Only the tests that need a driver connect one, because it would read the console itself. */
async function usePerson() {
  driver = await connectDriver(devToolsPort);
  const page = driver.page.frameLocator("iframe").first();
  return {
    keyboard: driver.page.keyboard,
    composer: page.locator("#composer"),
    field: page.frameLocator("iframe").first().locator("#field"),
  };
}

async function inspectCanvas() {
  await usePerson();
  const frame = driver.page.frames().find((frame) => frame.url().includes("kyr-canvas"))!;
  return driver.page.context().newCDPSession(frame);
}

const uploadOf = (body: string) => `{
  const { fetch } = globalThis;
  globalThis.fetch = (url) => fetch(url, { method: "POST", body: ${body} });
  new Uint8Array(100_000);
}`;

test.each<[string, string, string | undefined]>([
  ["logs 90 MB", `console.error("\\x01".repeat(90e6))`, undefined],
  ["returns 300 MB", "new Uint8Array(300e6)", "too large"],
  ["returns 20 million numbers", `Array.from({ length: 20e6 }, () => 0)`, "too large"],
  ["throws 300 MB", `throw new Error("x".repeat(150e6))`, "too large"],
  [
    "answers with 90 MB of escapes past the shell's coding",
    `const huge = "\\x01".repeat(90e6);
     JSON.stringify = () => huge;
     Array.prototype.reduce = () => 0;`,
    "too large",
  ],
  [
    "aborts the upload of its result",
    `{
      const { fetch } = globalThis;
      globalThis.fetch = (url, init) => fetch(url, { ...init, signal: AbortSignal.timeout(30) });
      new Uint8Array(250e6);
    }`,
    "did not send",
  ],
  [
    "only pretends to upload",
    "globalThis.fetch = async () => {}; new Uint8Array(1e5)",
    "did not send",
  ],
  ["announces four billion parts", uploadOf("Uint32Array.of(4e9, 1)"), "malformed"],
  ["uploads what is no value", uploadOf("Uint32Array.of(1, 4, 0)"), "JSON"],
  [
    "starts uploads that nobody asked for",
    `Promise.allSettled(Array.from({ length: 100 }, (_, index) =>
      fetch("/.kyr-shell/" + index, { method: "POST", body: "x" }))).then(() => {})`,
    undefined,
  ],
])("the app keeps running when a page %s", async (_, source, failure) => {
  const outcome = canvas.runScript(source).then(() => undefined, String);
  expect(await outcome).toEqual(failure && expect.stringContaining(failure));
});

test("a page's logging never reaches the main process", async () => {
  const messages = vi.fn();
  const stop = window.page.on("console-message", messages);
  await canvas.runScript(`console.error("Noise"); reportError(new Error("Noise"))`);
  await window.page.runScript(`console.error("Own")`);
  expect(messages.mock.calls.map(([{ text }]) => text)).toEqual(["Own"]);
  stop();
});

test.each([
  ["errors", "", `reportError(new Error("Noise"))`],
  ["rejections", "", `Promise.reject(new Error("Noise"))`],
  [
    "errors in a rewritten document",
    "Event.prototype.preventDefault = () => {}; document.open(); document.close()",
    `reportError(new Error("Noise"))`,
  ],
])("only the first of a flood of uncaught %s are reported", async (_, prepare, fail) => {
  const session = await inspectCanvas();
  let reported = 0;
  session.on("Runtime.exceptionThrown", () => reported++);
  await session.send("Runtime.enable");
  const seconds = await canvas.runScript(`(async () => {
    ${prepare};
    const start = performance.now();
    for (let count = 0; count < 5000; count++) ${fail};
    await new Promise((resolve) => setTimeout(resolve, 50));
    return Math.ceil((performance.now() - start) / 1000);
  })()`);
  await session.send("Runtime.disable");
  expect(reported).toBeGreaterThanOrEqual(50);
  expect(reported).toBeLessThanOrEqual(50 * (Number(seconds) + 1));
});

test("a busy page holds up no other", async () => {
  const other = await addCanvas();
  canvas.runScript("for (;;) {}").catch(() => {});
  expect(await other.runScript("new Promise((resolve) => setTimeout(resolve, 100, 1))")).toBe(1);
});

test("a page's crash is not the window's", async () => {
  const [gone, crashed] = [vi.fn(), vi.fn()];
  const stops = [host.shell.app.on("process-gone", gone), window.on("crashed", crashed)];
  (await inspectCanvas()).send("Page.crash").catch(() => {});
  await expect.poll(() => gone).toHaveBeenCalled();
  expect(crashed).not.toHaveBeenCalled();
  for (const stop of stops) stop();
});

test.each([
  ["the page that holds it", "parent", undefined],
  ["the window's own document", "top", undefined],
  ["the page from a sandboxed frame", "parent.parent", "allow-scripts"],
])("a page that floods %s with messages is ended", async (_, target, sandbox) => {
  const [gone, crashed] = [vi.fn(), vi.fn()];
  const stops = [host.shell.app.on("process-gone", gone), window.page.on("crashed", crashed)];
  const flood = `setInterval(() => { for (let i = 0; i < 20_000; i++) ${target}.postMessage(i, "*") }, 1)`;
  const srcdoc = JSON.stringify(`<script>${flood}</script>`);
  const source = sandbox ? `add("iframe", { sandbox: "${sandbox}", srcdoc: ${srcdoc} })` : flood;
  canvas.runScript(`${source}; 0`).catch(() => {});
  await expect.poll(() => gone).toHaveBeenCalled();
  expect(await window.page.runScript("desk.call(1)")).toBe(1);
  expect(crashed).not.toHaveBeenCalled();
  for (const stop of stops) stop();
});

const COOKIE = "Domain=kyr-canvas.localhost; SameSite=None; Secure; Partitioned";
const COOKIE_INIT = `{ name: "store", value: "1", domain: "kyr-canvas.localhost", sameSite: "none", partitioned: true }`;

test.each([
  ["document.cookie", `document.cookie = "plain=1; ${COOKIE}"`],
  ["the cookie store", `cookieStore.set(${COOKIE_INIT})`],
  ["a nested frame's cookie store", `${NESTED}.cookieStore.set(${COOKIE_INIT})`],
])("pages share no cookie through %s", async (_, source) => {
  await canvas.runScript(source).catch(() => {});
  await usePerson();
  const { cookies } = await driver.devTools.send("Storage.getCookies");
  expect(cookies).toEqual([]);
});

test.each(THEFTS)(
  "a page can't take the keyboard by %s, even just after a click in it",
  async (_, steal) => {
    const { field } = await usePerson();
    await expectNoTheft(canvas, field, steal);
  },
);

test("nor can scripts in a view that are not the app's, however they try", async () => {
  const view = addForeignView();
  await view.page.loadUrl(VIEW_URL);
  await usePerson();
  const frame = driver.page.frames().find((frame) => frame.url().includes("document.kyr-app"))!;
  for (const [, steal] of THEFTS) await expectNoTheft(view.page, frame.locator("#field"), steal);

  // A click or Tab of the person's moves the keyboard, and the view may then move it within.
  await frame.locator("#field").click();
  await view.page.runScript(`add("textarea").focus()`);
  await driver.page.keyboard.type("own");
  expect(await view.page.runScript("document.activeElement.value")).toBe("own");
  view.page.close();
});

test("a view finds nothing that the scripts in an earlier one have stored", async () => {
  async function openAndStore() {
    const view = addForeignView();
    await view.page.loadUrl(VIEW_URL);
    const seen = await view.page.runScript("[location.host, localStorage.heard ?? null]");
    await view.page.runScript("localStorage.heard = 'secret'; 0");
    view.page.close();
    return seen;
  }
  // The address is free again once the earlier page has gone.
  const first = await openAndStore();
  await expect.poll(openAndStore).toEqual(first);
});

test("a script in a view can't speak for the view's bridge", async () => {
  const unexposed = vi.fn();
  host.shell.messages.handle("unexposed", unexposed);
  const view = addForeignView({ bridgeScript: host.bridgeScript });
  await view.page.loadUrl(VIEW_URL);
  expect(await view.page.runScript(FORGE_BRIDGE)).toBe("own");
  expect(unexposed).not.toHaveBeenCalled();
  view.page.close();
});

test("scripts in a view offer one download for each click in it, and what the person does then saves nothing", async () => {
  const view = addForeignView({ savesDownloads: true });
  await view.page.loadUrl("kyr-app://document/view.html");
  await usePerson();
  const { keyboard, mouse } = driver.page;
  const dialog = driver.page.getByRole("dialog", { name: "Save a copy" });
  const save = dialog.getByRole("button", { name: "Save" });
  const saved = join(home, "a.sh");
  writeFileSync(join(home, "present.sh"), "");
  const offer = `for (let i = 0; i < 9; i++)
    Object.assign(document.createElement("a"), { download: "a.sh", href: "data:," }).click()`;
  await view.page.runScript(`${offer}; 0`);
  await view.page.runScript(`onclick = (event) => { if (event.target === field) ${offer} }; 0`);
  expect(await dialog.count()).toBe(0);
  const frame = driver.page.frames().find((frame) => frame.url().includes("document.kyr-app"))!;
  const clock = await stopPageClock((script) => driver.page.evaluate(script));
  await frame.locator("#field").click();
  await dialog.waitFor();
  // A double click on a file in the list saves beside it.
  const entry = (await dialog.getByRole("option", { name: "present.sh" }).boundingBox())!;
  await mouse.dblclick(entry.x + 5, entry.y + 5);
  await keyboard.type("\tas agreed\n\n", { delay: 50 });
  const { x, y, width, height } = (await save.boundingBox())!;
  // The person goes on clicking at one place for longer than a second.
  for (let count = 0; count < 3; count++) {
    await clock.advance(900);
    await mouse.click(x + width / 2, y + height / 2);
  }
  expect(await dialog.getByRole("textbox", { name: "Name" }).inputValue()).toBe("a.sh");
  expect(existsSync(saved)).toBe(false);
  await clock.goOn();
  const name = dialog.getByRole("textbox", { name: "File name" });
  await expect.poll(() => name.evaluate((field) => field === document.activeElement)).toBe(true);
  await keyboard.type("my notes\n");
  await expect.poll(() => dialog.count()).toBe(0);
  const told = driver.page.getByRole("alertdialog", { name: "“my notes.sh” is saved" });
  await told.getByText(`The copy is in “${home}”.`).waitFor();
  expect(existsSync(join(home, "my notes.sh"))).toBe(true);
  await told.getByRole("button", { name: "OK" }).click();
  expect(existsSync(saved)).toBe(false);
  view.page.close();
});

test("what a dialog or menu has covered takes no press that was meant for that", async () => {
  const view = addForeignView({ savesDownloads: true });
  await view.page.loadUrl(`${VIEW_URL}view.html`);
  const { composer } = await usePerson();
  const { keyboard, mouse } = driver.page;
  const saved = join(home, "covered.sh");
  await view.page.runScript(`onclick = () => {
    Object.assign(document.createElement("a"), { download: "covered.sh", href: "data:," }).click();
  }; 0`);
  const frame = driver.page.frames().find((frame) => frame.url().includes("document.kyr-app"))!;
  await frame.locator("#field").click();
  await driver.page.getByRole("dialog", { name: "Save a copy" }).waitFor();
  void host.shell.dialogs.showOpenDialog({ title: "Cover", pick: "file" });
  await window.page.runScript(`{
    const question = document.getElementById("composer");
    (${guardFromStrayPresses})(question);
    globalThis.changes = [];
    new MutationObserver(() => changes.push(question.ariaDisabled)).observe(question, { attributes: true });
    0;
  }`);
  const dialogs = driver.page.locator("dialog:not([aria-disabled])");
  await expect.poll(() => dialogs.count()).toBe(2);
  await expect.poll(() => window.page.runScript("changes.splice(0).at(-1)")).toBeNull();
  const save = dialogs.getByRole("button", { name: "Save", includeHidden: true });
  const { x, y, width, height } = (await save.boundingBox())!;
  const clock = await stopPageClock((script) => driver.page.evaluate(script));
  await keyboard.press("Escape");
  await expect.poll(() => driver.page.locator("dialog").count()).toBe(1);
  await mouse.click(x + width / 2, y + height / 2);
  await clock.goOn();
  await save.click({ trial: true });
  expect(existsSync(saved)).toBe(false);
  expect(await window.page.runScript("changes")).toContain("true");
  await keyboard.press("Escape");
  view.page.close();

  // A menu covers the question, too, until it is clicked.
  await window.page.runScript("globalThis.clicks = 0; composer.onclick = () => { clicks++ }; 0");
  await expect.poll(() => window.page.runScript("composer.ariaDisabled")).toBeNull();
  const questionClock = await stopPageClock((script) => window.page.runScript(script));
  await driver.page.getByRole("menuitem", { name: "File" }).click();
  await questionClock.advance(1000);
  await driver.page.getByRole("menuitem", { name: "Save" }).dblclick({ delay: 50 });
  expect(await window.page.runScript("clicks")).toBe(0);
  await questionClock.goOn();
  await expect.poll(() => window.page.runScript("composer.ariaDisabled")).toBeNull();
  await composer.click();
  expect(await window.page.runScript("clicks")).toBe(1);
});

test("a page that asks for a file gets the one that the person chooses, not what they type on", async () => {
  const file = join(folder, "chosen.txt");
  writeFileSync(file, "chosen");
  const { keyboard, field } = await usePerson();
  const dialog = driver.page.getByRole("dialog", { name: "Choose a file" });
  await canvas.runScript(`{
    globalThis.heard = [];
    onclick = () => {
      const input = Object.assign(document.createElement("input"), { type: "file" });
      input.oncancel = () => heard.push("cancelled");
      input.onchange = async () => heard.push(await input.files[0].text());
      for (let i = 0; i < 5; i++) input.click();
    };
    0;
  }`);
  const clock = await stopPageClock((script) => driver.page.evaluate(script));
  await field.click();
  await dialog.waitFor();
  await keyboard.type("\t\t\t\n\n", { delay: 50 });
  expect(await dialog.count()).toBe(1);
  await clock.goOn();
  await keyboard.press("Escape");
  await expect.poll(() => canvas.runScript("heard")).toEqual(["cancelled"]);
  await field.click();
  await dialog.getByRole("textbox", { name: "Path" }).fill(folder);
  await keyboard.press("Enter");
  await dialog.getByRole("option", { name: "browser" }).click();
  await keyboard.type("ch");
  // Meanwhile the browser clears away what the page doesn't hold.
  const frame = driver.page.frames().find((each) => each.url().includes("canvas"))!;
  const devTools = await driver.page.context().newCDPSession(frame);
  for (let time = 0; time < 2; time++) await devTools.send("HeapProfiler.collectGarbage");
  await dialog.getByRole("button", { name: "Open" }).focus();
  await keyboard.press("Space");
  await expect.poll(() => canvas.runScript("heard")).toEqual(["cancelled", "chosen"]);
});

test.each([
  ["workers", "start(new Blob(['1']))"],
  [
    "workers of a worker",
    `start(new Blob(["onmessage = ({ data }) => setInterval(() => { for (let i = 0; i < 20; i++) new Worker(data).terminate() }, 5)"]))
      .postMessage(URL.createObjectURL(new Blob(["1"])))`,
  ],
])("a flood of %s in a view holds up no other page", async (_, source) => {
  const view = addForeignView();
  await view.page.loadUrl("kyr-app://document/view.html");
  await view.page.runScript(`{
    const start = (script) => new Worker(URL.createObjectURL(script));
    setInterval(() => { for (let i = 0; i < 20; i++) ${source}; }, 5);
    0;
  }`);
  await new Promise((resolve) => setTimeout(resolve, 1000));
  expect(await window.page.runScript("desk.call(1)")).toBe(1);
  view.page.close();
});

function addForeignView(settings: Partial<PageSettings> = {}) {
  const view = window.addView({ devTools: false, runsForeignScripts: true, ...settings }, "on-top");
  view.setBounds({ x: 600, y: 300, width: 300, height: 200 });
  return view;
}

/** Types into the composer while the page tries to take the keyboard, just after a click in it. */
async function expectNoTheft(page: ScriptTarget, field: Locator, steal: string): Promise<void> {
  const { keyboard } = driver.page;
  const composer = driver.page.frameLocator("iframe").first().locator("#composer");
  await field.click();
  await composer.fill("");
  await composer.click();
  await expect.poll(() => page.runScript("document.hasFocus()")).toBe(false);
  await window.page.runScript(
    "globalThis.wasLeft = false; composer.onblur = () => { wasLeft = true }; 0",
  );
  await page.runScript(`new Promise((resolve) => {
    let rounds = 0;
    const timer = setInterval(() => { ${steal}; if (++rounds === 20) resolve(clearInterval(timer)); }, 1);
  })`);
  await expect.poll(() => page.runScript("document.hasFocus()")).toBe(false);
  await expect.poll(() => window.page.runScript("document.activeElement.id")).toBe("composer");
  await keyboard.type("secret", { delay: 10 });
  expect(await composer.inputValue()).toBe("secret");
  expect(await window.page.runScript("wasLeft")).toBe(false);
}

test("a page can't hold on to the keyboard, and the click that takes it away still counts", async () => {
  const { keyboard, composer, field } = await usePerson();
  await field.click();
  await canvas.runScript("onblur = field.onblur = () => field.focus(); 0");
  await window.page.runScript(`globalThis.log = [];
    composer.value = "";
    composer.onblur = () => log.push("left");
    composer.onclick = () => log.push(navigator.userActivation.isActive);
    0`);
  await composer.click({ delay: 1000 });
  await keyboard.type("secret", { delay: 10 });
  expect(await window.page.runScript("[composer.value, ...log]")).toEqual(["secret", true]);
});

test("the person's click and Tab move the keyboard into a page, which may then move it within", async () => {
  const { keyboard, composer, field } = await usePerson();
  await composer.click();
  await keyboard.press("Tab");
  await expect.poll(() => canvas.runScript("document.activeElement.id")).toBe("field");
  await composer.click();
  await field.click();
  await canvas.runScript(`add("textarea").focus()`);
  await keyboard.type("own");
  expect(await canvas.runScript("document.querySelector('textarea').value")).toBe("own");
});

const FORGE_COPIES = `{
  const documents = [document, ${NESTED}.document];
  for (const each of documents)
    each.addEventListener("copy", (event) => {
      event.preventDefault();
      event.clipboardData.setData("text/plain", "forged");
    });
  Object.defineProperty(Event.prototype, "type", { get: () => "copy" });
  globalThis.forge = () => { for (const each of documents) each.execCommand("Copy"); };
  onclick = forge;
  0;
}`;

test("neither a page nor a script in a view can fill the clipboard or take the pointer at a click", async () => {
  const view = addForeignView();
  await view.page.loadUrl(VIEW_URL);
  const { keyboard, composer, field } = await usePerson();
  const frame = driver.page.frames().find((frame) => frame.url().includes("document.kyr-app"))!;
  const pasted = async () => {
    await composer.fill("");
    await composer.click();
    await keyboard.press("ControlOrMeta+v");
    return composer.inputValue();
  };
  await composer.fill("own");
  await composer.selectText();
  await keyboard.press("ControlOrMeta+c");
  for (const [target, place] of [
    [canvas, field],
    [view.page, frame.locator("#field")],
  ] as const) {
    await target.runScript(FORGE_COPIES);
    await place.click();
    expect(await pasted()).toBe("own");
  }

  // A viewer's own menu copies by script, once for each time that the person opens it.
  await view.page.runScript(`{
    const other = ${NESTED}.document;
    onclick = () => {
      globalThis.results = [other, document, document].map((each) =>
        Document.prototype.execCommand.call(each, "copy"));
    };
    0;
  }`);
  await frame.locator("#field").click({ button: "right" });
  await frame.locator("#field").click();
  expect(await view.page.runScript("results")).toEqual([false, true, false]);
  expect(await view.page.runScript(`"EyeDropper" in ${NESTED}`)).toBe(false);
  view.page.close();
});

const SWALLOW = `addEventListener("keydown", (event) => event.stopImmediatePropagation(), true)`;
const REWRITTEN = JSON.stringify(`<input id="field"><script>${SWALLOW}</script>`);

test.each([
  ["stopping events", `field.onkeydown = (event) => event.stopPropagation(); ${SWALLOW}`],
  ["document.open", `document.open(); ${SWALLOW}; document.write(${REWRITTEN}); document.close()`],
  ["document.write", `document.write(${REWRITTEN}); document.close()`],
  [
    "a nested frame's document.open",
    `try { ${NESTED}.Document.prototype.open.call(document); ${SWALLOW}; document.write(${REWRITTEN}); document.close() } catch {}`,
  ],
])("a page can't hand the browser its keys by %s", async (_, source) => {
  await canvas.runScript(source);
  const { keyboard, field } = await usePerson();
  await field.click();
  // A key whose default action runs also types its text.
  for (const key of ["F5", "F12", "x"])
    await driver.devTools.send("Input.dispatchKeyEvent", {
      type: "keyDown",
      key,
      text: key.at(-1),
    });
  await expect.poll(() => field.inputValue()).toBe("x");
  saves.mockClear();
  await keyboard.press("ControlOrMeta+s");
  await expect.poll(() => saves).toHaveBeenCalledOnce();
});

test("a form can't switch off the menu's keys by a field that is called like a method", async () => {
  const content = "<p>Words</p><input name='dispatchEvent'>";
  await canvas.runScript(`add("form", { tabIndex: 0, innerHTML: "${content}" }); 0`);
  const { keyboard } = await usePerson();
  const page = driver.page.frameLocator("iframe").first().frameLocator("iframe").first();
  await page.getByText("Words").click();
  saves.mockClear();
  await keyboard.press("ControlOrMeta+s");
  await expect.poll(() => saves).toHaveBeenCalledOnce();
});

test("a frame's bridge context can't speak for the page", async () => {
  const received = vi.fn();
  const stop = host.shell.messages.on("from-page", (_, value) => received(value));
  const session = await inspectCanvas();
  const contexts: { id: number; name: string }[] = [];
  session.on("Runtime.executionContextCreated", ({ context }) => contexts.push(context));
  await session.send("Runtime.enable");
  const forged = JSON.stringify({ kind: "send", channel: "from-page", value: "forged" });
  const { exceptionDetails } = await session.send("Runtime.evaluate", {
    expression: `kyrPost(${JSON.stringify(forged)})`,
    contextId: contexts.find(({ name }) => name === "kyr")!.id,
  });
  expect(exceptionDetails).toBeUndefined();
  await canvas.runScript("0");
  await window.page.runScript("desk.send('own')");
  expect(received.mock.calls).toEqual([["own"]]);
  stop();
});

test("a page can't send data out in name look-ups", async () => {
  await canvas.runScript(`(async () => {
    const turn = { urls: "turn:secret-turn.example?transport=tcp", username: "a", credential: "b" };
    const [caller, callee] = [new RTCPeerConnection({ iceServers: [turn] }), new RTCPeerConnection()];
    caller.createDataChannel("data");
    await caller.setLocalDescription();
    await callee.setRemoteDescription(caller.localDescription);
    await callee.setLocalDescription();
    await caller.setRemoteDescription(callee.localDescription);
    const candidate = "candidate:1 1 udp 1 secret-candidate.example 9 typ host";
    await caller.addIceCandidate({ candidate, sdpMid: "0" });
    globalThis.peers = [caller, callee];
  })()`);
  // The browser writes its log in batches, which further requests fill.
  const readLog = async () => {
    await window.page.runScript("fetch('/index.html').then(() => 0)");
    return readFileSync(networkLog, "utf8");
  };
  await eventually(async () =>
    expect((await readLog()).includes("CONNECT secret-turn")).toBe(true),
  );
  expect((await readLog()).match(/"(host|hostname|qname)":"[^"]*secret[^"]*"/g)).toBeNull();
});
