import type { MountedDocument } from "@kyr/agent-ui/viewer/shared/mounted.ts";
import type { ViewerHandle } from "@kyr/agent-ui/viewer/shared/viewer-handle.ts";
import type { CitationTarget } from "@kyr/desktop-protocol/records.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { createStore } from "../shared/store.ts";
import { screenKey, topDocument } from "./canvas-store.ts";
import { type DiskSyncState, INITIAL_DISK_SYNC } from "./disk-sync.ts";

/** The native viewer slot in which the canvas shows its document. */
export const CANVAS_SLOT = 0;

/**
 * How the check before an action that takes a tab off the screen ended. Only after "proceeded" has the
 * action run. "kept": the person cancelled. "refused": a save met a change on disk. "failed": a step
 * failed, which has been reported.
 */
export type DirtyCheckOutcome = "proceeded" | "kept" | "refused" | "failed";

/** The save that follows an edit. Every edit makes it another object. */
export interface Autosave {
  readonly timer: ReturnType<typeof setTimeout>;
  /** When the first edit came that it will save; undefined once it is running. */
  readonly since?: number;
}

/**
 * What is known about the tab on top of the selected job's canvas. The record is made when the tab
 * comes on screen, or is loaded anew, and goes when it leaves.
 */
export interface OnScreen {
  /**
   * Absent for a canvas page, which may hold documents of its own. The object stands for one mount:
   * an asynchronous step that finds another one here drops its result.
   */
  readonly document?: MountedDocument | undefined;
  /** The viewer has loaded the document. Until then its file is not followed on disk. */
  readonly isLoaded: boolean;
  /**
   * The document could not be opened, which is tried again when its file has changed, or when the person
   * turns to it.
   */
  readonly hasFailedToLoad?: boolean;
  /** The document comes with edits that an earlier viewer has left behind unsaved. */
  readonly opensWithEdits?: boolean;
  /** The viewer, when it is part of this page. A native one is reached through the main process. */
  readonly viewer?: ViewerHandle;
  /** Why a native viewer has stopped showing the document. */
  readonly viewerFailure?: string;

  /** Whether there are edits that are not on disk; undefined while that is not known. */
  readonly unsavedChanges?: boolean | undefined;
  /** When the last edit was made, as `performance.now` counts. */
  readonly lastEdit?: number;
  /** The autosave that waits or runs: set from the edit until the save that it starts has finished. */
  readonly autosave?: Autosave | undefined;
  /** The last save has failed, and is tried again. */
  readonly hasFailedSave?: boolean;
  readonly diskSync: DiskSyncState;
  /** The document inside a canvas page that a disk conflict is about. */
  readonly embeddedPath?: string;
  /** The number of reads of another writer's change that have not been applied to the editor yet. */
  readonly runningTakeIns: number;

  /** The page at which a native viewer opens the document. */
  readonly startPage?: number | undefined;
  /** The line at which a text that is loaded anew has its caret. */
  readonly startLine?: number | undefined;
  /** Finds the citation at which a native viewer opens the document unless it is told another. */
  readonly activeCitation?: () => Promise<CitationTarget | null>;
  /** A citation that waits for the viewer. */
  readonly citation?: CitationTarget | undefined;
  /** A native viewer is turning to the citation that waited for it. The keyboard comes after that. */
  readonly isTurning?: boolean;
}

/** The record of the tab on screen; null while the selected job shows none. */
export const onScreen = createStore<OnScreen | null>(null);

screenKey.subscribe(() => {
  clearTimeout(onScreen.get()?.autosave?.timer);
  onScreen.set(screenKey.get() === undefined ? null : newMount());
});

function newMount(): OnScreen {
  const [agentId, entry] = [selectedAgentId.get(), topDocument.get()];
  const mount = { isLoaded: false, diskSync: INITIAL_DISK_SYNC, runningTakeIns: 0 };
  if (agentId === undefined || !entry) return mount;
  const { docPath, docKind, version, readOnly = false } = entry;
  return { ...mount, document: { agentId, docPath, docKind, version, readOnly } };
}

/** Updates the record, unless another document has taken the place of this one. */
export function updateOnScreen(
  document: MountedDocument | undefined,
  change: Partial<OnScreen>,
): void {
  onScreen.update((mount) =>
    mount?.document === document && mount ? { ...mount, ...change } : mount,
  );
}

/** The document on screen, once its viewer has loaded it; never a historical version. */
export function loadedDocument(): MountedDocument | undefined {
  const mount = onScreen.get();
  return mount?.isLoaded && mount.document?.version === undefined ? mount.document : undefined;
}

/** Whether the person has yet to choose which version survives. Nothing is saved meanwhile. */
export function isInConflict(): boolean {
  return onScreen.get()?.diskSync.phase === "conflict";
}
