/*
 * Runs the canvas and write tools against a scripted server that stands in for the app, and checks
 * what reaches that server, what the tools answer and what ends up on disk. `start` gives the
 * tools and their `OpenDocuments` the same `LiveHost`, so a test steers the path of a change by
 * how it answers each method. A record from `liveDocument` can send an edit to the editor, while
 * null leaves it to the file.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { PassageReplacement } from "@kyr/agent-protocol/live-document.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { confinedFiles, textFromTool } from "../testing/document-tools.ts";
import { type Answer, serveLiveHost } from "../testing/live-host-server.ts";
import { canvasTools } from "../tools/canvas-tools.ts";
import { KnownTexts } from "../tools/known-texts.ts";
import { writeTools } from "../tools/write-tools.ts";
import { LiveHost } from "./live-host.ts";
import { OpenDocuments } from "./open-documents.ts";
import { Permissions } from "./permissions.ts";

async function start(answer: Answer) {
  const folder = temporaryFolder();
  const server = await serveLiveHost(answer);
  // The second variable becomes the token that `callAsJob` adds to its parameters, so it shows up
  // again in the recorded calls.
  const host = LiveHost.from({ VELTRANE_LIVE_HOST: server.path, VELTRANE_LIVE_CALLER: "token" })!;
  const openDocuments = new OpenDocuments(host);
  const files = confinedFiles(folder);
  const tools = [
    ...canvasTools(files, host, openDocuments, "AI - a@b.example"),
    ...writeTools(files, openDocuments, new KnownTexts(), new Permissions()),
  ];
  const use = (name: string, args: object, signal?: AbortSignal) =>
    textFromTool(tools, name, args, signal);
  return { folder, host, server, use };
}

/**
 * With `dirty` and "current-bytes", the document counts as one that may have unsaved edits, so
 * reads and saves go to its editor. With "operate-in-place", `replaceText` gives "no editor"
 * without asking the app; tests that want the editor to change the text leave this capability out.
 */
const OPEN = {
  sessionId: "ui:1:/x",
  docPath: "/x",
  kind: "unrecognized",
  onScreen: true,
  dirty: true,
  capabilities: ["current-bytes", "operate-in-place"],
};

test("there is no host unless the app names one", () => {
  expect(LiveHost.from({})).toBeUndefined();
});

test("answers find their calls in any order, and a broken connection fails those that wait", async () => {
  const { host, server } = await start((method, params) => {
    // Never settles, so that this call is still waiting when the connection drops.
    if (method === "readBytes") return new Promise(() => {});
    if (method === "save") throw new Error("the document is no longer open in the UI");
    const { path } = params as { path: string };
    // "/fast" is answered about 30 ms before "/slow", although it was asked second. The results
    // come out right only if each reply is matched to its call by id.
    return new Promise((resolve) => setTimeout(resolve, path === "/slow" ? 30 : 0, path));
  });
  const calls = ["/slow", "/fast"].map((path) => host.call("liveDocument", { path }));
  expect(await Promise.all(calls)).toEqual(["/slow", "/fast"]);
  await expect(host.call("save", { sessionId: "x" })).rejects.toThrow("no longer open");

  const waiting = host.call("readBytes", { sessionId: "x" });
  server.dropConnections();
  await expect(waiting).rejects.toThrow("can't be reached");
  // The failure also cleared the old socket, so this call has to open a new connection.
  expect(await host.call("liveDocument", { path: "/again" })).toBe("/again");
});

test("a document behind another tab has nothing to save, and has to come to the front for a script", async () => {
  // A null record means that no editor holds the document.
  const { folder, use } = await start(() => null);
  writeFileSync(join(folder, "a.docx"), "");
  expect(await use("save_document", { path: "a.docx" })).toContain("no unsaved edits");
  const run = use("run_in_document", { path: "a.docx", script: "() => 1" });
  await expect(run).rejects.toThrow("Bring it there with open_document");
});

