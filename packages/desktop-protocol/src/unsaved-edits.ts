import type { DiskRevision } from "./records.ts";
import type { UnsavedChangesAnswer } from "./results.ts";

type SaveAttempt = { status: "saved" | "unchanged" } | { status: "conflict"; disk: DiskRevision };

/** Why a save wrote nothing: the file has changed since it was opened, or the save failed. */
export type SaveObstacle =
  { kind: "changed"; disk: DiskRevision } | { kind: "failed"; error: unknown };

/** A document whose edits are not on disk, with the ways to settle them. */
export interface UnsavedEdits {
  docPath: string;
  /** The document has an autosave, so the first save needs no consent. */
  isAutosaved: boolean;
  /** `obstacle` is why the last save has written nothing, if there was one. */
  ask(docPath: string, obstacle?: SaveObstacle): Promise<UnsavedChangesAnswer>;
  /** `overwrite` names a disk revision that may be lost. Resolves to null when nothing is open. */
  save(options?: { overwrite: DiskRevision }): Promise<SaveAttempt | null>;
}

/**
 * Saves the edits, and asks the person about those that can't be saved until they are saved or given
 * up. Agreeing to save overwrites the version that the last save found on disk. "kept": the person
 * cancelled, so whatever would take the document off the screen must not happen.
 */
export async function settleUnsavedEdits(
  edits: UnsavedEdits,
): Promise<"saved" | "discarded" | "kept"> {
  const { docPath, isAutosaved, ask, save } = edits;
  let found: DiskRevision | undefined;
  let obstacle: SaveObstacle | undefined;
  for (let needsConsent = !isAutosaved; ; needsConsent = true) {
    const answer = needsConsent ? await ask(docPath, obstacle) : "save";
    if (answer !== "save") return answer === "discard" ? "discarded" : "kept";
    try {
      const outcome = await save(found === undefined ? undefined : { overwrite: found });
      if (outcome?.status !== "conflict") return "saved";
      found = outcome.disk;
      obstacle = { kind: "changed", disk: found };
    } catch (error) {
      obstacle = { kind: "failed", error };
    }
  }
}
