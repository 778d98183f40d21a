import type { MountedDocument, MountedViewer } from "@kyr/agent-ui/viewer/shared/mounted.ts";
import { createStore } from "../shared/store.ts";

/** The native viewer slot in which the canvas shows its document. */
export const CANVAS_SLOT = 0;

/** The text or Markdown viewer on screen. */
export const mountedViewer = createStore<MountedViewer | null>(null);

/** The current file that the native viewer shows; a historical version is never recorded. */
export const engineMount = createStore<MountedDocument | null>(null);

/** The page at which the next native mount of a document opens. */
export interface ResumePage {
  readonly agentId: string;
  readonly docPath: string;
  readonly pageIndex: number;
  /** The mount that has taken the page, which no other mount may take then. */
  readonly mountKey?: string;
}

/** Set before a reload that keeps the person's place. */
export const resumePage = createStore<ResumePage | null>(null);

/** The document whose file is followed on disk: the in-page viewer's, else the native viewer's. */
function diskChangeTarget(
  mounted: MountedViewer | null,
  engine: MountedDocument | null,
): MountedDocument | null {
  return mounted ? mounted.entry : engine;
}

/**
 * The document on screen. An asynchronous step drops its result if this record has changed
 * meanwhile.
 */
export function trackedDocument(): MountedDocument | null {
  return diskChangeTarget(mountedViewer.get(), engineMount.get());
}
