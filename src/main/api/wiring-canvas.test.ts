import { utimesSync } from "node:fs";
import { revisionOf } from "@kyr/agent-protocol/live-document-paths.ts";
import { unframeNotice } from "@kyr/agent-protocol/notice-frame.ts";
import { expect, test } from "vitest";
import { createCanvasContextRegistry } from "../canvas/canvas-context.ts";
import { createCanvasStore } from "../canvas/canvas-store.ts";
import { createPageViewerRegistry } from "../live-documents/page-viewer-registry.ts";
import { JOB, startTestHost } from "../testing/live-documents.ts";
import { createCanvasMethods } from "./wiring-canvas.ts";

async function setUp() {
  const { services, context, path } = await startTestHost({ "a.docx": "old" });
  const pageViewers = createPageViewerRegistry({
    frameFor: () => undefined,
    aiAuthor: () => undefined,
  });
  const canvas = {
    canvasStore: createCanvasStore(),
    canvasContexts: createCanvasContextRegistry(),
  };
  const api = createCanvasMethods({ ...services, ...canvas, pageViewers }, context);
  const announce = (docPath: string) =>
    api.announceCanvasViewer(JOB, "page", { docPath, kind: "inkwright" });
  return { ...services, api, pageViewers, announce, path };
}

test("a Word file that changed after its page was written does not become the page's base", async () => {
  const { api, diskRevisions, path } = await setUp();
  const { pageId } = await api.registerCanvasPage("<p>", "Letter");
  const load = () =>
    api.announceCanvasViewer(JOB, pageId, { docPath: "a.docx", kind: "inkwright" });
  const baseOf = (sourceId: string) => diskRevisions.base(path("a.docx"), sourceId)?.revision;
  await load();
  expect(baseOf("page-viewer-1")).toBe(revisionOf(Buffer.from("old")));

  await api.withdrawCanvasViewer(JOB, pageId, null);
  const later = new Date(Date.now() + 1000);
  utimesSync(path("a.docx"), later, later);
  await load();
  expect(baseOf("page-viewer-2")).toBeUndefined();
});

test("viewers of any path are registered, and a withdrawal keeps its order", async () => {
  const { api, announce, pageViewers } = await setUp();
  await Promise.all([
    announce("/elsewhere/b.docx"),
    announce("missing.docx"),
    announce("a.docx"),
    api.withdrawCanvasViewer(JOB, "page", "a.docx"),
  ]);
  expect(pageViewers.sources().map(({ id }) => id)).toEqual(["page-viewer-1", "page-viewer-2"]);
});

test("only a submission that asks for it starts a turn", async () => {
  const { api, agentManager } = await setUp();
  const submission = { pageTitle: "Risks", trigger: "rate", payload: { stars: 3 } };
  await api.submitFromCanvas(JOB, { ...submission, mode: "note" });
  const text = expect.stringContaining('{"stars":3}');
  expect(agentManager.postNotice).toHaveBeenCalledWith(JOB, text, "canvas-submitted");
  expect(agentManager.promptFromApplication).not.toHaveBeenCalled();
  await api.submitFromCanvas(JOB, { ...submission, mode: "run" });
  const { displayText, wireText } = agentManager.promptFromApplication.mock.lastCall![1];
  expect(unframeNotice(wireText)).toEqual({ tag: "canvas-submitted", text: displayText });
});
