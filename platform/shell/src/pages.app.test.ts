import { TIMED_OUT, valueWithin } from "@kyr/node-kit/within-time.ts";
import { startTestServer } from "@kyr/test-kit/local-server.ts";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ConsoleMessage, LoadFailure, ShellPage } from "./page.ts";
import { colorsAt } from "./testing/colors.ts";
import { DESK_URL, startTestShell, type TestShell } from "./testing/test-shell.ts";
import type { ShellWindow } from "./window.ts";

const OTHER_URL = "kyr-app://desk/other.html";
const CANVAS_URL = "kyr-canvas://0a1b2c/";

const PAGES = {
  "/index.html": `<!doctype html>
    <meta http-equiv="Content-Security-Policy" content="default-src 'self' 'unsafe-inline' 'unsafe-eval'; frame-src kyr-canvas:">
    <title>Desk</title><body style="background: rgb(0, 0, 255)"><p>A page</p>`,
  "/other.html": "<!doctype html><title>Other</title><p>Another page</p>",
  "/clear.html": `<!doctype html><body style="margin: 0; background: transparent">
    <div style="width: 20px; height: 20px; background: rgb(255, 0, 0)"></div>`,
  [CANVAS_URL]: `<!doctype html><title>Canvas</title>
    <meta http-equiv="Content-Security-Policy" content="default-src 'none'; script-src 'unsafe-inline'">
    <p>A canvas page</p>`,
};

const created: ShellPage[] = [];
let host: TestShell;
let window: ShellWindow;

beforeAll(async () => {
  host = await startTestShell(PAGES);
  host.shell.app.on("page-created", ({ page }) => created.push(page));
  window = host.openWindow();
  await window.page.loadUrl(DESK_URL);
});

afterAll(() => window.close());

const run = (source: string, page: ShellPage = window.page) => page.runScript(source);

test("the app gets an event for every page", () => {
  expect(created).toEqual([window.page]);
  const view = window.addView({ devTools: false }, "on-top");
  expect(created).toEqual([window.page, view.page]);
  view.page.close();
});

test("a script's value comes back whole, and its failure with name and message", async () => {
  const value =
    "({ bytes: new Uint8Array([1, 255]), list: [undefined, null], buffer: new ArrayBuffer(2) })";
  expect(await run(`Promise.resolve(${value})`)).toStrictEqual({
    bytes: Uint8Array.of(1, 255),
    list: [undefined, null],
    buffer: new ArrayBuffer(2),
  });
  expect(await run("undefined")).toBeUndefined();
  expect(await run("let a = 2; a * 3")).toBe(6);
  await expect(run("throw new RangeError('Too far')")).rejects.toMatchObject({
    name: "RangeError",
    message: "Too far",
  });
  await expect(run("Promise.reject('plain')")).rejects.toThrow("plain");
  await expect(run("(() => {")).rejects.toMatchObject({ name: "SyntaxError" });
});

test("a script gets the bytes that it is given, even if there are none", async () => {
  for (const bytes of [Buffer.alloc(0), Buffer.alloc(3_000_000, 7)]) {
    const copy = await window.page.runScript("(bytes) => bytes", bytes);
    expect(Buffer.compare(copy as Uint8Array, bytes)).toBe(0);
  }
});

test("a script's value is what a structured clone gives, also from a nested frame", async () => {
  const value = await run(`{
    const frame = document.body.appendChild(document.createElement("iframe"));
    const { Uint8Array, Map } = frame.contentWindow;
    const value = [Uint8Array.of(7), new Map([[1n, /a/g]]), new TypeError("Odd")];
    frame.remove();
    value;
  }`);
  expect(value).toStrictEqual([Uint8Array.of(7), new Map([[1n, /a/g]]), new TypeError("Odd")]);
  for (const source of ["document.body", "({ run() {} })", "new WeakMap()"])
    await expect(run(source)).rejects.toThrow();
  const long = "é".repeat(3_000_000);
  expect((await run(`"${long}"`)) === long).toBe(true);
});

test("a script waits for the page that is being loaded", async () => {
  const view = window.addView({ devTools: false }, "underneath");
  const load = view.page.loadUrl(OTHER_URL);
  expect(await run("document.title", view.page)).toBe("Other");
  await load;
  const first = view.page.loadUrl(DESK_URL);
  const title = run("document.title", view.page);
  await Promise.all([first, view.page.loadUrl(OTHER_URL)]);
  expect(await title).toBe("Other");
  view.page.close();
});

