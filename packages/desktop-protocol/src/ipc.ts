import { z } from "zod";

/** The channels between the main process and its pages, and what travels on them. */

export const IPC = {
  /** Page to main: a method's name and its arguments, answered with an `IpcResult`. */
  invoke: "kyr:invoke",
  /** Main to every page: a desktop event. */
  event: "kyr:event",
  /** Main to the page that holds a document, and its reply. */
  documentRequest: "kyr:document-request",
  documentReply: "kyr:document-reply",
  /** Main to the main window's page, and its reply. */
  canvasRequest: "kyr:canvas-request",
  canvasReply: "kyr:canvas-reply",
  /** Viewer page to main: a viewer event. */
  viewerEvent: "kyr:viewer-event",
} as const;

const IpcErrorPayloadSchema = z.object({
  code: z.enum(["not-found", "permission-denied", "wrong-kind", "outside-workspace", "unknown"]),
  message: z.string(),
  /** The file that the failed operation named. */
  path: z.string().optional(),
  /** The desktop method that failed. */
  method: z.string().optional(),
});
export type IpcErrorPayload = z.infer<typeof IpcErrorPayloadSchema>;
export type IpcErrorCode = IpcErrorPayload["code"];

export const IpcResultSchema = z.discriminatedUnion("ok", [
  z.object({ ok: z.literal(true), value: z.unknown().optional() }),
  z.object({ ok: z.literal(false), error: IpcErrorPayloadSchema }),
]);
export type IpcResult = z.infer<typeof IpcResultSchema>;

/** A document's count of changes when its bytes were exported. */
const ExportVersionSchema = z.int().min(0);

export const LiveBytesSchema = z.object({
  bytes: z.custom<Uint8Array>((value) => value instanceof Uint8Array, "expected a Uint8Array"),
  version: ExportVersionSchema,
  /** The page has read a newer revision of the file, which these bytes don't include. */
  isBehindDisk: z.boolean().optional(),
  /** Nothing stands in the document. */
  isEmpty: z.boolean().optional(),
});
export type LiveBytes = z.infer<typeof LiveBytesSchema>;

const id = z.string();

/** Work on a document that a page holds open. */
export const TavriLiveDocumentRequestSchema = z.discriminatedUnion("op", [
  /** Runs a script against the viewer's engine and returns its value. */
  z.object({ op: z.literal("evaluate"), id, source: z.string(), arg: z.unknown().optional() }),
  /**
   * Returns whether there are unsaved edits, or any since that version. In a document that is about to
   * leave the screen, a half-written comment becomes one.
   */
  z.object({
    op: z.literal("dirty"),
    id,
    isLeaving: z.boolean().optional(),
    since: ExportVersionSchema.optional(),
  }),
  /** Answers `LiveBytes`. */
  z.object({ op: z.literal("readBytes"), id }),
  /**
   * Answers `LiveBytes` with the comments that the person is still writing; null when there are none, or
   * the same as in that version.
   */
  z.object({ op: z.literal("readComments"), id, since: ExportVersionSchema.optional() }),
  /** Replaces a passage of a text. Returns whether it stood there `count` times; null if it can't. */
  z.object({
    op: z.literal("replaceText"),
    id,
    from: z.string(),
    to: z.string(),
    count: z.int(),
    agentSince: z.number().optional(),
  }),
  /** The content is saved as it was at that version; returns null. */
  z.object({ op: z.literal("markSaved"), id, version: ExportVersionSchema }),
  /** Returns the person's attention, or null. */
  z.object({ op: z.literal("attention"), id }),
]);
export type TavriLiveDocumentRequest = z.infer<typeof TavriLiveDocumentRequestSchema>;

const ofJob = { id, agentId: z.string() };

/** Work on a job's canvas in the main window. */
export const CanvasHostRequestSchema = z.discriminatedUnion("op", [
  z.object({
    op: z.literal("render"),
    ...ofJob,
    pageId: z.string(),
    title: z.string(),
    url: z.string(),
    sourceFile: z.string().optional(),
    contentHash: z.string().optional(),
  }),
  /** Without a tab: the active one. */
  z.object({ op: z.literal("closeTab"), ...ofJob, tabId: z.string().optional() }),
  z.object({
    op: z.literal("openDocument"),
    ...ofJob,
    docPath: z.string(),
    readOnly: z.boolean(),
  }),
]);
export type CanvasHostRequest = z.infer<typeof CanvasHostRequestSchema>;

/** A page's reply to either kind of request. */
export const CanvasHostReplySchema = z.discriminatedUnion("ok", [
  z.object({ id, ok: z.literal(true), result: z.unknown().optional() }),
  z.object({ id, ok: z.literal(false), error: z.string() }),
]);
export type PageReply = z.infer<typeof CanvasHostReplySchema>;
