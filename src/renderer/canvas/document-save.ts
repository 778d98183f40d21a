import type { MountedDocument } from "@kyr/agent-ui/viewer/shared/mounted.ts";
import type { DiskRevision } from "@kyr/desktop-protocol/records.ts";
import { pushToast, reportAs } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { createStore } from "../shared/store.ts";
import { reloadKeepingPlace, takeInDiskWrite } from "./disk-reload.ts";
import {
  type ConflictChoice,
  type DiskSyncEvent,
  INITIAL_DISK_SYNC,
  stepDiskSync,
} from "./disk-sync.ts";
import { trackedDocument } from "./mounted-document.ts";

/**
 * Saving the document on screen. The main process does the writing; the page asks for it, and acts
 * on a refusal through the disk sync.
 */

/** How long after the last edit the document is saved. */
export const AUTOSAVE_IDLE_MS = 800;

/** Whether the main process can reach open documents; undefined until it has said so. */
export const liveHostRunning = createStore<boolean | undefined>(undefined);

/** Whether the document on screen differs from its file; undefined while that is not known. */
export const unsavedChanges = createStore<boolean | undefined>(undefined);

/** The document about which the conflict dialog asks. */
export const diskConflict = createStore<Pick<MountedDocument, "agentId" | "docPath"> | null>(null);

const diskSync = createStore(INITIAL_DISK_SYNC);

/** The number of reads of another writer's change that have not been applied to the editor yet. */
const runningTakeIns = createStore(0);

/** Stays set from the edit until the save that it starts has finished. */
const autosaveTimer = createStore<ReturnType<typeof setTimeout> | null>(null);

/** "refused": the file has changed on disk, and nothing was written. */
export type PageSaveOutcome = "saved" | "refused" | "nothing-open";

/** Saves the document on screen; `overwrite` names a disk revision that may be lost. Rejects on failure. */
export async function saveOpenDocument(overwrite?: DiskRevision): Promise<PageSaveOutcome> {
  if (isInConflict()) return "refused";
  const document = trackedDocument();
  const result = await (overwrite
    ? desktop().saveOpenDocument({ overwrite })
    : desktop().saveOpenDocument());
  if (!result) return "nothing-open";
  if (result.status === "conflict") {
    if (document && document === trackedDocument() && document.docPath === result.docPath) {
      dispatchDiskSync(document, { type: "refused", disk: result.disk });
    }
    return "refused";
  }
  if (result.markSavedError === undefined) {
    unsavedChanges.set(false);
  } else {
    pushToast({
      kind: "error",
      title: "Saved, but the viewer still shows unsaved changes",
      body: "The file is saved. The viewer did not register it, so it may ask you to save again.",
      detail: `${result.docPath}\n${result.markSavedError}`,
    });
  }
  return "saved";
}

/** Notes an edit of the document on screen, and saves it once the person pauses. */
export function handleDocumentEdited(): void {
  unsavedChanges.set(true);
  cancelAutosave();
  if (isInConflict()) return;
  const timer = setTimeout(async () => {
    await autosave().catch(reportAs("saveOpenDocument"));
    if (autosaveTimer.get() === timer) autosaveTimer.set(null);
  }, AUTOSAVE_IDLE_MS);
  autosaveTimer.set(timer);
}

async function autosave(): Promise<void> {
  const state = await desktop().openDocumentDirty();
  if (state?.dirty) await saveOpenDocument();
  else unsavedChanges.set(state?.dirty);
}

/** The autosave that is waiting or running; null without one. Every edit makes it another value. */
export function pendingAutosave(): unknown {
  return autosaveTimer.get();
}

/** Drops the autosave that is waiting. */
export function cancelAutosave(): void {
  clearTimeout(autosaveTimer.get() ?? undefined);
  autosaveTimer.set(null);
}

/** Whether the person is being asked which version survives. Nothing is saved meanwhile. */
export function isInConflict(): boolean {
  return diskSync.get().phase === "conflict";
}

/**
 * Whether the editor may lack a revision that the main process already holds as its base. Reading a
 * change moves the base, but an edit made during the read keeps the change out of the editor.
 */
export function isBehindDisk(): boolean {
  return runningTakeIns.get() > 0 || isInConflict();
}

/** Resets the disk sync for a new mount, and drops any open question about the old one. */
export function resetDiskSync(): void {
  diskSync.set(INITIAL_DISK_SYNC);
  diskConflict.set(null);
}

/** Takes the person's answer to the conflict dialog, unless another document has come on screen. */
export function resolveDiskConflict(choice: ConflictChoice): void {
  const asked = diskConflict.get();
  if (!asked) return;
  diskConflict.set(null);
  const document = trackedDocument();
  if (document?.agentId === asked.agentId && document.docPath === asked.docPath) {
    dispatchDiskSync(document, { type: "resolved", choice });
  }
}

/** Steps the disk sync and starts its effect, which sees the new state. */
export function dispatchDiskSync(document: MountedDocument, event: DiskSyncEvent): void {
  const { agentId, docPath } = document;
  const { state, effect } = stepDiskSync(diskSync.get(), event);
  diskSync.set(state);
  switch (effect.type) {
    case "ask":
      cancelAutosave();
      diskConflict.set({ agentId, docPath });
      break;
    case "announce-missing":
      pushToast({
        kind: "error",
        title: "The file behind this document is gone",
        body: `${docPath} was deleted or moved. What is on screen is still open, but it cannot be saved until the file is back.`,
      });
      break;
    case "reload":
      takeInOrAsk(document).catch(reportAs("openDocumentBytes"));
      break;
    case "discard":
      void reloadKeepingPlace(agentId);
      break;
    case "save":
      saveOpenDocument(effect.overwrite).catch(reportAs("saveOpenDocument"));
      break;
  }
}

async function takeInOrAsk(document: MountedDocument): Promise<void> {
  runningTakeIns.update((count) => count + 1);
  try {
    const disk = await takeInDiskWrite(document);
    if (!disk) return;
    const observation = { kind: "moved", disk } as const;
    dispatchDiskSync(document, { type: "observed", observation, dirty: true });
  } finally {
    runningTakeIns.update((count) => count - 1);
  }
}