test("a message each way carries 10 MB", async () => {
  host.shell.messages.handle("call", (sender, bytes) => {
    expect(sender).toBe(window.page);
    return (bytes as Uint8Array).map((byte) => byte + 1);
  });
  const answer = await run("desk.call(new Uint8Array(10_000_000).fill(6))");
  expect(Buffer.compare(answer as Uint8Array, Buffer.alloc(10_000_000, 7))).toBe(0);
});

test("messages keep their order, whatever their size, in both directions", async () => {
  const seen: unknown[] = [];
  const stop = host.shell.messages.on("from-page", (_, value) =>
    seen.push((value as { length: number }).length),
  );
  await run("desk.send([1]); desk.send(new Uint8Array(3_000_000)); desk.send([1, 2]); 0");
  await expect.poll(() => seen).toEqual([1, 3_000_000, 2]);
  stop();
  await run(
    "window.received = []; window.stopListening = desk.listen((value) => received.push(value.length)); 0",
  );
  window.page.send("to-page", [1]);
  window.page.send("to-page", "x".repeat(3_000_000));
  window.page.send("to-page", [1, 2]);
  await expect.poll(() => run("received")).toEqual([1, 3_000_000, 2]);
  await run("stopListening()");
  window.page.send("to-page", [1]);
  expect(await run("received.length")).toBe(3);
});

test("whoever sends a value that fails to travel learns of it, and it holds up no other", async () => {
  host.shell.messages.handle("call", (_, value) =>
    value === "large" ? "x".repeat(99_999) : value,
  );
  await run("desk.refuseTransfers(true)");
  const upload = run("desk.call(new Uint8Array(99_999))");
  await expect(upload).rejects.toThrow("The value could not be sent.");
  expect(await run("desk.send(new Uint8Array(99_999))")).toBe(false);
  const answer = run("desk.call('large')");
  await expect(answer).rejects.toThrow("The answer could not be sent to the page.");
  expect(await window.page.send("to-page", "x".repeat(99_999))).toBe(false);
  await run("desk.refuseTransfers(false)");
  expect(await run("desk.send('small')")).toBe(true);
  expect(await run("desk.call('small')")).toBe("small");
  expect(await run("desk.call('large')")).toHaveLength(99_999);
  expect(await window.page.send("to-page", "x".repeat(99_999))).toBe(true);
});

test("the answer for a document that is gone doesn't reach the next one", async () => {
  const late = Promise.withResolvers<string>();
  const asked = Promise.withResolvers<void>();
  host.shell.messages.handle("call", (_, value) => {
    if (value !== "first") return value;
    asked.resolve();
    return late.promise;
  });
  const view = window.addView({ bridgeScript: host.bridgeScript, devTools: false }, "underneath");
  await view.page.loadUrl(DESK_URL);
  await run("void desk.call('first')", view.page);
  await asked.promise;
  await view.page.loadUrl(OTHER_URL);
  const next = run("desk.call('second')", view.page);
  late.resolve("first");
  expect(await next).toBe("second");
  view.page.close();
});

test("a refused call keeps its message, and what can't be copied is refused", async () => {
  host.shell.messages.handle("call", () => {
    throw new Error("Not today.");
  });
  await expect(run("desk.call(1)")).rejects.toThrow("Not today.");
  await expect(run("desk.call(document.body)")).rejects.toThrow("can't be copied");
});

test("the page has the bridge's globals and nothing of the bridge itself", async () => {
  expect(
    await run("Object.getOwnPropertyNames(globalThis).filter((name) => /^(kyr|desk)/.test(name))"),
  ).toEqual(["desk"]);
  expect(await run("delete globalThis.desk; globalThis.desk = 1; typeof desk.call")).toBe(
    "function",
  );
  expect(await run("isSecureContext")).toBe(true);
});

test("canvas pages are frames with origins of their own, reached by their address", async () => {
  await run(`{
    const frame = document.createElement("iframe");
    frame.id = "canvas";
    frame.setAttribute("sandbox", "allow-scripts allow-same-origin");
    frame.src = ${JSON.stringify(CANVAS_URL)};
    document.body.append(frame);
    new Promise((resolve) => { frame.onload = resolve; }).then(() => 0);
  }`);
  expect(window.page.frames().map(({ url, isMainFrame }) => [url, isMainFrame])).toEqual([
    [DESK_URL, true],
    [CANVAS_URL, false],
  ]);
  const canvas = window.page.frames()[1]!;
  expect(await canvas.runScript("document.title")).toBe("Canvas");
  // Large results arrive although the page's policy allows no connections.
  expect(await canvas.runScript("new Uint8Array(2_000_000)")).toHaveLength(2_000_000);
  expect(await run("document.getElementById('canvas').contentDocument")).toBeNull();
  expect(await run("document.getElementById('canvas').src")).toBe(CANVAS_URL);
  await run("document.getElementById('canvas').remove()");
  await expect.poll(() => window.page.frames().length).toBe(1);
  await expect(canvas.runScript("1")).rejects.toThrow();
});

