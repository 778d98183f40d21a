import { writeFileSync } from "node:fs";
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

test("a page that announces its viewer again keeps the base of its first copy", async () => {
  const { announce, diskRevisions, path } = await setUp();
  const base = () => diskRevisions.base(path("a.docx"), "page-viewer-1")?.revision;
  await announce("a.docx");
  const first = base();
  writeFileSync(path("a.docx"), "new");
  await announce("a.docx");
  expect([base(), first?.length]).toEqual([first, 64]);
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