test("shows a page, opens a document and works in it, as the task that it is", async () => {
  const { folder, server, use, host } = await start((method) => {
    if (method === "liveDocument") return OPEN;
    if (method === "evaluate") return { fields: 3 };
    if (method === "save") return { path: "/x", bytes: 1, canonical: "/x", version: 4 };
    if (method === "canvasCloseTab") return { closed: false, tabs: [] };
    // Answers both `canvasRender` and `canvasOpenDocument`. Its `readOnly` is what makes
    // `open_document` say that the page can't be changed there.
    return { visible: true, pageId: "p", docPath: "/x", readOnly: true };
  });
  writeFileSync(join(folder, "page.html"), "<p>Hi</p>");

  expect(await use("show_page", { file: "page.html", title: "Hi" })).toContain("on the canvas");
  expect(await use("open_document", { path: "page.html" })).toContain("can't be changed there");
  expect(await use("close_tab", {})).toContain("unsaved edits");
  const script = "({ instance }) => instance.count";
  expect(await use("run_in_document", { path: "page.html", script })).toContain('"fields": 3');
  expect(await use("save_document", { path: "page.html" })).toContain("version 4");

  const page = { token: "token", file: "page.html", html: "<p>Hi</p>", title: "Hi", embedded: [] };
  const { agentSince } = host;
  // The list is exact, in order and number. Calls about the job carry the token; `evaluate` and
  // `save` name an editor session instead, which a `liveDocument` lookup has to find first.
  expect(server.calls).toEqual([
    ["canvasRender", page],
    ["canvasOpenDocument", { token: "token", path: join(folder, "page.html") }],
    ["canvasCloseTab", { token: "token" }],
    ["liveDocument", { token: "token", path: join(folder, "page.html") }],
    ["evaluate", { sessionId: "ui:1:/x", source: script, author: "AI - a@b.example", agentSince }],
    ["liveDocument", { token: "token", path: join(folder, "page.html") }],
    ["save", { sessionId: "ui:1:/x" }],
  ]);
});

test("files can be changed while the app can't be reached", async () => {
  const { folder, use, server } = await start(() => null);
  // `find` takes an app that can't be reached for one that shows no document, so the write below
  // goes to the file. What needs the app itself has to pass the failure on.
  await server.close();
  await use("write", { path: "a.md", content: "one" });
  expect(readFileSync(join(folder, "a.md"), "utf8")).toBe("one");
  await expect(use("close_tab", {})).rejects.toThrow("can't be reached");
  await expect(use("save_document", { path: "a.md" })).rejects.toThrow("can't be reached");
});

test.each([
  ["edit", { oldText: "old", newText: "new" }],
  ["write", { content: "new" }],
])("a stopped %s doesn't change its file later", async (name, args) => {
  const stop = new AbortController();
  const { folder, use } = await start(() => {
    // Fires when the first call reaches the app, so the tool is stopped in the middle of its work
    // and not before it starts.
    stop.abort();
    return null;
  });
  // Without text in it, a file may be written before it is read.
  const before = name === "edit" ? "old" : "";
  for (const path of ["stopped.md", "next.md"]) writeFileSync(join(folder, path), before);
  const stopped = use(name, { path: "stopped.md", ...args }, stop.signal);
  await expect(stopped).rejects.toThrow("aborted");
  // This call has no signal, so the abort doesn't touch it. By the time it is done, a late write
  // of the stopped call has had its chance to show.
  await use(name, { path: "next.md", ...args });
  const texts = ["stopped.md", "next.md"].map((path) => readFileSync(join(folder, path), "utf8"));
  expect(texts).toEqual([before, "new"]);
});