test("a page reaches the network only as the rules say", async () => {
  const { port } = await startTestServer((_, response) => {
    response.writeHead(200, { "access-control-allow-origin": "*" }).end("outside");
  });
  const { session } = host.shell;
  const view = window.addView({ devTools: false }, "underneath");
  await view.page.loadUrl(OTHER_URL);
  const reach = (host: string) =>
    view.page.runScript(
      `fetch("http://${host}:${port}/").then((answer) => answer.text(), () => "refused")`,
    );
  expect(await reach("127.0.0.1")).toBe("outside");

  const proxy = "socks5://127.0.0.1:1";
  await session.setProxy({ proxy, bypass: "<-loopback>" });
  expect(await session.resolveProxy(`http://127.0.0.1:${port}/`)).toBe("SOCKS5 127.0.0.1:1");
  for (const host of ["127.0.0.1", "localhost", "[::1]"]) expect(await reach(host)).toBe("refused");
  await session.setProxy({ proxy, bypass: `<-loopback>;127.0.0.1:${port}` });
  expect(await reach("127.0.0.1")).toBe("outside");
  expect(await reach("localhost")).toBe("refused");
  view.page.close();
  await session.setProxy({ proxy: "direct://", bypass: "" });
});

test("an answer that breaks off fails the request, as do connections that the app closes", async () => {
  const waiting = Promise.withResolvers<void>();
  const { origin } = await startTestServer((request, response) => {
    response.writeHead(200, { "access-control-allow-origin": "*", "content-length": 10 });
    response.write("half");
    if (request.url === "/dies") setTimeout(() => response.destroy(), 50);
    else waiting.resolve();
  });
  const view = window.addView({ devTools: false }, "underneath");
  await view.page.loadUrl(OTHER_URL);
  const read = (path: string) =>
    view.page.runScript(
      `fetch("${origin}${path}").then((answer) => answer.text()).catch(() => "failed")`,
    );
  expect(await read("/dies")).toBe("failed");
  const cut = read("/waits");
  await waiting.promise;
  await host.shell.session.closeAllConnections();
  expect(await cut).toBe("failed");
  view.page.close();
});

test("links that lead out of a canvas page leave it as it is", async () => {
  await run(`{
    const frame = document.createElement("iframe");
    frame.setAttribute("sandbox", "allow-scripts allow-same-origin allow-forms");
    frame.src = ${JSON.stringify(CANVAS_URL)};
    document.body.append(frame);
    new Promise((resolve) => { frame.onload = resolve; }).then(() => 0);
  }`);
  const canvas = window.page.frames()[1]!;
  await canvas.runScript("document.body.append('typed'); 0");
  const click = (url: string) =>
    `document.body.append(Object.assign(document.createElement("a"), { href: "${url}" }));
    document.body.lastChild.click();`;
  for (const leave of [
    click("https://outside.example/law"),
    click("mailto:anna@outside.example"),
    click("tel:+15550100"),
    click("kyr-app://desk/index.html"),
    'location.href = "https://outside.example/";',
  ]) {
    const refused = `new Promise((resolve) => {
      navigation.addEventListener("navigateerror", () => resolve(document.body.innerText), { once: true });
      ${leave}
    })`;
    expect(await canvas.runScript(refused), leave).toContain("typed");
  }
  await canvas.runScript('location.hash = "part"; 0');
  expect(await canvas.runScript("location.hash + document.body.innerText")).toMatch(
    /^#part.*typed/s,
  );
  await run("document.querySelector('iframe').remove()");
});

test("a page can't open a window, leave its place in the window or be granted anything", async () => {
  const { page } = window;
  const asked: string[] = [];
  const stop = page.on("will-navigate", (request) => {
    asked.push(request.url);
    request.preventDefault();
  });
  expect(await run("window.open('kyr-app://desk/other.html')")).toBeNull();
  await run(
    "document.body.insertAdjacentHTML('beforeend', '<a id=out href=\"/other.html\">Out</a>'); out.click()",
  );
  await expect.poll(() => asked).toEqual([OTHER_URL]);
  await run("location.href = 'data:text/html,gone'; 0");
  await run("try { top.location.href = 'http://outside.example/' } catch {} 0");
  const states =
    await run(`Promise.all(["geolocation", "notifications", "camera", "microphone", "clipboard-read"]
    .map((name) => navigator.permissions.query({ name }).then(({ state }) => state)))`);
  expect(new Set(states as string[])).toEqual(new Set(["denied"]));
  expect(await run("document.title")).toBe("Desk");
  expect(page.url).toBe(DESK_URL);
  stop();
});

