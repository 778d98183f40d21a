/*
 * Tests the host through its local socket and through the services that the app itself calls.
 * startTestHost sets up a folder with the given files and two editors, `ui` and `viewer`; opening
 * a document in one yields the handle that later calls send back. Tests steer the timing by
 * replacing `beforeAnswer`, which can delay or fail an editor's answer, or by announcing null to
 * take a document away. The later tests cover which writes count as an agent's, what another job
 * may see, and the canvas and report methods.
 */
import { once } from "node:events";
import { existsSync, linkSync, readFileSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { connect } from "node:net";
import { join } from "node:path";
import { revisionOf } from "@kyr/agent-protocol/live-document-paths.ts";
import { onLine } from "@kyr/node-kit/line-splitter.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import { JOB, startTestHost } from "../testing/live-documents.ts";
import { assertSocketPathFitsPlatformCap } from "./rpc-server.ts";

test("lines are answered as they finish, whatever else the connection carries", async () => {
  // Keeps the expected complaints out of the test output, and records them for the check that no
  // line's content is logged.
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  const { host, ui, open, path } = await startTestHost({ "ä.md": "text" });
  await open(ui, "ä.md");
  const slow = Promise.withResolvers<void>();
  // Holds back the editor's answer, so that "slow" is answered after "b" although it was sent
  // earlier.
  ui.beforeAnswer = () => slow.promise;
  const socket = connect(host.socketPath);
  const replies: { id: string }[] = [];
  onLine(socket, (line) => replies.push(JSON.parse(line)));

  const params = { path: path("ä.md") };
  const first = Buffer.from(`${JSON.stringify({ id: "slow", method: "liveDocument", params })}\n`);
  // In UTF-8 "ä" takes two bytes and indexOf finds the first, so the cut falls inside the
  // character. Decoding the two chunks separately would garble the path.
  const cut = first.indexOf("ä") + 1;
  // Of these lines only the last is answered: the others are no JSON, empty, no object, or without
  // an id to answer to. "constructor" must be unknown although every plain object inherits a
  // property of that name.
  socket.write('no json, secret\n\n7\n{"method":"save"}\n{"id":"a","method":"constructor"}\n');
  socket.write(first.subarray(0, cut));
  // The reply shows that the host has handled the first lines before the rest of the cut line is
  // written.
  await eventually(() => expect(replies).toHaveLength(1));
  socket.write(first.subarray(cut));
  // The last line has no line break, so it stays unanswered and must not keep the host from
  // closing.
  socket.write('{"id":"b","method":"liveDocument","params":null}\n{"id":"never ends"');
  await eventually(() => expect(replies).toHaveLength(2));
  slow.resolve();
  await eventually(() => expect(replies).toHaveLength(3));

  expect(replies).toEqual([
    { id: "a", error: "unknown method: constructor" },
    { id: "b", result: null },
    { id: "slow", result: expect.objectContaining({ docPath: path("ä.md") }) },
  ]);
  expect(logged.mock.calls.join()).not.toContain("secret");
  // Listening starts before the close, or the event could pass unnoticed.
  const closed = once(socket, "close");
  // Both calls have to return the very same promise.
  expect(host.close()).toBe(host.close());
  await Promise.all([closed, host.close()]);
  expect(existsSync(host.socketPath)).toBe(false);
});

test("the socket is private, replaces a stale one and never another file", async () => {
  const { host } = await startTestHost();
  expect(statSync(host.socketPath).mode & 0o777).toBe(0o600);
  const stale = join(temporaryFolder(), "stale.sock");
  // The hard link outlives the host's own socket path. After the close it is a socket file on
  // which nobody listens, which is what a crashed app would leave.
  linkSync(host.socketPath, stale);
  await host.close();
  const { call } = await startTestHost({}, { socketPath: stale });
  expect(await call("liveDocument")).toBeNull();

  // An ordinary file at the path must make the start fail, and must keep its content.
  const socketPath = join(temporaryFolder(), "thesis.txt");
  writeFileSync(socketPath, "years of work");
  await expect(startTestHost({}, { socketPath })).rejects.toThrow(
    `failed to bind the live-document socket at "${socketPath}": EADDRINUSE`,
  );
  expect(readFileSync(socketPath, "utf8")).toBe("years of work");
});

test("a socket path is measured in bytes against its platform's cap", () => {
  // Each "é" is two bytes, so 52 characters make 104 bytes, which is already too long for darwin.
  // With "abc" the path has 107 bytes and still passes on linux, and on win32 even 936 bytes pass.
  const path = "é".repeat(52);
  expect(() => assertSocketPathFitsPlatformCap(path, "darwin")).toThrow("is 104 bytes, at or over");
  expect(() => assertSocketPathFitsPlatformCap(`${path}abc`, "linux")).not.toThrow();
  expect(() => assertSocketPathFitsPlatformCap(path.repeat(9), "win32")).not.toThrow();
});

test("a handle holds only as it was issued, and only until the next announcement", async () => {
  const { ui, viewer, open, client, call, path } = await startTestHost({ "a.md": "text" });
  await open(viewer, "a.md");
  const handle = await open(ui, "a.md");
  ui.type("hi");
  // Both editors hold the file. The answer names the handle of the one with unsaved text.
  expect(await client.call("liveDocument", { path: path("a.md") })).toMatchObject({
    sessionId: handle,
    dirty: true,
  });
  // The host doesn't follow the link here: the link's own path finds no holder.
  symlinkSync(path("a.md"), path("link.md"));
  expect(await call("liveDocument", { path: path("link.md") })).toBeNull();

  const read = (sessionId: unknown) => call("readBytes", { sessionId });
  // These are the bytes of "hi", the text in the editor, and not those of "text" on disk.
  expect(await read(handle)).toEqual([104, 105]);
  // None of these has the form of a handle: parts are missing, the first part is empty, the middle
  // one is no number, or the value is no string.
  for (const foreign of ["ui", ":1:/a", "ui:x:/a", 7]) {
    await expect(read(foreign)).rejects.toThrow("not a document handle this app issued");
  }
  // ":01:" has the right form and the same numeric value, but it isn't the text that was issued,
  // so it counts as outdated.
  await expect(read(handle.replace(":1:", ":01:"))).rejects.toThrow("has moved on");
  await expect(call("evaluate", { sessionId: handle })).rejects.toThrow(
    'the open pdf viewer cannot "operate-in-place"',
  );
  // Opening the same file again is a new announcement, which ends the earlier handle. With the
  // capability declared, evaluate gets past the first check and fails because the source has no
  // evaluate function.
  const sessionId = await open(ui, "a.md", { capabilities: ["operate-in-place"] });
  await expect(read(handle)).rejects.toThrow("has moved on");
  await expect(call("evaluate", { sessionId })).rejects.toThrow("offers no evaluate");
  ui.source.announce(null);
  await expect(read(handle)).rejects.toThrow("no longer open in the UI");
});

test("a document whose viewer still loads is waited for", async () => {
  const documentsInView = vi.fn(() => [{ agentId: JOB, docPath: "a.md" }]);
  const { viewer, sources, open, client, path } = await startTestHost(
    { "a.md": "", "b.md": "" },
    { documentsInView },
  );
  const loaded = Promise.withResolvers<void>();
  const opening = { agentId: JOB, docPath: "a.md", done: loaded.promise };
  // Says that a.md is still loading until the viewer has a current document.
  Object.assign(sources[1]!, { opening: () => (viewer.source.current() ? null : opening) });
  // Left pending on purpose. The lookup of b.md below has to answer meanwhile, which shows that
  // only the loading document is waited for.
  const found = client.call("liveDocument", { path: path("a.md") });
  expect(await client.call("liveDocument", { path: path("b.md") })).toBeNull();
  const sessionId = await open(viewer, "a.md");
  // Resolved after the document is open, so the waiting lookup finds it when it looks again.
  loaded.resolve();
  expect(await found).toMatchObject({ sessionId });
});

test("a page that never answers counts as edited on screen, and nobody waits for it", async () => {
  const { ui, open, call, path, services } = await startTestHost({ "a.md": "" });
  await open(ui, "a.md");
  ui.beforeAnswer = () => new Promise(() => {});
  // Null means that the editor didn't say. The dirty check below turns this into true, so that
  // possible edits aren't lost.
  expect(await call("liveDocument", { path: path("a.md") })).toMatchObject({ dirty: null });
  expect(await services.dirtyOnScreen()).toEqual({ docPath: "a.md", dirty: true });
  expect(await services.attentionOnScreen()).toBeNull();
});

test("the dirty check fails with its page, unless the document went away meanwhile", async () => {
  const { ui, viewer, open, services } = await startTestHost({ "a.md": "", "b.md": "" });
  await open(ui, "a.md");
  await open(viewer, "b.md");
  ui.beforeAnswer = () => Promise.reject(new Error("broken"));
  await expect(services.dirtyOnScreen()).rejects.toThrow("broken");
  // The question is already on its way when the document is withdrawn. The page's failure then no
  // longer matters, and the check goes on to b.md.
  const asked = services.dirtyOnScreen();
  ui.source.announce(null);
  expect(await asked).toEqual({ docPath: "b.md", dirty: false });
  expect(await services.attentionOnScreen()).toEqual({ tool: "typing" });
});

test("a version of a file is an agent's only if agents alone have led to it", async () => {
  const { client, call, services } = await startTestHost();
  // Revisions are 64 digits long, so each is made by repeating one digit.
  const [old, first, second, theirs, third] = ["0", "1", "2", "3", "4"].map((digit) =>
    digit.repeat(64),
  );
  for (const [from, to, agentSince] of [
    [old!, first!, 10],
    [first!, second!, 20],
    [theirs!, third!, 30],
  ] as const) {
    await client.callAsJob("noteWrite", { from, to, agentSince });
  }
  // Asks since when agents alone have led from `old` to a version. 0→1 began at 10, and 1→2
  // continues it, so version 2 also gives 10 and not 20. No recorded write leads from 0 to 3, so
  // neither 3 nor 4, which was built on it, has a time.
  const since = (to: string) => services.diskRevisions.agentSince(old, to);
  expect([first, second, theirs, third].map((each) => since(each!))).toEqual([
    10,
    10,
    undefined,
    undefined,
  ]);
  await expect(call("noteWrite", { from: old, to: theirs, token: "stale" })).rejects.toThrow(
    "token",
  );
});

test("a page that an agent wrote speaks for a document to its own job only", async () => {
  const { viewer, sources, context, root, open, client, call, path } = await startTestHost({
    "a.pdf": "%PDF-",
  });
  // Gives a second job the same workspace, so that only the job can make the difference.
  context.workspaceRootByAgent.set("other", root);
  // Leaves a single source, a copy of the viewer's that is marked as holding a foreign copy.
  sources.splice(0, sources.length, { ...viewer.source, holdsForeignCopy: true });
  const find = () => client.callAsJob("liveDocument", { path: path("a.pdf") });
  await open(viewer, "a.pdf", { agentId: "other" });
  expect(await find()).toBeNull();
  // The other job's page is passed over, so the PDF counts as not open and is read from disk.
  expect(await client.callAsJob("pdfSnapshot", { path: "a.pdf" })).toHaveProperty("snapshot");
  await open(viewer, "a.pdf");
  expect(await find()).toMatchObject({ kind: "pdf" });
  // A stale token must not be treated like a request without a token.
  expect(await call("liveDocument", { path: path("a.pdf"), token: "stale" })).toBeNull();
});

function startWithCanvas() {
  const requestCanvas = vi.fn(async () => ({ visible: true, unmountedDocument: "a.pdf" }));
  const onDocumentIndexReport = vi.fn();
  const canvas = {
    registerCanvasPage: () => ({ pageId: "p", url: "kyr-canvas://p/" }),
    resolveDocumentOpen: async () => ({ docPath: "b.pdf", readOnly: false }),
    requestCanvas,
  };
  // No credit-refusal callback is passed, which the last refusal in the table below relies on.
  const started = startTestHost({}, { canvas, onDocumentIndexReport });
  return started.then((host) => ({ ...host, requestCanvas, onDocumentIndexReport }));
}

test("canvas calls and reports reach the app under the caller's job", async () => {
  const { client, requestCanvas, onDocumentIndexReport } = await startWithCanvas();
  const shown = { visible: true, unmountedDocument: "a.pdf" };
  expect(await client.callAsJob("canvasRender", { file: "p.html", html: "é" })).toEqual({
    pageId: "p",
    ...shown,
  });
  const opened = { docPath: "b.pdf", readOnly: false };
  expect(await client.callAsJob("canvasOpenDocument", { path: "/b.pdf" })).toEqual({
    ...opened,
    ...shown,
  });
  await client.callAsJob("canvasCloseTab", {});
  const page = { pageId: "p", url: "kyr-canvas://p/", title: "p.html", sourceFile: "p.html" };
  // The strict comparison tells a missing key from an undefined one, so closeTab has to go out
  // without a tabId key. The title is the file name because none was sent.
  expect(requestCanvas.mock.calls).toStrictEqual([
    [JOB, { op: "render", ...page, contentHash: revisionOf(Buffer.from("é")) }],
    [JOB, { op: "openDocument", ...opened }],
    [JOB, { op: "closeTab" }],
  ]);

  const report = { entries: [], queued: 1, preparing: 0, ready: 0, failed: 0 };
  expect(await client.callAsJob("documentIndexReport", { report })).toBeNull();
  expect(onDocumentIndexReport).toHaveBeenCalledWith(JOB, report);
});

test.for<[string, object, string | RegExp]>([
  ["writeText", {}, "writeText is not part of the live-document contract"],
  ["canvasRender", { token: "stale" }, "no recognised caller token"],
  ["pdfSnapshot", { token: 7 }, "no recognised caller token"],
  ["canvasRender", { file: "a" }, 'canvasRender needs "html", and the request carried none'],
  ["canvasRender", { file: [] }, `"file" must be a string, not [object Array]`],
  ["canvasRender", { file: "a".repeat(201), html: "" }, "is 201 characters, over the 200"],
  ["canvasRender", { file: "a", html: "", embedded: [1] }, `"embedded" must be a list of strings`],
  ["canvasCloseTab", { tabId: null }, 'canvasCloseTab needs "tabId"'],
  ["canvasOpenDocument", { path: "a.pdf" }, "needs an absolute path, not a.pdf"],
  ["canvasOpenDocument", { path: "/a.xlsx" }, "Tessary has no viewer for /a.xlsx."],
  ["documentIndexReport", { report: 1 }, /^documentIndexReport: .+ at $/],
  ["documentIndexReport", { report: { entries: [{}] } }, / at entries\.0\.path$/],
  ["creditRefusalReport", {}, "this app cannot receive credit-refusal reports"],
])("%s refuses %j", async ([method, params, message]) => {
  const { call, requestCanvas } = await startWithCanvas();
  // The row's parameters come last, so a row can replace the valid token with a stale one.
  await expect(call(method, { token: "token", ...params })).rejects.toThrow(message);
  // A refused call must not have reached the page.
  expect(requestCanvas).not.toHaveBeenCalled();
});

test("the agent changes no text in an editor that lacks a change of the file", async () => {
  const { ui, open, call, path } = await startTestHost({ "a.md": "Owls." });
  const replace = async (sessionId: string) =>
    call("replaceText", { sessionId, from: "Owls", to: "Bats", count: 1 });
  const passedOn = vi.fn();
  ui.beforeAnswer = passedOn;
  const handle = await open(ui, "a.md");
  // The file now differs from what the editor started from, so the replacement is answered with
  // false and never passed on.
  writeFileSync(path("a.md"), "Owls. Theirs.");
  expect(await replace(handle)).toBe(false);
  expect(passedOn).not.toHaveBeenCalled();
  // Opening again makes the present file the editor's starting point, so the same replacement goes
  // through.
  await replace(await open(ui, "a.md"));
  expect(passedOn).toHaveBeenCalledExactlyOnceWith("replaceText");
});