test.each([
  ["edit", { oldText: "two", newText: "three" }, "one three"],
  ["edit", { oldText: "one two", newText: "" }, ""],
])(
  "%s %j changes an open text in its editor, while the person types on",
  async (name, args, changed) => {
    // The text in the editor, which runs ahead of the file until the save.
    let shown = "one two";
    const { folder, use } = await start((method, params) => {
      const { from, to, count } = params as PassageReplacement;
      if (method === "liveDocument") return { ...OPEN, capabilities: ["current-bytes"] };
      if (method === "readBytes") return [...Buffer.from(shown)];
      if (method === "replaceText") {
        // The person types a full stop just before the replacement arrives. If `from` is "two" and
        // `count` is 1, "one two." splits into 2 pieces, which is `count` + 1, and becomes "one
        // three.". Any other number of pieces means that the passage has changed, and the editor
        // refuses.
        shown += ".";
        const pieces = shown.split(from);
        if (pieces.length !== count + 1) return false;
        shown = pieces.join(to);
        return true;
      }
      // The save is what brings the editor's text to disk, typed full stop included.
      writeFileSync(join(folder, "a.md"), shown);
      return { path: "/x", bytes: 1, canonical: "/x" };
    });
    writeFileSync(join(folder, "a.md"), "one two");
    await use(name, { path: "a.md", ...args });
    expect(readFileSync(join(folder, "a.md"), "utf8")).toBe(`${changed}.`);
  },
);

test("an edit that fails doesn't empty the file of a text from which everything was deleted", async () => {
  const { folder, use } = await start((method) => {
    if (method === "liveDocument") return { ...OPEN, capabilities: ["current-bytes"] };
    // A save would empty the file, so the check at the end also shows that the failed edit didn't
    // cause one.
    if (method === "save") writeFileSync(join(folder, "a.md"), "");
    // For `readBytes`, an empty array is still an answer: `read` takes it for an empty text and
    // doesn't fall back to the file, where "two" does stand.
    return [];
  });
  writeFileSync(join(folder, "a.md"), "one two");
  const edit = use("edit", { path: "a.md", oldText: "two", newText: "three" });
  await expect(edit).rejects.toThrow("doesn't stand in a.md");
  expect(readFileSync(join(folder, "a.md"), "utf8")).toBe("one two");
});

test("a text that leaves its editor at that moment is changed all the same", async () => {
  let isOpen = true;
  const { folder, use } = await start((method) => {
    if (method === "liveDocument") return isOpen ? OPEN : null;
    // The first call after the lookup fails, and from then on no editor is found. `OpenDocuments`
    // looks again after the error, gets null and turns to the file.
    isOpen = false;
    throw new Error("no document is mounted in the viewer");
  });
  writeFileSync(join(folder, "a.md"), "one two");
  await use("edit", { path: "a.md", oldText: "two", newText: "three" });
  expect(readFileSync(join(folder, "a.md"), "utf8")).toBe("one three");
});

test.each(["its editor crashes", "the app ends"])(
  "a change of an open text is not taken for saved when %s",
  async (accident) => {
    let sessionId = "ui:1:/x";
    const { folder, use, server } = await start((method) => {
      // Since `dirty` is false, the text is read from the file without `readBytes`, and the editor
      // is needed only for the change and its save.
      if (method === "liveDocument")
        return { ...OPEN, sessionId, dirty: false, capabilities: ["current-bytes"] };
      if (method === "replaceText") return true;
      // A new editor has a new session id, by which `saveChange` can tell that it may lack the
      // change. When the server closes instead, the lookup finds no document, and the message is
      // the same.
      sessionId = "ui:2:/x";
      if (accident === "the app ends") return server.close();
      throw new Error("the document is no longer open in the UI");
    });
    writeFileSync(join(folder, "a.md"), "one two");
    const edit = use("edit", { path: "a.md", oldText: "two", newText: "three" });
    await expect(edit).rejects.toThrow("Perhaps the change is not saved");
  },
);

test("a text that its editor can't change is changed in its file", async () => {
  // The record keeps "operate-in-place", so the editor is passed over and the file is written.
  const { folder, use } = await start((method) =>
    method === "liveDocument" ? { ...OPEN, dirty: false } : null,
  );
  // The line endings are mixed, and both have to survive the edit.
  writeFileSync(join(folder, "a.md"), "one\r\ntwo\n");
  await use("edit", { path: "a.md", oldText: "two", newText: "three" });
  expect(readFileSync(join(folder, "a.md"), "utf8")).toBe("one\r\nthree\n");
});
