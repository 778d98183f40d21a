/**
 * What the main process asks of the page in a native viewer view, which offers it as a global. The
 * requests are written into the script that calls it, as JSON.
 */

/** The engine that shows a document. */
export type MountedViewerKind = "pdf" | "inkwright";

export interface ViewerMountRequest {
  /** Relative to the job's workspace; the file's name for a preview on the desk. */
  docPath: string;
  /** The job, or "desk-preview". */
  agentId: string;
  /** Names this mount: the job's id, a colon and the key that the asking page chose. */
  mountKey: string;
  viewerKind: MountedViewerKind;
  /** The document, in standard Base64. */
  bytesBase64: string;
  /** A PDF is opened as a hosted session that the account pays for. */
  metered: boolean;
  /** The hosted viewer service, with a trailing slash. */
  hostedBaseUrl?: string;
  /** The person, as DOCX change tracking names them. */
  inkwrightAuthor?: string;
  /** How long the page may take, from the arrival of the request, in milliseconds. */
  budgetMs: number;
  readOnly?: true;
  /** The person had their changes to the document tracked when they left it. */
  isReviewed?: true;
  /** The document holds edits that are not in its file. */
  hasUnsavedEdits?: true;
  /** The page to turn to, counted from 0. */
  resumePageIndex?: number;
  /** Where the person left the caret: how much of the text stands before it. */
  resumeCaret?: number;
}

/** Turns the document that is shown as a preview into that of a job, without loading it again. */
export interface ViewerCarryRequest {
  /** The preview's mount key. */
  from: string;
  mountKey: string;
  docPath: string;
  agentId: string;
  readOnly?: true;
  isReviewed?: true;
}
