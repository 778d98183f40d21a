import type { CanvasEntry, JobCanvas, PageEntry } from "@kyr/agent-ui/viewer/shared/canvas.ts";
import type { CanvasHostRequest } from "@kyr/desktop-protocol/ipc.ts";
import {
  type CanvasContext,
  type CanvasTabSummary,
  isCanvasMounted,
} from "@kyr/desktop-protocol/records.ts";
import {
  type Canvases,
  openCanvasTab,
  removeCanvasTab,
  setCanvas,
  showDocument,
  summarizeTabs,
  topDocumentOf,
  topEntryOf,
} from "./canvas.ts";
import { describesMount } from "./canvas-context.ts";

/** What the agent's canvas requests do to the canvases, as pure functions. */

type RequestOf<Op> = Extract<CanvasHostRequest, { op: Op }>;

/** The reply to a request that shows a page or a document. */
interface ShownResponse {
  /** The request's job is the selected one. */
  readonly visible: boolean;
  /** The document that the request took off the screen. */
  readonly unmountedDocument?: string;
}

interface CloseTabResponse {
  readonly closed: boolean;
  readonly tabs: CanvasTabSummary[];
  /** Absent when the canvas is gone. */
  readonly activeTabId?: string;
}

/** The reply to a request that closes a tab, given what is left of the canvas. */
export function closeTabResponse(closed: boolean, canvas: JobCanvas | null): CloseTabResponse {
  if (!canvas) return { closed, tabs: [] };
  return { closed, tabs: summarizeTabs(canvas), activeTabId: canvas.activeTabId };
}

/** The canvas of a job that asks to close a tab. Throws when it has none. */
export function canvasToClose(canvases: Canvases, agentId: string): JobCanvas {
  const canvas = canvases.get(agentId);
  if (!canvas) throw new Error("this task's canvas has no tabs to close");
  return canvas;
}

/** The path of the canvas's top document, when its last announced context says that it is mounted. */
function topDocumentPath(
  canvas: JobCanvas | undefined,
  documentContext: CanvasContext | undefined,
): string | undefined {
  const top = topDocumentOf(canvas);
  const isMounted = top && describesMount(documentContext, top) && isCanvasMounted(documentContext);
  return isMounted ? top.docPath : undefined;
}

/** Carries out a request. `documentContext` is the last context announced for the request's job. */
export function serveCanvasRequest(
  canvases: Canvases,
  selectedAgentId: string | undefined,
  request: CanvasHostRequest,
  { documentContext }: { documentContext?: CanvasContext | undefined } = {},
): { canvases: Canvases; response: ShownResponse | CloseTabResponse } {
  const { agentId } = request;
  const top = topDocumentPath(canvases.get(agentId), documentContext);
  const shown = (unmountedDocument: string | undefined): ShownResponse => ({
    visible: agentId === selectedAgentId,
    ...(unmountedDocument !== undefined && { unmountedDocument }),
  });
  switch (request.op) {
    case "render":
      return {
        canvases: openCanvasTab(canvases, agentId, pageEntry(request)),
        response: shown(top),
      };
    case "openDocument":
      return {
        canvases: showDocument(canvases, agentId, request),
        response: shown(top === request.docPath ? undefined : top),
      };
    case "closeTab": {
      const canvas = canvasToClose(canvases, agentId);
      const left = removeCanvasTab(canvas, request.tabId ?? canvas.activeTabId);
      return {
        canvases: setCanvas(canvases, agentId, left),
        response: closeTabResponse(true, left),
      };
    }
    default:
      throw new Error(`unhandled canvas op: ${JSON.stringify(request satisfies never)}`);
  }
}

function pageEntry({
  pageId,
  title,
  url,
  sourceFile,
  contentHash,
}: RequestOf<"render">): PageEntry {
  const page = {
    pageId,
    title,
    version: 1,
    ...(sourceFile !== undefined && { sourceFile }),
    ...(contentHash !== undefined && { contentHash }),
  };
  return { kind: "page", page, url };
}

/** What is on screen, when it belongs to this job. A canvas page may hold documents too. */
export function entryOnScreen(
  canvases: Canvases,
  selectedAgentId: string | undefined,
  agentId: string,
): CanvasEntry | undefined {
  return agentId === selectedAgentId ? topEntryOf(canvases.get(agentId)) : undefined;
}

/** Whether the tab that the request closes is on screen. */
export function closeTabUnmountsADocument(
  canvases: Canvases,
  selectedAgentId: string | undefined,
  { agentId, tabId }: RequestOf<"closeTab">,
): boolean {
  const isActive = tabId === undefined || tabId === canvases.get(agentId)?.activeTabId;
  return isActive && entryOnScreen(canvases, selectedAgentId, agentId) !== undefined;
}

/** Whether the document that the request opens takes the place of something else on screen. */
export function openDocumentUnmountsADocument(
  canvases: Canvases,
  selectedAgentId: string | undefined,
  { agentId, docPath }: Pick<RequestOf<"openDocument">, "agentId" | "docPath">,
): boolean {
  const entry = entryOnScreen(canvases, selectedAgentId, agentId);
  return entry !== undefined && !(entry.kind === "document" && entry.docPath === docPath);
}
