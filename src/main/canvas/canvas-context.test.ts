/*
 * Checks which canvases the registry counts as open to the agent's changes, by storing one context
 * per case and looking at whether documentsInView returns it.
 */
import type { CanvasContext } from "@kyr/desktop-protocol/records.ts";
import { expect, test } from "vitest";
import { createCanvasContextRegistry } from "./canvas-context.ts";

/**
 * It has no editable field, the state before a viewer has reported, and must still count; only an
 * explicit false rules a document out.
 */
const LOADING: CanvasContext = {
  kind: "document",
  agentId: "a",
  visibility: { state: "visible" },
  tabs: [],
  activeTabId: "tab",
  docPath: "a.docx",
  viewerKind: "inkwright",
};

test.each<[Partial<CanvasContext>, boolean]>([
  [{}, true],
  [{ editable: true, docPath: "a.pdf", viewerKind: "pdf" }, true],
  // Read-only, or its viewer could not open it.
  [{ editable: false }, false],
  [{ version: 2 }, false],
  [{ docPath: "a.md", viewerKind: "markdown" }, false],
  [{ visibility: { state: "background" } }, false],
])("a canvas with %j can take the agent's changes: %s", (difference, expected) => {
  const registry = createCanvasContextRegistry();
  registry.set("a", { ...LOADING, ...difference } as CanvasContext);
  expect(registry.documentsInView()).toHaveLength(expected ? 1 : 0);
});
