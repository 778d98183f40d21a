import { z } from "zod";

/**
 * The records of a job as people see it: the job itself, its chat, the questions that its agent
 * asks and the inbox. They lie below the wire protocol and the desktop contract, which both use
 * them. Times are milliseconds since the Unix epoch; an optional member that has no value is left
 * out, never null or undefined.
 */

/** A question that the agent waits on. */
export const PendingUiRequestSchema = z.object({
  /** The id by which the answer refers to this request. */
  id: z.string(),
  method: z.enum(["confirm", "select", "input"]),
  title: z.string(),
  message: z.string().optional(),
  /** The choices of a "select". */
  options: z.array(z.string()).optional(),
  /** The hint of an "input". */
  placeholder: z.string().optional(),
});
export type PendingUiRequest = z.infer<typeof PendingUiRequestSchema>;

/** The person's answer to a pending request. */
export const UiDecisionSchema = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("confirm"), confirmed: z.boolean() }),
  z.object({ kind: z.literal("value"), value: z.string() }),
  z.object({ kind: z.literal("cancel") }),
]);
export type UiDecision = z.infer<typeof UiDecisionSchema>;

/** Whether a job's agent is confined to the job's folder. */
export const AccessModeSchema = z.enum(["sandboxed", "full-access"]);
export type AccessMode = z.infer<typeof AccessModeSchema>;

/** One job with its agent. Texts for the person call it a task. */
export const AgentDescriptorSchema = z.object({
  id: z.string(),
  title: z.string(),
  /** The absolute folder in which the job works. */
  workspaceRoot: z.string(),
  /** Present when the workspace holds links to documents that were picked by hand. */
  linkedFiles: z.boolean().optional(),
  /** Present when the app made the workspace folder for this job. */
  emptyWorkspace: z.boolean().optional(),
  /** Present on the sample job. */
  sampleAgreement: z.literal(true).optional(),
  /**
   * "running": held in this run of the app, whatever its process does (that is `state`).
   * "idle-resumable": only stored. "disappeared": only stored, and its folder is gone.
   */
  status: z.enum(["running", "idle-resumable", "disappeared"]),
  /** Set for running jobs, as is `state`. */
  accessMode: AccessModeSchema.optional(),
  /** "done" once the process has exited cleanly; "needs-input" while a request is pending. */
  state: z.enum(["working", "idle", "needs-input", "done", "error"]).optional(),
  lastActivityAt: z.number(),
  /** False once something happened that the person has not looked at. */
  seen: z.boolean(),
  /** The first of the pending requests. */
  pendingRequest: PendingUiRequestSchema.optional(),
  /** Why the job is in the state "error". */
  error: z.string().optional(),
  /** What is delaying the agent at the moment, such as a retry. */
  notice: z.string().optional(),
  /** The id of the model in use. */
  model: z.string().optional(),
  thinkingLevel: z.string().optional(),
});
export type AgentDescriptor = z.infer<typeof AgentDescriptorSchema>;

/** A piece of a chat message, in display order. */
export const ChatPartSchema = z.discriminatedUnion("kind", [
  /** `streaming` is true while the text still grows. */
  z.object({ kind: z.literal("text"), text: z.string(), streaming: z.boolean().optional() }),
  z.object({ kind: z.literal("thinking"), text: z.string() }),
  z.object({
    kind: z.literal("tool-call"),
    toolCallId: z.string(),
    toolName: z.string(),
    args: z.unknown().optional(),
    status: z.enum(["running", "ok", "error"]),
    result: z.unknown().optional(),
  }),
  z.object({
    kind: z.literal("permission"),
    request: PendingUiRequestSchema,
    resolved: z.boolean().optional(),
  }),
  z.object({ kind: z.literal("error"), message: z.string() }),
  /** The person stopped the turn here. */
  z.object({ kind: z.literal("stopped") }),
]);
export type ChatPart = z.infer<typeof ChatPartSchema>;

export const ChatMessageSchema = z.object({
  id: z.string(),
  role: z.enum(["user", "assistant", "system"]),
  parts: z.array(ChatPartSchema),
  /** 0 for a message that only carries cards of pending requests. */
  createdAt: z.number(),
  /** The documents that were selected on the desk when the person sent this message. */
  selection: z.array(z.string()).optional(),
});
export type ChatMessage = z.infer<typeof ChatMessageSchema>;

export const InboxItemSchema = z.object({
  id: z.string(),
  agentId: z.string(),
  /** The agent asks something, has finished, or has failed. */
  kind: z.enum(["question", "review", "notify"]),
  title: z.string(),
  detail: z.string().optional(),
  createdAt: z.number(),
  resolved: z.boolean(),
});
export type InboxItem = z.infer<typeof InboxItemSchema>;

/** An area on a document's page. */
export const LinkRectSchema = z.object({
  left: z.number(),
  top: z.number(),
  width: z.number(),
  height: z.number(),
});
export type LinkRect = z.infer<typeof LinkRectSchema>;

/** One tab of a job's canvas. */
export const CanvasTabSummarySchema = z.object({
  id: z.string(),
  shows: z.discriminatedUnion("kind", [
    z.object({ kind: z.literal("document"), docPath: z.string() }),
    z.object({ kind: z.literal("page"), title: z.string() }),
  ]),
});
export type CanvasTabSummary = z.infer<typeof CanvasTabSummarySchema>;
