import { isViewOnlyFormat } from "@kyr/agent-protocol/documents.ts";
import type { MountedDocument } from "@kyr/agent-ui/viewer/shared/mounted.ts";
import {
  liveHostUnavailableToast,
  pushToast,
  reportAs,
  reportIpcError,
} from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { routeEvents } from "../shared/desktop-events.ts";
import { stopAll } from "../shared/store.ts";
import { withReload } from "./canvas.ts";
import { updateCanvas } from "./canvas-store.ts";
import {
  cancelAutosave,
  dispatchDiskSync,
  handleDocumentEdited,
  saveOpenDocument,
  secureEdits,
} from "./document-save.ts";
import { isInConflict, loadedDocument, onScreen, updateOnScreen } from "./on-screen.ts";

/** The pause between one answer about unsaved edits and the next question. */
export const UNSAVED_POLL_MS = 1000;

/** The pause between one look after unsaved edits and the next. */
export const SAVE_RETRY_MS = 10_000;

/** Keeps the document on screen and its file in step. Returns the function that stops it. */
export function startDocumentSave(): () => void {
  const retries = setInterval(secureEdits, SAVE_RETRY_MS);
  return stopAll(
    pollUnsavedChanges(),
    routeEvents("save", {
      "document-edited": handleDocumentEdited,
      "save-requested": () => void saveOpenDocument().catch(reportAs("saveOpenDocument")),
      "live-host-unavailable": ({ reason }) => pushToast(liveHostUnavailableToast(reason)),
      "document-conflict": ({ agentId, docPath, disk }) => {
        const document = currentFileOf(agentId);
        if (document?.docPath === docPath) dispatchDiskSync(document, { type: "refused", disk });
      },
      // An event with a change record comes from the app's own save or restore.
      "fs-changed": ({ agentId, change }) => {
        if (!change) reconcileDiskChange(agentId).catch(reportAs("observeOpenDocument"));
      },
    }),
    () => clearInterval(retries),
    cancelAutosave,
  );
}

/** Polls for unsaved edits, until it is stopped or a call fails. */
function pollUnsavedChanges(): () => void {
  let isStopped = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  async function poll() {
    try {
      const before = onScreen.get();
      const state = await desktop().openDocumentDirty();
      if (isStopped) return;
      // Ignore the answer if an edit or a save happened, or another tab came, while it was on its way.
      if (onScreen.get() === before) {
        updateOnScreen(before?.document, { unsavedChanges: state?.dirty });
      }
      timer = setTimeout(poll, UNSAVED_POLL_MS);
    } catch (error) {
      if (isStopped) return;
      updateOnScreen(onScreen.get()?.document, { unsavedChanges: undefined });
      reportIpcError("openDocumentDirty", error);
    }
  }
  void poll();
  return () => {
    isStopped = true;
    clearTimeout(timer);
  };
}

/** The document on screen, when it is the current version of one of this job's files. */
function currentFileOf(agentId: string): MountedDocument | undefined {
  const document = loadedDocument();
  return document?.agentId === agentId ? document : undefined;
}

/** Compares the job's document on screen with its file, and hands the result to the disk sync. */
export async function reconcileDiskChange(agentId: string): Promise<void> {
  if (onScreen.get()?.hasFailedToLoad) return retryLoading(agentId);
  const document = currentFileOf(agentId);
  const viewer = onScreen.get()?.viewer;
  if (!document || (viewer && !viewer.live)) return;
  const observation = await desktop().observeOpenDocument(agentId, document.docPath);
  if (loadedDocument() !== document) return;
  let dirty: boolean | undefined = false;
  if (observation.kind === "moved" && !isInConflict()) {
    dirty = viewer?.live ? viewer.live.isDirty() : await isNativeDocumentDirty(document);
  }
  if (dirty !== undefined) dispatchDiskSync(document, { type: "observed", observation, dirty });
}

/** Opens a document that could not be opened again, if its file has changed since. */
async function retryLoading(agentId: string): Promise<void> {
  const document = onScreen.get()?.document;
  if (document?.agentId !== agentId || document.version !== undefined) return;
  const observation = await desktop().observeOpenDocument(agentId, document.docPath);
  if (observation.kind !== "moved" || onScreen.get()?.document !== document) return;
  updateCanvas(agentId, withReload);
}

/** Undefined when the native viewer can't be asked, or no longer shows this document. */
async function isNativeDocumentDirty(document: MountedDocument): Promise<boolean | undefined> {
  // Such a document is not announced as live, and never has edits.
  if (isViewOnlyFormat(document.docPath)) return false;
  const state = await desktop().openDocumentDirty();
  const isSame = loadedDocument() === document && state?.docPath === document.docPath;
  return isSame ? state.dirty : undefined;
}
