import { z } from "zod";
import type { DocumentKind } from "./documents.ts";
import type { CanvasTabSummary } from "./domain.ts";
import type { JsonValue } from "./wire.ts";

/**
 * The socket through which a harness process reads, scripts and saves the documents that people
 * hold open on screen, and reports to the app. Both sides write one JSON object per line; replies
 * carry the id of their request and may come in any order.
 */

/** The environment variable with the socket's path; set only while the app serves it. */
export const LIVE_HOST_ENV = "VELTRANE_LIVE_HOST";

/** The environment variable with the token by which the app knows a harness process. */
export const LIVE_CALLER_ENV = "VELTRANE_LIVE_CALLER";

/** Work on an open document, named by its handle, and on PDF files that are not open. */
export const LIVE_DOCUMENT_RPC_METHOD = {
  liveDocument: "liveDocument",
  evaluate: "evaluate",
  readBytes: "readBytes",
  replaceText: "replaceText",
  noteWrite: "noteWrite",
  save: "save",
  pdfSnapshot: "pdfSnapshot",
  pdfSave: "pdfSave",
} as const;

/** The answer to a request: a failure when it has an `error`, else a success. */
export const RpcReplySchema = z.object({
  id: z.string(),
  result: z.unknown().optional(),
  error: z.string().optional(),
});

/** How long a script may run against an open document when its request doesn't say. */
export const DEFAULT_EVALUATE_TIMEOUT_MS = 30_000;

/** The longest time that a script may ask for. */
export const MAX_EVALUATE_TIMEOUT_MS = 120_000;

/** How far one document of a job's folder has been prepared for search and citation. */
const DocumentIndexEntrySchema = z.object({
  path: z.string().min(1),
  status: z.enum(["queued", "preparing", "ready", "failed", "needs-parse"]),
  reason: z.string().optional(),
  error: z.string().nullable(),
});
export type DocumentIndexEntry = z.infer<typeof DocumentIndexEntrySchema>;

/** The documents of a job's folder, and how many of them stand at each status. */
export const DocumentIndexReportSchema = z.object({
  entries: z.array(DocumentIndexEntrySchema),
  queued: z.number(),
  preparing: z.number(),
  ready: z.number(),
  failed: z.number(),
  needsParse: z.number().optional(),
});
export type DocumentIndexReport = z.infer<typeof DocumentIndexReportSchema>;

/** Reports that the cloud refused a product for lack of credits. */
export const CreditRefusalReportSchema = z.object({
  product: z.string().min(1).max(100),
  code: z.string().min(1).max(100).optional(),
});
export type CreditRefusalReport = z.infer<typeof CreditRefusalReportSchema>;

/**
 * The handle of an open document, valid while its source goes on showing the same document. A
 * source id holds no colon; a path may.
 */
export function sessionIdFor(sourceId: string, canonical: string, generation: number): string {
  return `${sourceId}:${generation}:${canonical}`;
}

/** What the app says of a document that a page holds open. */
export interface LiveDocumentRecord {
  /** The document's handle. */
  sessionId: string;
  /** The canonical path. */
  docPath: string;
  kind: DocumentKind;
  onScreen: boolean;
  /** Whether there are unsaved edits; null when the page didn't answer in time. */
  dirty: boolean | null;
  /** Whether the page gives its current bytes, and whether scripts can run against its engine. */
  capabilities: ("current-bytes" | "operate-in-place")[];
}

/** The errors of requests that did nothing, because the document's viewer has closed or loads anew. */
export const VIEWER_LEFT = {
  closed: "the document is no longer open in the UI",
  movedOn: "the UI has moved on to a different document since this handle was issued",
  empty: "the viewer holds no document, so there is nothing to evaluate against",
} as const;

/** Bytes, which are sent as a list of numbers. */
type ByteList = ArrayLike<number>;

/** A passage of a text, what takes its place, and how often it stands there. */
export interface PassageReplacement {
  from: string;
  to: string;
  count: number;
}

/** A version of a file that an agent writes, as the lower-case SHA-256 of its bytes, and the one that it changes. */
export interface AgentWrite {
  from: string;
  to: string;
  /** When the agent began the turn in which it writes, in milliseconds since 1970. */
  agentSince: number;
}

/** Every method of the socket, with its parameters and its result. */
export interface LiveDocumentCalls {
  /** With a token, the pages that other jobs' agents wrote are left out. */
  liveDocument: { params: { token?: string; path: string }; result: LiveDocumentRecord | null };
  evaluate: {
    params: {
      sessionId: string;
      /** The text of a function that gets the engine's context and `arg`. */
      source: string;
      arg?: JsonValue;
      timeoutMs?: number;
      /** The name for tracked changes, unless the app has one of its own. */
      author?: string;
      /** When the agent began its turn, in milliseconds since 1970. */
      agentSince?: number;
    };
    result: JsonValue | undefined;
  };
  readBytes: { params: { sessionId: string }; result: ByteList };
  /**
   * Replaces a passage in a text editor wherever it stands, without saving. False: nothing was done,
   * because it doesn't stand there `count` times, or the editor has yet to take in a change of the file.
   * Null: this document has to be changed in its file.
   */
  replaceText: {
    params: { sessionId: string; agentSince?: number } & PassageReplacement;
    result: boolean | null;
  };
  /**
   * Announces a change of a file, before it is written. An editor that has the file open can then undo it, while
   * it never undoes what others have written.
   */
  noteWrite: { params: { token: string } & AgentWrite; result: null };
  save: {
    /** An unasked save refuses a document from which everything was deleted. */
    params: { sessionId: string; isUnasked?: boolean };
    result: {
      path: string;
      /** The number of bytes written. */
      bytes: number;
      canonical: string;
      /** The PDF's revision count, when something was written. */
      version?: number;
      markSavedError?: string;
      storeRefreshError?: string;
    };
  };
  pdfSnapshot: {
    params: { token: string; path: string };
    result:
      | { record: LiveDocumentRecord }
      | { snapshot: { path: string; hash: string; bytes: ByteList } };
  };
  pdfSave: {
    /** `hash` names the bytes that were edited. */
    params: { token: string; path: string; hash: string; bytes: ByteList };
    result: {
      path: string;
      canonical: string;
      bytes: number;
      version?: number;
      hash: string;
      storeRefreshError?: string;
    };
  };
  canvasRender: {
    params: {
      token: string;
      file: string;
      html: string;
      title?: string;
      /** The documents, as the HTML names them, whose bytes the page gets anew at every load. */
      embedded?: string[];
    };
    result: { pageId: string; visible: boolean; unmountedDocument?: string };
  };
  canvasCloseTab: {
    /** Without a tab id, the active tab. */
    params: { token: string; tabId?: string };
    result: { closed: boolean; tabs: CanvasTabSummary[]; activeTabId?: string };
  };
  canvasOpenDocument: {
    params: { token: string; path: string };
    result: { docPath: string; readOnly: boolean; visible: boolean; unmountedDocument?: string };
  };
  documentIndexReport: { params: { token: string; report: DocumentIndexReport }; result: null };
  creditRefusalReport: { params: { token: string; refusal: CreditRefusalReport }; result: null };
}