test("a rule for an address adds headers, cancels, and reports the response", async () => {
  const seen: (string | undefined)[] = [];
  const { origin } = await startTestServer((request, response) => {
    const cors = {
      "access-control-allow-origin": "*",
      "access-control-allow-headers": "authorization",
    };
    if (request.method !== "OPTIONS") seen.push(request.headers.authorization);
    response.writeHead(request.method === "OPTIONS" ? 204 : 402, cors).end();
  });
  const url = `${origin}/sign?in=1`;
  const { session } = host.shell;
  const origins: (string | undefined)[] = [];
  const statuses: number[] = [];
  session.onBeforeSendHeaders(url, async ({ headers }) => {
    origins.push(headers.Origin);
    return { headers: { ...headers, Authorization: "Bearer token" } };
  });
  session.onCompleted(url, ({ statusCode }) => statuses.push(statusCode));
  const view = window.addView({ devTools: false }, "underneath");
  await view.page.loadUrl(OTHER_URL);
  const post = `fetch(${JSON.stringify(url)}, { method: "POST", body: "{}" }).then(({ status }) => status, () => "cancelled")`;
  expect(await view.page.runScript(post)).toBe(402);
  const worker = `new Promise((resolve) => {
    const code = new Blob([${JSON.stringify(`${post}.then(postMessage)`)}]);
    new Worker(URL.createObjectURL(code)).onmessage = ({ data }) => resolve(data);
  })`;
  expect(await view.page.runScript(worker)).toBe(402);
  expect(seen).toEqual(["Bearer token", "Bearer token"]);
  expect(origins).toEqual(["kyr-app://desk", "kyr-app://desk"]);
  expect(statuses).toEqual([402, 402]);
  session.onBeforeSendHeaders(url, async () => ({ cancel: true }));
  expect(await view.page.runScript(post)).toBe("cancelled");
  view.page.close();
});

test("the app answers an outside origin itself", async () => {
  host.shell.session.handleOrigin("https://sdk.example", async ({ url }) => ({
    status: 200,
    headers: { "Content-Type": "text/javascript" },
    body: `globalThis.sdk = ${JSON.stringify(url)}`,
  }));
  const view = window.addView({ devTools: false }, "underneath");
  await view.page.loadUrl(OTHER_URL);
  await view.page.runScript("import('https://sdk.example/2026/1/sdk.js?v=2').then(() => 0)");
  expect(await view.page.runScript("sdk")).toBe("https://sdk.example/2026/1/sdk.js?v=2");
  view.page.close();
});

test("stored data of one origin is removed", async () => {
  const show = async () => {
    const loaded = `new Promise((resolve) => { document.querySelector("iframe").onload = () => resolve(0); })`;
    await run(`document.querySelector("iframe")?.remove();
      document.body.insertAdjacentHTML("beforeend", "<iframe sandbox='allow-scripts allow-same-origin'></iframe>");
      document.querySelector("iframe").src = ${JSON.stringify(CANVAS_URL)}; ${loaded}`);
    return window.page.frames()[1]!;
  };
  await (await show()).runScript("localStorage.secret = 'kept'; 0");
  expect(await (await show()).runScript("localStorage.secret")).toBe("kept");
  await run("localStorage.own = 'stays'; 0");
  await host.shell.session.clearStoredData("kyr-canvas://0a1b2c");
  expect(await (await show()).runScript("localStorage.secret")).toBeUndefined();
  expect(await run("localStorage.own")).toBe("stays");
  await run("document.querySelector('iframe').remove()");
});

