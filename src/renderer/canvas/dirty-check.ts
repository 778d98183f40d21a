import type { DiskRevision } from "@kyr/desktop-protocol/records.ts";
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
import { type DirtyCheckOutcome, isInConflict, onScreen, updateOnScreen } from "./on-screen.ts";

/** The guards of every action that takes a document off the screen. */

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
      return answer === "save" ? saveNow(docPath) : "proceeded";
    }),
  );
}

/**
 * Runs the action once the edits of the document on top are saved. It never asks the person, so edits
 * inside a canvas page are "kept".
 */
export function withEditsSavedThen(proceed: () => void): Promise<DirtyCheckOutcome> {
  return guard(proceed, () => clearEdits(async () => (topDocument.get() ? saveNow() : "kept")));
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
  const ask = (docPath: string, obstacle?: SaveObstacle) => {
    if (obstacle) updateOnScreen(onScreen.get()?.document, { hasFailedSave: true });
    if (obstacle?.kind === "failed") reportIpcError("saveOpenDocument", obstacle.error);
    return desktop().confirmDiscardUnsavedChanges(docPath);
  };
  const givenUp: string[] = [];
  // Only one save needs no consent: a viewer may stay dirty after it.
  for (let isAutosaved = topDocument.get() !== undefined; ; isAutosaved = false) {
    const state = await desktop().openDocumentDirty(givenUp);
    if (!state?.dirty) return "proceeded";
    const { docPath } = state;
    const save = (options?: { overwrite: DiskRevision }) =>
      desktop().saveOpenDocument({ ...options, ...inPage(docPath) });
    const settled = await settleUnsavedEdits({ docPath, isAutosaved, ask, save });
    if (settled === "kept") return "kept";
    if (settled === "saved") continue;
    if (topDocument.get()) return "proceeded";
    givenUp.push(docPath);
  }
}

async function saveNow(docPath?: string): Promise<DirtyCheckOutcome> {
  const outcome = await saveOpenDocument(docPath === undefined ? undefined : inPage(docPath));
  return outcome === "refused" ? "refused" : "proceeded";
}

/** Names the document to save, where a canvas page may hold several. */
function inPage(docPath: string): { docPath: string } | undefined {
  return topDocument.get() ? undefined : { docPath };
}

async function guard(
  proceed: () => void,
  check: () => Promise<DirtyCheckOutcome>,
): Promise<DirtyCheckOutcome> {
  try {
    const mayHoldEdits = liveHostRunning.get() && onScreen.get() !== null;
    const outcome = mayHoldEdits ? await check() : "proceeded";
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
  const settled: string[] = [];
  for (;;) {
    // The person is already being asked, and nothing can be saved meanwhile.
    if (isInConflict()) return "refused";
    const autosaveBefore = pendingAutosave();
    let state: OpenDocumentState | null;
    try {
      state = await desktop().openDocumentDirty(settled);
    } catch (error) {
      reportIpcError("openDocumentDirty", error);
      return "failed";
    }
    // The answer is stale if a keystroke came while it was on its way.
    if (pendingAutosave() !== undefined && pendingAutosave() !== autosaveBefore) continue;
    if (!state?.dirty) return "proceeded";

    const othersCheck = onScreen.get()?.runningCheck;
    const { docPath } = state;
    if (!othersCheck && pendingAutosave() === undefined) {
      const outcome = await runCheck(() => settle(docPath));
      if (outcome !== "proceeded" || topDocument.get()) return outcome;
      // A canvas page may hold several documents, and the person is asked about each.
      settled.push(docPath);
      continue;
    }
    // The check that others wait for reports its own failure.
    const outcome = await (othersCheck?.catch(() => "failed" as const) ?? runCheck(flush));
    if (outcome !== "proceeded") return outcome;
  }
}

/** Saves or asks, while other checks wait for the outcome. */
function runCheck(settle: () => Promise<DirtyCheckOutcome>): Promise<DirtyCheckOutcome> {
  const document = onScreen.get()?.document;
  const runningCheck = settle().finally(() => {
    if (onScreen.get()?.runningCheck === runningCheck) {
      updateOnScreen(document, { runningCheck: undefined });
    }
  });
  updateOnScreen(document, { runningCheck });
  return runningCheck;
}

function flush(): Promise<DirtyCheckOutcome> {
  cancelAutosave();
  return saveNow();
}
