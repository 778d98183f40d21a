import { isViewOnlyFormat } from "@kyr/agent-protocol/documents.ts";
import type { DiskRevision } from "@kyr/desktop-protocol/records.ts";
import type { MountedViewerKind } from "@kyr/desktop-protocol/viewer-mount.ts";
import type { BaseRevision } from "../live-documents/disk-revisions.ts";

/** A document to show in a slot. */
export interface ViewerOpenRequest {
  subpath: string;
  /** The folder of the file, in which the dialog for copies begins. */
  folder?: string;
  /** The job, or "desk-preview". */
  agentId: string;
  bytes: Uint8Array;
  /** The revision of the file that the bytes come from; absent when that is not the current one. */
  revision?: DiskRevision | undefined;
  /** Callers give a new key whenever the content to show changes. */
  mountKey: string;
  viewerKind: MountedViewerKind;
  /** A historical revision, which is never announced as live. */
  version?: number | undefined;
  readOnly?: boolean | undefined;
  /** The bytes are not those of the file. */
  hasUnsavedEdits?: true | undefined;
  resumePageIndex?: number | undefined;
  /** The person had their changes to the document tracked when they left it. */
  isReviewed?: boolean;
  /**
   * Shows the new bytes in place of those that are mounted under this key. The open rejects, and these stay on
   * screen, when the new ones can't be opened, and when there are unsaved edits.
   */
  inPlace?: boolean;
  /** A desk preview, which a job's open of the same bytes may take over. */
  preview?: boolean;
  /**
   * Called at the moment the slot starts to hold these bytes, with the id of its source. Returns the
   * revision of the file that the slot then has, which changes with each save.
   */
  onHeld?: ((sourceId: string) => BaseRevision) | undefined;
  /** When the agent began that alone has made `revision` of that one; undefined if others took part. */
  agentSince?: ((from: DiskRevision | undefined) => number | undefined) | undefined;
  /** Called when the person works on the document, with whether their changes are tracked. */
  onReviewed?: (isReviewed: boolean) => void;
  /** Called when the view's crash has emptied the slot, with the page that it showed. */
  onCrash?: ((pageIndex: number | undefined, hadKeyboard: boolean) => void) | undefined;
}

/** A request without its document, which is large. */
export type OpenTerms = Omit<ViewerOpenRequest, "bytes">;

/** Identifies a job's document, or a version of it, however often it is opened. */
export function documentKey({
  agentId,
  subpath,
  version,
}: Pick<OpenTerms, "agentId" | "subpath" | "version">): string {
  return JSON.stringify([agentId, subpath, version]);
}

/** Names everything that an open must have in common with the last one to get its view back. */
export function termsOf(request: OpenTerms, account: readonly unknown[]): string {
  return JSON.stringify([documentKey(request), request.viewerKind, modeFlags(request), account]);
}

/** How the document may be edited, as its page is told. */
export function modeFlags(request: OpenTerms): { readOnly?: true; isReviewed?: true } {
  return { ...readOnlyFlag(request), ...(request.isReviewed && { isReviewed: true }) };
}

/**
 * A document that is never saved, such as a historical version, is read-only, because edits would
 * be lost.
 */
export function readOnlyFlag({
  readOnly,
  version,
  subpath,
}: OpenTerms): { readOnly: true } | undefined {
  const isNeverSaved = readOnly || version !== undefined || isViewOnlyFormat(subpath);
  return isNeverSaved ? { readOnly: true } : undefined;
}
