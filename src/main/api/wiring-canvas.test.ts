/*
 * Tests the canvas methods on a test host with real files: which documents a page may register a
 * viewer for, what revision such a viewer starts from, how submissions reach the agent, and how
 * long an outside document is watched. The shared setup wires real registries and a real canvas
 * store to the methods. Its showPage helper registers a page with its embedded documents and
 * returns short calls for announcing and withdrawing them. Viewers get numbered ids in the order
 * of their registration, and the tests rely on that to tell one from another.
 */
import { mkdirSync, realpathSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { revisionOf } from "@kyr/agent-protocol/live-document-paths.ts";
import { unframeNotice } from "@kyr/agent-protocol/notice-frame.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import { createCanvasContextRegistry } from "../canvas/canvas-context.ts";
import { createCanvasStore, registerCanvasPage } from "../canvas/canvas-store.ts";
import { createPageViewerRegistry } from "../live-documents/page-viewer-registry.ts";
import { JOB, startTestHost } from "../testing/live-documents.ts";
import { createCanvasMethods } from "./wiring-canvas.ts";

async function setUp() {
  const { services, context, path, root, events } = await startTestHost({ "a.docx": "old" });
  const pageViewers = createPageViewerRegistry({
    frameFor: () => undefined,
    aiAuthor: () => undefined,
  });
  const canvas = {
    canvasStore: createCanvasStore(),
    canvasContexts: createCanvasContextRegistry(),
    // No page has a frame here, so no submission carries the time of a press.
    canvasFrameFor: () => undefined,
  };
  const api = createCanvasMethods({ ...services, ...canvas, pageViewers }, context);
  /** A page that was given these documents. `announce` registers a Word editor of one. */
  async function showPage(...names: string[]) {
    // The page is given to JOB alone, and these names are the only documents that it embeds.
    const embedded = { agentId: JOB, root, names };
    const { pageId } = registerCanvasPage(canvas.canvasStore, "", "Letter", embedded);
    const announce = (docPath: string, agentId = JOB) =>
      api.announceCanvasViewer(agentId, pageId, { docPath, kind: "inkwright" });
    const withdraw = (docPath: string | null) => api.withdrawCanvasViewer(JOB, pageId, docPath);
    return { pageId, announce, withdraw };
  }
  return { ...services, ...canvas, context, events, api, pageViewers, showPage, path };
}

test("a page's document is based on the revision that the page was served", async () => {
  const { showPage, diskRevisions, path, canvasStore } = await setUp();
  const { pageId, announce, withdraw } = await showPage("a.docx");
  const baseOf = (sourceId: string) => diskRevisions.base(path("a.docx"), sourceId)?.revision;
  await announce("a.docx");
  // The page has no record of a served revision, so none is guessed from the file on disk.
  expect(baseOf("page-viewer-1")).toBeUndefined();

  await withdraw(null);
  // The file on disk holds "old", while the page was served "older". The base must be the served
  // one, or a later save would seem to build on content that the page never had. The key is the
  // absolute path.
  canvasStore.get(pageId)!.served = new Map([[path("a.docx"), revisionOf(Buffer.from("older"))]]);
  await announce("a.docx");
  expect(baseOf("page-viewer-2")).toBe(revisionOf(Buffer.from("older")));
});

test("a withdrawal keeps its order among the announcements", async () => {
  const { showPage, pageViewers } = await setUp();
  const { announce, withdraw } = await showPage("b.docx", "missing.docx", "a.docx");
  // All four calls start without waiting for each other. If the withdrawal ran before the
  // announcement of "a.docx", it would find nothing to remove and a third viewer would remain.
  await Promise.all([
    announce("b.docx"),
    announce("missing.docx"),
    announce("a.docx"),
    withdraw("a.docx"),
  ]);
  expect(pageViewers.sources().map(({ id }) => id)).toEqual(["page-viewer-1", "page-viewer-2"]);
});

test("a page speaks for no document of another task, also in the same folder", async () => {
  const { showPage, pageViewers, context, path } = await setUp();
  // Both tasks share one folder, so the paths match and only the task's id can cause the refusal.
  context.workspaceRootByAgent.set("other", path("."));
  const { announce } = await showPage("a.docx");
  await expect(announce("a.docx", "other")).rejects.toThrow("does not embed");
  expect(pageViewers.sources()).toEqual([]);
});

test.each([
  ["a.docx", "does not embed"],
  [".git/config", 'have no "inkwright" viewer'],
  ["notes.md", 'have no "inkwright" viewer'],
  [".github/letter.docx", "hidden files"],
  ["link.docx", "hidden files"],
  ["secret/letter.docx", "hidden files"],
  ["/elsewhere/letter.docx", "outside the task's folder"],
  ["away.docx", "outside the task's folder"],
])("a page that is to write %s registers no viewer", async (docPath, refusal) => {
  const { showPage, pageViewers, outsideDocuments, path } = await setUp();
  // The link's own name looks harmless. Only its real path shows that it leads to a hidden file.
  symlinkSync(path(".hidden.docx"), path("link.docx"));
  writeFileSync(path(".hidden.docx"), "");
  symlinkSync(join(temporaryFolder(), "away.docx"), path("away.docx"));
  mkdirSync(path("secret"));
  // Given as a real path because the check compares real paths, and a temporary folder may itself
  // be reached through a link.
  vi.spyOn(outsideDocuments, "deniedReads").mockReturnValue([realpathSync(path("secret"))]);
  // For "a.docx" the page embeds another document, which causes the refusal. In the other cases
  // the document is embedded, so that a later check has to refuse it.
  const { announce } = await showPage(docPath === "a.docx" ? "b.docx" : docPath);
  await expect(announce(docPath)).rejects.toThrow(refusal);
  expect(pageViewers.sources()).toEqual([]);
});

test("only a submission that asks for it starts a turn", async () => {
  const { api, agentManager } = await setUp();
  const submission = { pageTitle: "Risks", trigger: "rate", payload: { stars: 3 } };
  await api.submitFromCanvas(JOB, { ...submission, mode: "note" });
  const text = expect.stringContaining('{"stars":3}');
  expect(agentManager.postNotice).toHaveBeenCalledWith(JOB, text, "canvas-submitted");
  expect(agentManager.promptFromApplication).not.toHaveBeenCalled();
  await api.submitFromCanvas(JOB, { ...submission, mode: "run" });
  // The second argument of the last call is the prompt. Its wire text is the displayed text inside
  // a tagged frame.
  const { displayText, wireText } = agentManager.promptFromApplication.mock.lastCall![1];
  expect(unframeNotice(wireText)).toEqual({ tag: "canvas-submitted", text: displayText });
});

test("a document outside the task's folder is followed for as long as it is on screen", async () => {
  const { api, events, context } = await setUp();
  const outside = join(temporaryFolder(), "b.md");
  const root = context.requireWorkspaceRoot(JOB);
  const show = (docPath: string) =>
    api.setCanvasContext(JOB, {
      kind: "document",
      agentId: JOB,
      visibility: { state: "visible" },
      tabs: [],
      activeTabId: "tab",
      docPath,
      viewerKind: "markdown",
    });
  const change = async (text: string) => {
    // An earlier change may be reported twice.
    await sleep(500);
    // Emptied in place, since the host keeps adding to this same array.
    events.length = 0;
    writeFileSync(outside, text);
  };
  writeFileSync(outside, "one");
  await show(outside);
  const changed = { type: "fs-changed", agentId: JOB, root };
  await eventually(() => expect(events).toContainEqual(changed));
  await change("two");
  await eventually(() => expect(events).toContainEqual(changed));
  // Showing a document inside the folder ends the watch on the outside one.
  await show("a.docx");
  await change("three");
  // An event that must not come can't be polled for, so the test gives it time to arrive.
  await sleep(500);
  expect(events).toEqual([]);
});
