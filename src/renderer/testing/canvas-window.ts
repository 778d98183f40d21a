import { classifyDocument } from "@kyr/agent-protocol/documents.ts";
import type { DesktopScript } from "@kyr/agent-ui/testing/scripted-desktop.ts";
import type { JobCanvas } from "@kyr/agent-ui/viewer/shared/canvas.ts";
import { entryLabel } from "@kyr/agent-ui/viewer/shared/canvas.ts";
import type { CanvasHostRequest } from "@kyr/desktop-protocol/ipc.ts";
import { onTestFinished, vi } from "vitest";
import { showDocument } from "../canvas/canvas.ts";
import { canvases } from "../canvas/canvas-store.ts";
import { startCanvas } from "../canvas/start-canvas.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { freshWindow, WITHOUT_VIEWERS } from "./fresh-window.ts";

/** The id of the job that `canvasWindow` selects. */
export const JOB = "job";

type WithoutSender<Request> = Request extends unknown ? Omit<Request, "id" | "agentId"> : never;

/** Starts the canvas room with one job selected, whose tabs show these documents, the last on top. */
export function canvasWindow(docPaths: string[], script: DesktopScript = {}) {
  const desktop = freshWindow({
    openDocumentDirty: () => null,
    settleEdits: () => ({ status: "settled" }),
    ...WITHOUT_VIEWERS,
    ...script,
  });
  const onCanvasRequest = vi.fn<typeof kyrCanvasBridge.onRequest>(() => () => {});
  vi.stubGlobal("kyrCanvasBridge", { onRequest: onCanvasRequest });
  vi.stubGlobal("kyrDocumentBridge", { onRequest: () => () => {} });
  onTestFinished(startCanvas());
  selectedAgentId.set(JOB);
  for (const docPath of docPaths) {
    canvases.update((all) =>
      showDocument(all, JOB, { docPath, docKind: classifyDocument(docPath) }),
    );
  }
  return {
    desktop,
    /** Sends a canvas request as the main process does, and resolves with the reply. */
    request: (request: WithoutSender<CanvasHostRequest>, agentId = JOB) =>
      onCanvasRequest.mock.lastCall![0]({ ...request, id: "request", agentId }),
  };
}

/** A request that shows a page with this title, which is also its id. */
export function renderRequest(title: string) {
  return { op: "render", pageId: title, title, url: "about:blank" } as const;
}

/** The labels of a canvas's tabs, the active one in brackets: "a.md [b.pdf]". */
export function tabsOf(canvas: JobCanvas | undefined = canvases.get().get(JOB)): string {
  const labels = canvas?.tabs.map(({ id, entry }) =>
    id === canvas.activeTabId ? `[${entryLabel(entry)}]` : entryLabel(entry),
  );
  return labels?.join(" ") ?? "";
}

/** The id of the selected job's tab at this position. */
export function tabIdAt(index: number): string {
  return canvases.get().get(JOB)!.tabs[index]!.id;
}
