import { resolveViewerKind } from "@kyr/agent-protocol/documents.ts";
import type { PaneSize } from "@kyr/agent-ui/lib/settled-layout.ts";
import type { JobCanvas } from "@kyr/agent-ui/viewer/shared/canvas.ts";
import {
  type CanvasContext,
  type CanvasPageViewer,
  type CanvasVisibility,
  isCanvasMounted,
} from "@kyr/desktop-protocol/records.ts";
import { activeTab, summarizeTabs } from "./canvas.ts";

/** A canvas context tells the main process, and so the agent, what a job's canvas holds. */

/** The context of a canvas with a document on top. */
export type DocumentContext = Extract<CanvasContext, { kind: "document" }>;

/** The document viewers that one canvas page has announced, at most one for each path. */
export interface PageViewerRecord {
  readonly agentId: string;
  readonly viewers: readonly CanvasPageViewer[];
}

/** The viewers inside canvas pages, by page id. */
export type PageViewers = ReadonlyMap<string, PageViewerRecord>;

/** Describes a job's canvas, without what only its viewer knows. */
export function canvasContextFor(
  agentId: string,
  canvas: JobCanvas | undefined,
  selectedAgentId: string | undefined,
  paneSize: PaneSize | null,
  pageViewers: PageViewers,
): CanvasContext {
  const visibility = visibilityOf(agentId, canvas, selectedAgentId, paneSize);
  if (!canvas) return { kind: "empty", agentId, visibility, tabs: [] };
  const common = {
    agentId,
    visibility,
    tabs: summarizeTabs(canvas),
    activeTabId: canvas.activeTabId,
  };
  const { entry } = activeTab(canvas);
  if (entry.kind === "document") {
    const { docPath, docKind, version } = entry;
    const viewerKind = resolveViewerKind(docPath, docKind);
    return {
      kind: "document",
      ...common,
      docPath,
      viewerKind,
      ...(version !== undefined && { version }),
    };
  }
  const { pageId, title, sourceFile, contentHash } = entry.page;
  const viewers = pageViewers.get(pageId)?.viewers ?? [];
  return {
    kind: "page",
    ...common,
    title,
    ...(sourceFile !== undefined && { sourceFile }),
    ...(contentHash !== undefined && { contentHash }),
    ...(viewers.length > 0 && { viewers: [...viewers] }),
  };
}

function visibilityOf(
  agentId: string,
  canvas: JobCanvas | undefined,
  selectedAgentId: string | undefined,
  paneSize: PaneSize | null,
): CanvasVisibility {
  if (selectedAgentId === undefined) return { state: "unselected" };
  if (selectedAgentId !== agentId) return { state: "background" };
  return canvas && !canvas.collapsed ? { state: "visible", ...paneSize } : { state: "collapsed" };
}

/** Whether the context has this version of this document on top. */
export function describesMount(
  context: CanvasContext | undefined,
  mount: { readonly docPath: string; readonly version?: number | undefined },
): context is DocumentContext {
  return (
    context?.kind === "document" &&
    context.docPath === mount.docPath &&
    context.version === mount.version
  );
}

/** Keeps what the viewer has reported for as long as the same document stays mounted. */
export function carryMountReport(
  next: CanvasContext,
  previous: CanvasContext | undefined,
): CanvasContext {
  if (next.kind !== "document" || !describesMount(previous, next)) return next;
  if (!isCanvasMounted(next) || !isCanvasMounted(previous)) return next;
  const { pageIndex, pageCount, editable } = previous;
  return {
    ...next,
    ...(pageIndex !== undefined && { pageIndex }),
    ...(pageCount !== undefined && { pageCount }),
    ...(editable !== undefined && { editable }),
  };
}

/** JSON with the keys of every object in order. */
function stableStringify(value: unknown): string {
  return JSON.stringify(value, (_, member: unknown) =>
    typeof member === "object" && member !== null && !Array.isArray(member)
      ? Object.fromEntries(Object.entries(member).sort(([a], [b]) => a.localeCompare(b)))
      : member,
  );
}

/** Whether two contexts say the same. */
export function sameCanvasContext(a: CanvasContext | null, b: CanvasContext | null): boolean {
  return stableStringify(a) === stableStringify(b);
}
