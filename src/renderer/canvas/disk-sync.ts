import type { DiskRevision } from "@kyr/desktop-protocol/records.ts";
import type { OpenDocumentObservation } from "@kyr/desktop-protocol/results.ts";

/** The state of the document on screen relative to its file. */
export type DiskSyncState =
  /** Nothing is known to differ. */
  | { readonly phase: "tracking" }
  /** The file is gone, and the person has been told. */
  | { readonly phase: "missing" }
  /** Another program has written a version that can't be opened, and the person has been told. */
  | { readonly phase: "unreadable"; readonly disk: DiskRevision }
  /** Both the screen and the disk have changed, and the person is being asked, or soon will be. */
  | {
      readonly phase: "conflict";
      readonly disk: DiskRevision;
      readonly isUnreadable?: true;
      readonly isAsked?: true;
    };

/** The file on disk, against the revision that the document was opened from or last saved as. */
export type DiskObservation = OpenDocumentObservation;

/** Which version survives a conflict: the one on screen, or the one on disk. */
export type ConflictChoice = "keep" | "reload";

/** An input to the state machine of the disk sync. */
export type DiskSyncEvent =
  | { readonly type: "observed"; readonly observation: DiskObservation; readonly dirty: boolean }
  /** The disk's version can't be opened. */
  | { readonly type: "unreadable"; readonly disk: DiskRevision; readonly reason: string }
  /** A save found another revision on disk. */
  | { readonly type: "refused"; readonly disk: DiskRevision }
  | { readonly type: "resolved"; readonly choice: ConflictChoice };

/**
 * The action that the disk sync requests. "reload" loads the disk's bytes; "discard" drops the
 * edits.
 */
export type DiskSyncEffect =
  | { readonly type: "none" | "ask" | "announce-missing" }
  | { readonly type: "reload" | "discard"; readonly disk: DiskRevision }
  | { readonly type: "announce-unreadable"; readonly reason: string }
  | { readonly type: "save"; readonly overwrite: DiskRevision };

interface DiskSyncStep {
  readonly state: DiskSyncState;
  readonly effect: DiskSyncEffect;
}

/** The state of every new mount. */
export const INITIAL_DISK_SYNC: DiskSyncState = { phase: "tracking" };

const NONE: DiskSyncEffect = { type: "none" };

/** The disk sync's next state and effect. Throws for an answer to a question that was not asked. */
export function stepDiskSync(state: DiskSyncState, event: DiskSyncEvent): DiskSyncStep {
  if (event.type === "resolved") {
    if (state.phase !== "conflict") {
      throw new Error(`a disk conflict was answered while none was open (${state.phase})`);
    }
    const { disk } = state;
    const keep = event.choice === "keep";
    return tracking(keep ? { type: "save", overwrite: disk } : { type: "discard", disk });
  }
  if (state.phase === "conflict") {
    // The person is asked about the version that is there by then.
    const disk = state.isAsked ? state.disk : (versionIn(event) ?? state.disk);
    return disk === state.disk ? { state, effect: NONE } : conflict(disk, state);
  }
  if (event.type === "refused") return conflict(event.disk, state);
  if (event.type === "unreadable") {
    const { disk, reason } = event;
    return {
      state: { phase: "unreadable", disk },
      effect: { type: "announce-unreadable", reason },
    };
  }

  const { observation, dirty } = event;
  switch (observation.kind) {
    case "not-open":
      return { state, effect: NONE };
    case "missing":
      if (state.phase === "missing") return { state, effect: NONE };
      return { state: { phase: "missing" }, effect: { type: "announce-missing" } };
    case "unchanged":
      return tracking(NONE);
    case "moved": {
      const { disk } = observation;
      if (dirty) return conflict(disk, state);
      if (isUnreadable(disk, state)) return { state, effect: NONE };
      return tracking({ type: "reload", disk });
    }
  }
}

/** The version that another program has written. */
function versionIn(event: DiskSyncEvent): DiskRevision | undefined {
  if (event.type === "refused") return event.disk;
  if (event.type !== "observed" || event.observation.kind !== "moved") return undefined;
  return event.observation.disk;
}

function tracking(effect: DiskSyncEffect): DiskSyncStep {
  return { state: INITIAL_DISK_SYNC, effect };
}

function conflict(disk: DiskRevision, before: DiskSyncState): DiskSyncStep {
  const known = isUnreadable(disk, before) && { isUnreadable: true as const };
  return { state: { phase: "conflict", disk, ...known }, effect: { type: "ask" } };
}

function isUnreadable(disk: DiskRevision, state: DiskSyncState): boolean {
  return state.phase === "unreadable" && state.disk === disk;
}
