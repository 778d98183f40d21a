import type { PassageReplacement } from "@kyr/agent-protocol/live-document.ts";
import type { LiveBytes } from "@kyr/desktop-protocol/ipc.ts";
import type { CitationTarget } from "@kyr/desktop-protocol/records.ts";
import type { ViewerAttention, ViewerPageReport } from "@kyr/desktop-protocol/viewer-attention.ts";

/** How the main process reads and saves a document on screen: `readBytes`, write, `markSaved`. */
export interface LiveOps {
  /** Whether there are changes that no `markSaved` has covered, made after the version `since`. */
  isDirty(since?: number): boolean;
  /** Makes edits of what the person has begun beside the content, before the document leaves. */
  finishTyping?(): Promise<void>;
  /**
   * The content with the comments that are still being written, which no save takes in. Null when there
   * are none, or the same as in the version `since`.
   */
  readComments?(since?: number): Promise<LiveBytes | null>;
  /** Exports the content. `version` is the change count at the start of the export. */
  readBytes(): Promise<LiveBytes>;
  /**
   * Replaces a passage for the agent, which began at that time, if it stands there as often as the agent thinks.
   * Returns whether it does; null when the file itself has to be changed.
   */
  replaceText?(
    replacement: PassageReplacement & { agentSince?: number | undefined },
  ): boolean | null;
  /** Records that the bytes of an export were written. Throws for a version never handed out. */
  markSaved(version: number): void;
  /** Notes that the content as it is now is in no file yet. */
  noteUnsaved(): void;
  /** Runs an operation against the engine. */
  evaluate?(source: string, arg: unknown): Promise<unknown>;
}

/** A mounted document, whatever its engine. */
export interface ViewerHandle {
  /** Absent when the engine cannot serve its bytes. */
  live?: LiveOps;
  /** Turns a read-only preview into an editor. With "review", changes are tracked in any case. */
  makeEditable?(mode?: "review"): Promise<void>;
  /** Calls back after every edit. Returns a function that unsubscribes. */
  onEdited?(callback: () => void): () => void;
  /**
   * Calls back after every edit and choice of a mode, with whether the person's changes are tracked.
   * Returns a function that unsubscribes.
   */
  onReviewed?(callback: (isReviewed: boolean) => void): () => void;
  /** Calls back at once and on every page change. Returns a function that unsubscribes. */
  onPageChange?(callback: (page: ViewerPageReport) => void): () => void;
  /** What the person is looking at or doing; null when no sample could be taken. */
  sampleAttention?(): Promise<ViewerAttention | null>;
  /** The line with the caret, counted from 1. */
  caretLine?(): number;
  /** Puts the caret at the start of a line, or of the last one there is, and shows it. */
  moveCaret?(line: number): void;
  /** How much of the text stands before the caret; nothing when it isn't in the text. */
  caretPlace?(): number | undefined;
  /** Puts the caret where an earlier viewer of the same document had it, and shows it. */
  returnTo?(caretPlace: number): void;
  /** Focuses the text, for somebody who has chosen the document. */
  focus?(): void;
  /** Writes at the caret, or at the start or end of the text, what somebody typed before the document had loaded. */
  write?(text: string, edge?: "start" | "end"): void;
  /** Opens the search of the document's text. */
  find?(): void;
  /** Brings the cited place into view and marks it. Rejects when it cannot. */
  showCitation(target: CitationTarget): Promise<void>;
  /**
   * Takes new bytes from disk into the open document. Returns false when it cannot, or when there are
   * unsaved edits by the time it could. The person can undo the change if the agent has made it for them:
   * `agentSince` is when it began its work, in milliseconds since 1970.
   */
  applyDiskBytes?(bytes: Uint8Array, agentSince?: number): boolean | Promise<boolean>;
  /**
   * Resolves when `applyDiskBytes` need not wait for the person, who may leave half an entry for hours, or
   * when they have unsaved edits. Absent when it never waits.
   */
  untilPause?(): Promise<void>;
  /** What a text says now, with its edits. */
  text?(): string;
  /** Whether the person is typing or drawing, or has left the caret in the document. */
  isInUse?(): Promise<boolean>;
  /** Releases the engine and everything that the mount installed. */
  destroy(): void;
}

/** Ensures that a mount is marked as saved only with a version that one of its exports returned. */
export interface SaveWatermark extends Pick<LiveOps, "isDirty" | "markSaved" | "noteUnsaved"> {
  /** Notes that an export with this version is handed out, and returns the version. */
  issue(version: number): number;
  /** Notes that the content of this version came from disk. */
  noteLoaded(version: number): void;
}

/**
 * Creates the watermark of one mount. `owner` labels its errors; `changeCount` returns the number of
 * edits since the mount.
 */
export function createSaveWatermark(owner: string, changeCount: () => number): SaveWatermark {
  let savedAt = 0;
  let highestIssued: number | null = null;
  return {
    isDirty: (since = -1) => changeCount() > Math.max(savedAt, since),
    issue(version) {
      highestIssued = Math.max(highestIssued ?? version, version);
      return version;
    },
    noteLoaded(version) {
      savedAt = version;
    },
    noteUnsaved() {
      savedAt = -1;
    },
    markSaved(version) {
      if (highestIssued === null) {
        throw new Error(
          `${owner}: markSaved() was called before any readBytes(), so nothing has been exported and no bytes of this document can have been written to disk. A save is readBytes → write → markSaved; clearing the dirty flag here would claim a write that never happened.`,
        );
      }
      if (!Number.isInteger(version) || version < 0 || version > highestIssued) {
        throw new Error(
          `${owner}: markSaved(${version}) is not a version this mount handed out — a version is a whole number from 0 to the newest readBytes() returned, ${highestIssued}. Clearing the dirty flag to it would claim a write of bytes that never existed.`,
        );
      }
      savedAt = version;
    },
  };
}

/** The live operations of an engine that exports its document. An export is reused until the next edit. */
export function createExportingLiveOps(
  owner: string,
  changeCount: () => number,
  exportBytes: () => Promise<ArrayBuffer | Uint8Array>,
): LiveOps & { noteLoaded(): void } {
  const { issue, noteLoaded, ...watermark } = createSaveWatermark(owner, changeCount);
  let lastExport: LiveBytes | undefined;
  return {
    ...watermark,
    /** Notes that the current content has come from disk. */
    noteLoaded: () => noteLoaded(changeCount()),
    async readBytes() {
      // Read first: an edit during the export must leave the document dirty.
      const version = changeCount();
      if (lastExport?.version !== version) {
        lastExport = { version, bytes: new Uint8Array(await exportBytes()) };
      }
      return { bytes: lastExport.bytes, version: issue(version) };
    },
  };
}
