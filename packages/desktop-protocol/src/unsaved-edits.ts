import type { DiskRevision } from "./records.ts";
import type { UnsavedChangesAnswer } from "./results.ts";

type SaveAttempt = { status: "saved" | "unchanged" } | { status: "conflict"; disk: DiskRevision };

/** A document whose edits are not on disk, with the ways to settle them. */
export interface UnsavedEdits {
  docPath: string;
  /** The document has an autosave, so the first save needs no consent. */
  isAutosaved: boolean;
  ask(docPath: string): Promise<UnsavedChangesAnswer>;
  /** `overwrite` names a disk revision that may be lost. Resolves to null when nothing is open. */
  save(options?: { overwrite: DiskRevision }): Promise<SaveAttempt | null>;
  /** Called with the reason when a save has failed, before the person is asked. */
  onSaveFailed(error: unknown): void;
}

/**
 * Saves the edits, and asks the person about those that can't be saved until they are saved or given
 * up. Agreeing to save overwrites the version that the last save found on disk. "kept": the person
 * cancelled, so whatever would take the document off the screen must not happen.
 */
export async function settleUnsavedEdits(
  edits: UnsavedEdits,
): Promise<"saved" | "discarded" | "kept"> {
  let found: DiskRevision | undefined;
  for (let needsConsent = !edits.isAutosaved; ; needsConsent = true) {
    const answer = needsConsent ? await edits.ask(edits.docPath) : "save";
    if (answer !== "save") return answer === "discard" ? "discarded" : "kept";
    try {
      const outcome = await edits.save(found === undefined ? undefined : { overwrite: found });
      if (outcome?.status !== "conflict") return "saved";
      found = outcome.disk;
    } catch (error) {
      edits.onSaveFailed(error);
    }
  }
}