test("views lie over the page, and a transparent one lets it show through", async () => {
  const solid = window.addView({ devTools: false }, "on-top");
  const clear = window.addView({ devTools: false }, "on-top");
  solid.setBounds({ x: 100, y: 100, width: 100, height: 100 });
  clear.setBounds({ x: 150, y: 150, width: 100, height: 100 });
  clear.setBackgroundColor("#00000000");
  await Promise.all([
    solid.page.loadUrl(OTHER_URL),
    clear.page.loadUrl("kyr-app://desk/clear.html"),
  ]);
  expect(solid.page.url).toBe(OTHER_URL);

  const red = [255, 0, 0];
  const white = [255, 255, 255];
  const blue = [0, 0, 255];
  const points = [
    [180, 110],
    [155, 155],
    [190, 190],
    [240, 240],
    [90, 90],
  ] as const;
  await expect.poll(() => colorsAt(window, points)).toEqual([white, red, white, blue, blue]);
  clear.setVisible(false);
  await expect.poll(() => colorsAt(window, points)).toEqual([white, white, white, blue, blue]);
  clear.setVisible(true);
  solid.moveToTop();
  await expect.poll(() => colorsAt(window, points)).toEqual([white, white, white, blue, blue]);
  solid.page.close();
  await expect.poll(() => colorsAt(window, points)).toEqual([blue, red, blue, blue, blue]);
  expect(solid.page.isDestroyed()).toBe(true);
  clear.page.close();
});

test("a script in a view that was just placed or shown finds it in its new size", async () => {
  const view = window.addView({ devTools: false }, "on-top");
  await view.page.loadUrl(OTHER_URL);
  const size = () => view.page.runScript("[innerWidth, innerHeight]");
  view.setVisible(false);
  view.setBounds({ x: 0, y: 0, width: 400, height: 200 });
  view.setVisible(true);
  expect(await Promise.all([size(), size()])).toEqual([
    [400, 200],
    [400, 200],
  ]);
  view.setBounds({ x: 0, y: 0, width: 300, height: 200 });
  expect(await size()).toEqual([300, 200]);
  window.zoomFactor = 2;
  view.setBounds({ x: 0, y: 0, width: 500, height: 200 });
  expect(await size()).toEqual([250, 100]);
  window.zoomFactor = 1;
  view.page.close();
});

test("a failed load says why, and one that its page's closing cuts off says nothing", async () => {
  const view = window.addView({ devTools: false }, "underneath");
  const failures: LoadFailure[] = [];
  view.page.on("load-failed", (failure) => failures.push(failure));
  const missing = "kyr-app://desk/missing.html";
  await expect(view.page.loadUrl(missing)).rejects.toMatchObject({
    code: "ERR_HTTP_RESPONSE_CODE_FAILURE",
    url: missing,
  });
  expect(failures).toEqual([
    { isMainFrame: true, code: -379, description: "ERR_HTTP_RESPONSE_CODE_FAILURE", url: missing },
  ]);
  const cutOff = view.page.loadUrl(OTHER_URL);
  view.page.close();
  await expect(cutOff).resolves.toBeUndefined();
  await expect(view.page.runScript("1")).rejects.toThrow("The page has gone.");
});

test("a page can be ended while a script keeps it busy, and loaded again", async () => {
  const { page } = window.addView({ devTools: false }, "underneath");
  await page.loadUrl(OTHER_URL);
  const busy = expect(run("for (;;) {}", page)).rejects.toThrow("the page has gone");
  page.crash();
  await busy;
  expect(page.hasCrashed()).toBe(true);
  await page.loadUrl(OTHER_URL);
  expect(await run("document.title", page)).toBe("Other");
  page.close();
});

test("a page that is closed while a script keeps it busy holds up no later one", async () => {
  const busy = window.addView({ devTools: false }, "underneath");
  await busy.page.loadUrl(OTHER_URL);
  await run(
    "addEventListener('pagehide', () => {}); setTimeout(() => { for (;;); }); 0",
    busy.page,
  );
  await expect.poll(() => valueWithin(run("0", busy.page), 300)).toBe(TIMED_OUT);
  busy.page.close();
  const next = window.addView({ devTools: false }, "underneath");
  await next.page.loadUrl(OTHER_URL);
  expect(await run("document.title", next.page)).toBe("Other");
  next.page.close();
});

test("a reload runs the bridge again, and emits the events of a load", async () => {
  const { page } = window;
  const seen: string[] = [];
  const messages: ConsoleMessage[] = [];
  page.on("navigated", () => seen.push("navigated"));
  page.on("loaded", () => seen.push("loaded"));
  page.on("console-message", (message) => messages.push(message));
  await run("location.hash = 'part'; console.warn('Careful', 1); 0");
  await expect.poll(() => messages).toHaveLength(1);
  expect(messages[0]).toMatchObject({ level: 2, text: "Careful 1" });
  page.reload();
  await expect.poll(() => seen).toEqual(["navigated", "loaded"]);
  expect(await run("typeof desk.call")).toBe("function");
  expect(page.url).toBe(`${DESK_URL}#part`);
  expect(messages).toHaveLength(1);
});
