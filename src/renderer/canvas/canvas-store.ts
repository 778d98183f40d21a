import { type JobCanvas, mountKey } from "@kyr/agent-ui/viewer/shared/canvas.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { createStore, derive } from "../shared/store.ts";
import { type Canvases, mapCanvas, topDocumentOf, topEntryOf } from "./canvas.ts";

/** Every job's canvas. Those of the jobs that are not selected keep their tabs. */
export const canvases = createStore<Canvases>(new Map());

/** Updates a job's canvas, if it has one. An update that returns null removes it. */
export function updateCanvas(
  agentId: string | undefined,
  update: (canvas: JobCanvas) => JobCanvas | null,
): void {
  if (agentId !== undefined) canvases.update((all) => mapCanvas(all, agentId, update));
}

/** The selected job's canvas. */
export const selectedCanvas = derive([canvases, selectedAgentId], (all, agentId) =>
  agentId === undefined ? undefined : all.get(agentId),
);

/** The job and the path of each document on a tab, whichever of its versions the tab shows. */
export const documentTabs = derive(
  [canvases],
  (all) =>
    [...all].flatMap(([agentId, { tabs }]) =>
      tabs.flatMap(({ entry }) =>
        entry.kind === "document" ? { agentId, docPath: entry.docPath } : [],
      ),
    ),
  (previous, next) => JSON.stringify(previous) === JSON.stringify(next),
);

/** What the selected job's canvas shows. */
export const topEntry = derive([selectedCanvas], topEntryOf);

/** What the selected job's canvas shows, when that is a document. */
export const topDocument = derive([selectedCanvas], topDocumentOf);

/** The key of the document mount that belongs on screen. */
export const topMountKey = derive([topDocument, selectedAgentId], (entry, agentId) =>
  entry && agentId !== undefined ? mountKey(entry, agentId) : undefined,
);

/**
 * Names what the selected job's canvas has on screen: one mount of a document, or one load of a page.
 * Undefined when it shows nothing.
 */
export const screenKey = derive([topMountKey, topEntry], (mount, entry) =>
  entry?.kind === "page" ? `${entry.page.pageId}:${entry.page.version}` : mount,
);

/** The canvas panel's error line. It is cleared when another page or mount comes on top. */
export const panelError = createStore<string | undefined>(undefined);
