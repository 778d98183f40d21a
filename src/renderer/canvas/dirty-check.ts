import { reportIpcError } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { untilTyped } from "./document-keyboard.ts";
import {
  askAboutConflict,
  cancelAutosave,
  noteConflict,
  pendingAutosave,
} from "./document-save.ts";
import { type DirtyCheckOutcome, isInConflict, onScreen, updateOnScreen } from "./on-screen.ts";

/** The guards of every action that takes a document off the screen. */

/**
 * Runs the action once nothing on screen can be lost by it. Edits are saved; about those that can't be,
 * and those inside a canvas page, the person is asked, unless `mayAsk` resolves to false.
 */
export function withDirtyCheckThen(
  proceed: () => void,
  mayAsk?: () => Promise<boolean>,
): Promise<DirtyCheckOutcome> {
  return guard(proceed, async () => {
    if (mayAsk) {
      const outcome = await settle(false).catch(() => "kept" as const);
      if (outcome !== "kept" || !(await mayAsk())) return outcome;
    }
    const outcome = await settle(true);
    if (outcome === "refused") askAboutConflict();
    return outcome;
  });
}

/**
 * Runs the action once the edits on screen are saved. It never asks the person, so edits inside a
 * canvas page are "kept". A failure is also passed to `onFailure`.
 */
export function withEditsSavedThen(
  proceed: () => void,
  onFailure: (error: unknown) => void,
): Promise<DirtyCheckOutcome> {
  return guard(proceed, () => settle(false), onFailure);
}

async function guard(
  proceed: () => void,
  check: () => Promise<DirtyCheckOutcome>,
  onFailure?: (error: unknown) => void,
): Promise<DirtyCheckOutcome> {
  try {
    const outcome = onScreen.get() ? await untilTyped().then(check) : "proceeded";
    if (outcome === "proceeded") proceed();
    return outcome;
  } catch (error) {
    reportIpcError("saveOpenDocument", error);
    onFailure?.(error);
    return "failed";
  }
}

/** Has the main process save or ask, again for each edit that is made meanwhile. */
async function settle(mayAsk: boolean): Promise<DirtyCheckOutcome> {
  const document = onScreen.get()?.document;
  // What stays on screen unsaved is tried again from time to time.
  const willRetry = () => updateOnScreen(document, { hasFailedSave: true });
  for (;;) {
    if (isInConflict()) return "refused";
    cancelAutosave();
    const outcome = await desktop()
      .settleEdits(mayAsk)
      .catch((error) => {
        willRetry();
        throw error;
      });
    if (outcome.status === "settled") {
      if (outcome.hasDiscarded || pendingAutosave() === undefined) return "proceeded";
      continue;
    }
    if (outcome.status === "conflict") {
      noteConflict(document, outcome);
      return "refused";
    }
    willRetry();
    return "kept";
  }
}
