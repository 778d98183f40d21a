import type { DocumentKind } from "@kyr/agent-protocol/documents.ts";
import type { ViewerHandle } from "./viewer-handle.ts";

/** The document that a viewer was mounted for. */
export interface MountedDocument {
  agentId: string;
  /** Relative to the job's workspace. */
  docPath: string;
  docKind: DocumentKind;
  /** The revision of a historical PDF view; absent for the current file. */
  version?: number;
  readOnly?: boolean;
}

/** A viewer on screen. */
export interface MountedViewer {
  handle: ViewerHandle;
  entry: MountedDocument | null;
}

/** The PDF revision count of the bytes that a tab's viewer was last opened from, if known. */
export type MountReport = { known: false } | { known: true; version: number };
