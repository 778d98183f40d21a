import type { JobCanvas } from "@kyr/agent-ui/viewer/shared/canvas.ts";
import { selectedAgentId } from "../shared/selection.ts";
import {
  createStore,
  derive,
  type ReadableStore,
  stopAll,
  useStore,
  watch,
} from "../shared/store.ts";
import { deskAnswerId } from "./desk-activity.ts";
import { changeDeskDirectory, deskHasFiles, followDeskListing } from "./desk-listing.ts";
import { clearDeskSelection, deskScopes } from "./desk-selection.ts";

/** What the desk needs from the modules above it, which it may not import. */
export interface DeskSurroundings {
  /** The selected job's canvas, if it has one. */
  canvas: ReadableStore<JobCanvas | undefined>;
  chatDocked: ReadableStore<boolean>;
}

/** The job whose desk lies over its canvas. */
export const deskFor = createStore<string | undefined>(undefined);

const hasCanvas = createStore(false);
const foldedJobs = createStore<ReadonlySet<string>>(new Set());

/** The desk of a selected job that has no canvas. */
const loneDesk = derive(
  [selectedAgentId, hasCanvas, deskHasFiles, foldedJobs],
  (agentId, canvas, hasFiles, folded) => {
    if (agentId === undefined || canvas || !hasFiles) return "absent";
    return folded.has(agentId) ? "folded" : "visible";
  },
);

const isOverCanvas = derive([deskFor, selectedAgentId], (id, selected) => !!id && id === selected);

/** Whether the selected job has no canvas and its desk fills the canvas pane. */
export const deskOnlyVisible = derive([loneDesk], (desk) => desk === "visible");

/** Whether the selected job has no canvas and the person has folded its desk away. */
export const deskOnlyFolded = derive([loneDesk], (desk) => desk === "folded");

/** Where the selected job's desk shows, for the layout. */
export function useDesk() {
  return {
    deskHasFiles: useStore(deskHasFiles),
    deskOnlyVisible: useStore(deskOnlyVisible),
    deskOnlyFolded: useStore(deskOnlyFolded),
    deskOverCanvas: useStore(isOverCanvas),
  };
}

/** Folds or unfolds a job's lone desk. */
export function foldDesk(folded: boolean, agentId = selectedAgentId.get()): void {
  if (agentId === undefined) return;
  const job = new Set([agentId]);
  foldedJobs.update((jobs) => (folded ? jobs.union(job) : jobs.difference(job)));
}

/** The folders that `showDeskAt` has shown since the latest answer. */
const reveals = createStore({ answerId: "", count: 0 });

export const deskReveals = derive([reveals, deskAnswerId], ({ answerId, count }, latest) =>
  answerId === latest ? count : 0,
);

/** Brings a job's desk into view at one of its directories. */
export function showDeskAt(agentId: string, directory: string): void {
  reveals.set({ answerId: deskAnswerId.get(), count: deskReveals.get() + 1 });
  changeDeskDirectory(directory, agentId);
  deskFor.set(agentId);
  foldDesk(false, agentId);
}

/** Starts listing the selected job's desk and keeping its state in step. Returns the stop function. */
export function startDesk({ canvas, chatDocked }: DeskSurroundings): () => void {
  const tabs = derive(
    [canvas],
    (record) => record && `${record.tabs.length} ${record.activeTabId}`,
  );
  return stopAll(
    watch(canvas, (record) => hasCanvas.set(record !== undefined)),
    tabs.subscribe(() => deskFor.set(undefined)),
    watch(chatDocked, (docked) => {
      deskScopes.set(docked);
      if (!docked) clearDeskSelection();
    }),
    selectedAgentId.subscribe(clearDeskSelection),
    followDeskListing(),
  );
}
