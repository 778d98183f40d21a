import type { OpenDocumentState } from "@kyr/desktop-protocol/results.ts";
import { type SaveObstacle, settleUnsavedEdits } from "@kyr/desktop-protocol/unsaved-edits.ts";
import { reportIpcError } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { topDocument } from "./canvas-store.ts";
import {
  cancelAutosave,
  liveHostRunning,
  pendingAutosave,
  saveOpenDocument,
} from "./document-save.ts";
import { onScreen, type PageSaveOutcome, updateOnScreen } from "./on-screen.ts";

/** The guards of every action that takes a document off the screen. */

/**
 * Only after "proceeded" has the action run. "kept": the person cancelled. "refused": a save met a
 * change on disk. "failed": a step failed, which has been reported.
 */
export type DirtyCheckOutcome = "proceeded" | "kept" | "refused" | "failed";

/**
 * Runs the action once the document on screen has no unsaved edits: those that wait for their
 * autosave are saved, and about any others the person is asked, right after `beforePrompt`.
 */
export function withDirtyCheckThen(
  proceed: () => void,
  beforePrompt?: () => void,
): Promise<DirtyCheckOutcome> {
  return guard(proceed, () =>
    clearEdits(async (docPath) => {
      beforePrompt?.();
      const answer = await desktop().confirmDiscardUnsavedChanges(docPath);
      if (answer === "cancel") return "kept";
      return answer === "save" ? saveNow() : "proceeded";
    }),
  );
}

/**
 * Runs the action once the edits of the document on top are saved. It never asks the person, so it
 * never writes what a viewer inside a canvas page holds.
 */
export function withEditsSavedThen(proceed: () => void): Promise<DirtyCheckOutcome> {
  if (topDocument.get()) return guard(proceed, () => clearEdits(saveNow));
  proceed();
  return Promise.resolve("proceeded");
}

/**
 * Runs the action once nothing on screen can be lost by it. The person is asked only about edits that
 * can't be saved, and about those inside a canvas page, which nobody has asked to write.
 */
export function withEditsSettledThen(proceed: () => void): Promise<DirtyCheckOutcome> {
  return guard(proceed, settleEdits);
}

async function settleEdits(): Promise<DirtyCheckOutcome> {
  cancelAutosave();
  const save = desktop().saveOpenDocument;
  const ask = (docPath: string, obstacle?: SaveObstacle) => {
    if (obstacle?.kind === "failed") reportIpcError("saveOpenDocument", obstacle.error);
    return desktop().confirmDiscardUnsavedChanges(docPath);
  };
  // Only one save needs no consent: a viewer may stay dirty after it.
  for (let isAutosaved = topDocument.get() !== undefined; ; isAutosaved = false) {
    const state = await desktop().openDocumentDirty();
    if (!state?.dirty) return "proceeded";
    const { docPath } = state;
    const settled = await settleUnsavedEdits({ docPath, isAutosaved, ask, save });
    if (settled !== "saved") return settled === "kept" ? "kept" : "proceeded";
  }
}

async function saveNow(): Promise<DirtyCheckOutcome> {
  return (await saveOpenDocument()) === "refused" ? "refused" : "proceeded";
}

async function guard(
  proceed: () => void,
  check: () => Promise<DirtyCheckOutcome>,
): Promise<DirtyCheckOutcome> {
  try {
    const outcome = liveHostRunning.get() ? await check() : "proceeded";
    if (outcome === "proceeded") proceed();
    return outcome;
  } catch (error) {
    reportIpcError("saveOpenDocument", error);
    return "failed";
  }
}

/** `settle` deals with the unsaved edits of a document for which no autosave is pending. */
async function clearEdits(
  settle: (docPath: string) => Promise<DirtyCheckOutcome>,
): Promise<DirtyCheckOutcome> {
  for (;;) {
    const autosaveBefore = pendingAutosave();
    let state: OpenDocumentState | null;
    try {
      state = await desktop().openDocumentDirty();
    } catch (error) {
      reportIpcError("openDocumentDirty", error);
      return "failed";
    }
    // The answer is stale if a keystroke came while it was on its way.
    if (pendingAutosave() !== undefined && pendingAutosave() !== autosaveBefore) continue;
    if (!state?.dirty) return "proceeded";

    const othersFlush = onScreen.get()?.flush;
    if (!othersFlush && pendingAutosave() === undefined) return settle(state.docPath);
    // The check that started a flush reports its failure.
    const flushed = await (othersFlush?.catch(() => "failed" as const) ?? flush());
    if (flushed === "failed" || flushed === "refused") return flushed;
  }
}

function flush(): Promise<PageSaveOutcome> {
  const document = onScreen.get()?.document;
  cancelAutosave();
  const save = saveOpenDocument().finally(() => {
    if (onScreen.get()?.flush === save) updateOnScreen(document, { flush: undefined });
  });
  updateOnScreen(document, { flush: save });
  return save;
}
