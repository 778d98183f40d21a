import { errorMessage } from "@kyr/agent-ui/lib/error-message.ts";
import type { MountedDocument } from "@kyr/agent-ui/viewer/shared/mounted.ts";
import type { DiskRevision } from "@kyr/desktop-protocol/records.ts";
import { dismissToast, type NewToast, pushToast, reportAs } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { derive } from "../shared/store.ts";
import {
  LONGEST_WRITE_PAUSE_MS,
  reloadKeepingPlace,
  replaceNatively,
  takeInDiskWrite,
} from "./disk-reload.ts";
import {
  type ConflictChoice,
  type DiskSyncEvent,
  type DiskSyncState,
  stepDiskSync,
} from "./disk-sync.ts";
import {
  type Autosave,
  isInConflict,
  loadedDocument,
  onScreen,
  updateOnScreen,
} from "./on-screen.ts";
import { waitForQuietWindow } from "./person-pause.ts";

/**
 * Saving the document on screen. The main process does the writing; the page asks for it, and acts
 * on a refusal through the disk sync.
 */

function ignore(): void {}

/** How long after the last edit the document is saved. */
export const AUTOSAVE_IDLE_MS = 800;

/** How long after the first unsaved edit the document is saved, though the person types on. */
export const AUTOSAVE_LATEST_MS = 5_000;

/** Whether the document on screen differs from its file; undefined while that is not known. */
export const unsavedChanges = derive([onScreen], (mount) => mount?.unsavedChanges);

/** The path of the document about which the conflict dialog asks. */
export const diskConflict = derive([onScreen], (mount) =>
  mount?.diskSync.phase === "conflict" && mount.diskSync.isAsked
    ? (mount.document?.docPath ?? mount.embeddedPath)
    : undefined,
);

/** Whether the disk's version in that question is known to be one that can't be opened. */
export const isConflictUnreadable = derive(
  [onScreen],
  (mount) => mount?.diskSync.phase === "conflict" && mount.diskSync.isUnreadable === true,
);

/** "refused": the file has changed on disk, and nothing was written. */
export type PageSaveOutcome = "saved" | "refused" | "nothing-open";

interface SaveOptions {
  overwrite?: DiskRevision;
  docPath?: string | undefined;
  isUnasked?: boolean;
}

/**
 * Saves the document on screen. `overwrite` names a disk revision that may be lost, and `docPath` one of
 * the documents in a canvas page. A save that is unasked leaves out a document whose text was all deleted.
 * Rejects on failure.
 */
