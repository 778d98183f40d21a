import { basename } from "node:path";
import { hasCode } from "@kyr/node-kit/files.ts";

/** What a system error means for the file that was to be written. */
const REASONS: Readonly<Record<string, string>> = {
  ENOSPC: "the disk is full",
  EDQUOT: "your disk quota is used up",
  EFBIG: "it is too large for this disk",
  ENOENT: "it was deleted or moved",
  ENOTDIR: "it was deleted or moved",
  EROFS: "it is read-only",
  EACCES: "it is read-only",
  EPERM: "it is read-only",
};

/** A save that was refused for a reason which has a system error of its own. */
export class SaveRefusedError extends Error {
  readonly code: string;

  constructor(message: string, code: keyof typeof REASONS) {
    super(message);
    this.code = code;
  }
}

/** The person has discarded the edits that a save was about to write. */
export class EditsGivenUpError extends Error {
  constructor(docPath: string) {
    super(`The edits in "${docPath}" were discarded, so they were not written.`);
  }
}

/** Nothing stands in a document any more, and nobody has asked to save that. */
export class EmptiedError extends Error {
  constructor(docPath: string) {
    super(
      `${basename(docPath)} is empty. "Save" empties its file too, "Discard" keeps what the file has.`,
    );
  }
}

/** Whether a save failed because nobody may write the file. */
export function isWriteProtected(error: unknown): boolean {
  return hasCode(error, "EROFS", "EACCES", "EPERM");
}

/** The sentence for a save that goes on for longer than anybody should wait for it without a word. */
export function describeSlowSave(docPath: string): string {
  return `Saving ${basename(docPath)} takes unusually long.`;
}

/**
 * Names the document and the reason, such as "notes.md can't be saved (the disk is full)". Undefined
 * for a failure that is no system error, whose own message says more.
 */
function describeSaveFailure(docPath: string, error: unknown): string | undefined {
  const reason = REASONS[String(error instanceof Error && "code" in error && error.code)];
  return reason && `${basename(docPath)} can't be saved (${reason})`;
}

/** The failure of a save as it is thrown to those who show it: a system error gets that sentence. */
export function explainSaveFailure(docPath: string, cause: unknown): unknown {
  const problem = describeSaveFailure(docPath, cause);
  return problem ? new Error(`${problem}.`, { cause }) : cause;
}
