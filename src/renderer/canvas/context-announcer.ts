import type { PaneSize } from "@kyr/agent-ui/lib/settled-layout.ts";
import type { MountedDocument } from "@kyr/agent-ui/viewer/shared/mounted.ts";
import { type CanvasContext, isCanvasMounted } from "@kyr/desktop-protocol/records.ts";
import { desktop } from "../shared/desktop.ts";
import { agents } from "../shared/jobs.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { createStore, derive, watch } from "../shared/store.ts";
import {
  canvasContextFor,
  carryMountReport,
  type DocumentContext,
  describesMount,
  type PageViewers,
  sameCanvasContext,
} from "./canvas-context.ts";
import { canvases } from "./canvas-store.ts";

/** The settled size of the canvas panel's content area. */
export const paneSize = createStore<PaneSize | null>(null);

/** The document viewers that the page on screen has announced. */
export const pageViewers = createStore<PageViewers>(new Map());

const announced = createStore<ReadonlyMap<string, CanvasContext>>(new Map());

/** The context of every job that is listed or has a canvas. */
const contexts = derive(
  [agents, canvases, selectedAgentId, paneSize, pageViewers],
  (jobs, all, selected, size, viewers) => {
    const ids = new Set([...jobs.map(({ id }) => id), ...all.keys()]);
    return [...ids].map((id) => canvasContextFor(id, all.get(id), selected, size, viewers));
  },
);

/**
 * Reports every change of a job's context to the main process. Returns the function that stops it.
 */
export function startContextAnnouncer(): () => void {
  return watch(contexts, (computed) => {
    const next = computed.map((context) =>
      carryMountReport(context, announcedContext(context.agentId)),
    );
    announce(new Map(next.map((context) => [context.agentId, context])));
  });
}

/** What the main process was last told about a job's canvas. */
export function announcedContext(agentId: string): CanvasContext | undefined {
  return announced.get().get(agentId);
}

/** Adds what a viewer knows to its job's context, if its document is still mounted on top. */
export function announceMountReport(
  document: MountedDocument,
  report: Pick<DocumentContext, "pageIndex" | "pageCount" | "editable">,
): void {
  const context = announcedContext(document.agentId);
  if (!describesMount(context, document) || !isCanvasMounted(context)) return;
  announce(new Map(announced.get()).set(document.agentId, { ...context, ...report }));
}

/** Sends the contexts that differ from the last ones, and null for a job that has none any more. */
function announce(next: ReadonlyMap<string, CanvasContext>): void {
  const last = announced.get();
  announced.set(next);
  for (const agentId of new Set([...next.keys(), ...last.keys()])) {
    const context = next.get(agentId) ?? null;
    if (sameCanvasContext(context, last.get(agentId) ?? null)) continue;
    desktop()
      .setCanvasContext(agentId, context)
      .catch(() => {});
  }
}