export async function saveOpenDocument(options?: SaveOptions): Promise<PageSaveOutcome> {
  if (isInConflict()) return "refused";
  const document = loadedDocument();
  const saving = options ? desktop().saveOpenDocument(options) : desktop().saveOpenDocument();
  const result = await saving.catch((error) => {
    updateOnScreen(document, { hasFailedSave: true });
    throw error;
  });
  updateOnScreen(document, { hasFailedSave: false });
  if (!result) return "nothing-open";
  if (result.status === "conflict") {
    noteConflict(document, result);
    return "refused";
  }
  if (result.markSavedError === undefined) {
    updateOnScreen(document, { unsavedChanges: false });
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

/** Has the person choose, as a save of the document, or of one in the canvas page, was refused. */
export function noteConflict(
  document: MountedDocument | undefined,
  { docPath, disk }: { docPath: string; disk: DiskRevision },
): void {
  if (!document) updateOnScreen(undefined, { embeddedPath: docPath });
  if (!document || document.docPath === docPath) {
    dispatchDiskSync(document, { type: "refused", disk });
  }
}

/** Asks at once about a conflict on screen, for a person who is leaving the document. */
export function askAboutConflict(): void {
  const { document, diskSync } = onScreen.get() ?? {};
  if (diskSync?.phase === "conflict") {
    updateOnScreen(document, { diskSync: { ...diskSync, isAsked: true } });
  }
}

/** Asks about a conflict once the person pauses, because the question takes the keyboard. */
async function askInPause(conflict: DiskSyncState): Promise<void> {
  const isOpen = () => onScreen.get()?.diskSync === conflict;
  await waitForQuietWindow(isOpen).catch(reportAs("canvasKeyboard"));
  if (isOpen()) askAboutConflict();
}

/** Notes an edit of the document on screen by the person. */
export function handleDocumentEdited(): void {
  updateOnScreen(onScreen.get()?.document, { lastEdit: performance.now() });
  scheduleAutosave();
}

/** Saves the document on screen once nobody has changed it for a moment, or after a while. */
export function scheduleAutosave(): void {
  const mount = onScreen.get();
  if (!mount?.document) return;
  const { document, autosave } = mount;
  updateOnScreen(document, { unsavedChanges: true });
  const since = autosave?.since ?? Date.now();
  if (autosave && Date.now() - since > AUTOSAVE_LATEST_MS - AUTOSAVE_IDLE_MS) {
    updateOnScreen(document, { autosave: { ...autosave } });
    return;
  }
  cancelAutosave();
  if (isInConflict()) return;
  const timer = setTimeout(() => runAutosave(document, timer), AUTOSAVE_IDLE_MS);
  updateOnScreen(document, { autosave: { timer, since } });
}

async function runAutosave(document: MountedDocument, timer: Autosave["timer"]): Promise<void> {
  updateOnScreen(document, { autosave: { timer } });
  await autosave(document).catch(reportAs("saveOpenDocument"));
  if (onScreen.get()?.autosave?.timer === timer) updateOnScreen(document, { autosave: undefined });
}

/**
 * Sees to edits that no autosave writes. A failed save is tried again, as the disk may have space by
 * now; its first failure was reported. Edits in a canvas page are never saved unasked, and half-written
 * comments in no document, so they are kept.
 */
export function secureEdits(): void {
  const mount = onScreen.get();
  if (!mount || mount.autosave) return;
  const canSave = mount.document && !isInConflict();
  if (canSave && mount.hasFailedSave) saveOpenDocument({ isUnasked: true }).catch(ignore);
  else desktop().keepEdits().catch(ignore);
}

async function autosave(document: MountedDocument): Promise<void> {
  const state = await desktop().openDocumentDirty();
  if (state?.dirty) await saveOpenDocument({ isUnasked: true });
  else updateOnScreen(document, { unsavedChanges: state?.dirty });
}

/** The autosave that is waiting or running; undefined without one. Every edit makes it another value. */
export function pendingAutosave(): unknown {
  return onScreen.get()?.autosave;
}

/** Drops the autosave that is waiting. */
export function cancelAutosave(): void {
  const mount = onScreen.get();
  if (mount?.autosave === undefined) return;
  clearTimeout(mount.autosave.timer);
  updateOnScreen(mount.document, { autosave: undefined });
}

/**
 * Whether the editor may lack a revision that the main process already holds as its base. Reading a
 * change moves the base, but an edit made during the read keeps the change out of the editor.
 */
export function isBehindDisk(): boolean {
  return isInConflict() || (onScreen.get()?.runningTakeIns ?? 0) > 0;
}

/** Takes the person's answer to the conflict dialog. Resolves when edits that they give up have left the screen. */
export async function resolveDiskConflict(choice: ConflictChoice): Promise<void> {
  if (isInConflict())
    await dispatchDiskSync(onScreen.get()?.document, { type: "resolved", choice });
}

/**
 * Steps the disk sync and starts its effect, which sees the new state. Does nothing once the document
 * has left the screen. The event has no document when it is about one inside a canvas page, whose file
 * is not followed. Resolves when edits that are given up have left the screen.
 */
export async function dispatchDiskSync(
  document: MountedDocument | undefined,
  event: DiskSyncEvent,
): Promise<void> {
  const mount = onScreen.get();
  if (!mount || mount.document !== document) return;
  const { state, effect } = stepDiskSync(mount.diskSync, event);
  updateOnScreen(document, { diskSync: state });
  switch (effect.type) {
    case "ask":
      cancelAutosave();
      void askInPause(state);
      break;
    case "announce-missing":
      announceWhile(document, {
        title: "The file behind this document is gone",
        body: `${document?.docPath} was deleted or moved. What is on screen is still open, but it cannot be saved until the file is back.`,
      });
      break;
    case "announce-unreadable":
      announceWhile(document, {
        title: "The new version of this document can't be opened",
        body: `Another program has changed ${document?.docPath}. What is on screen is the version before that.`,
        detail: effect.reason,
      });
      break;
    case "reload":
      if (document) takeInOrAsk(document, effect.disk).catch(reportAs("observeOpenDocument"));
      break;
    case "discard":
      await discardMine(document, document?.docPath ?? mount.embeddedPath, effect.disk).catch(
        reportAs("saveOpenDocument"),
      );
      break;
    case "save":
      saveOpenDocument({ overwrite: effect.overwrite, docPath: mount.embeddedPath }).catch(
        reportAs("saveOpenDocument"),
      );
      break;
  }
}

/** Shows a toast for as long as the document is on screen and its file stays in this state. */
function announceWhile(
  document: MountedDocument | undefined,
  message: Pick<NewToast, "title" | "body" | "detail">,
): void {
  const toast = pushToast({ kind: "error", ...message, isLasting: true });
  const state = onScreen.get()?.diskSync;
  const stop = onScreen.subscribe(() => {
    const mount = onScreen.get();
    if (mount?.document === document && mount?.diskSync === state) return;
    stop();
    dismissToast(toast);
  });
}

/**
 * Gives up one document's edits, unless the disk's version can't be opened: then nothing else can be read.
 * A canvas page is loaded anew as a whole, so others are settled first.
 */
async function discardMine(
  document: MountedDocument | undefined,
  docPath: string | undefined,
  disk: DiskRevision,
): Promise<void> {
  try {
    if (document) await replaceNatively(document);
  } catch (error) {
    const reason = errorMessage(error);
    return dispatchDiskSync(document, { type: "unreadable", disk, reason });
  }
  const outcome = await desktop().settleEdits(true, docPath);
  if (outcome.status === "settled") await reloadKeepingPlace(document);
  if (outcome.status === "conflict") noteConflict(document, outcome);
}

async function takeInOrAsk(document: MountedDocument, disk: DiskRevision): Promise<void> {
  countTakeIns(document, 1);
  try {
    const newer = await takeInDiskWrite(document);
    if (newer) {
      const observation = { kind: "moved", disk: newer } as const;
      dispatchDiskSync(document, { type: "observed", observation, dirty: true });
    }
  } catch (error) {
    console.debug(`[renderer] the new version of ${document.docPath} can't be shown:`, error);
    setTimeout(() => {
      noteUnreadable(document, disk, error).catch(reportAs("observeOpenDocument"));
    }, LONGEST_WRITE_PAUSE_MS);
  } finally {
    countTakeIns(document, -1);
  }
}

/** Notes that a version can't be opened, unless the other program has gone on writing. */
async function noteUnreadable(
  document: MountedDocument,
  disk: DiskRevision,
  error: unknown,
): Promise<void> {
  if (loadedDocument() !== document) return;
  const now = await desktop().observeOpenDocument(document.agentId, document.docPath);
  if (now.kind !== "moved" || now.disk !== disk) return;
  dispatchDiskSync(document, { type: "unreadable", disk, reason: errorMessage(error) });
}

function countTakeIns(document: MountedDocument, change: 1 | -1): void {
  updateOnScreen(document, { runningTakeIns: (onScreen.get()?.runningTakeIns ?? 0) + change });
}
