import { DocumentIndexReportSchema } from "@kyr/agent-protocol/live-document.ts";
import { z } from "zod";
import { TavriRefusalSchema } from "./products.ts";
import {
  AgentDescriptorSchema,
  AppActionSchema,
  ChatMessageSchema,
  ChatPartSchema,
  CodexLoginEventSchema,
  DiskRevisionSchema,
  InboxItemSchema,
  ModelAuthStatusSchema,
  TavriApiKeyStatusSchema,
  TavriAuthStatusSchema,
  VudApiKeyStatusSchema,
} from "./records.ts";
import { FieldChangeSchema } from "./typed-words.ts";

/** The events that the main process broadcasts. Every page gets every event. */

const text = z.string();
const agentId = text;
const transcript = { agentId, messages: z.array(ChatMessageSchema) };

function event<const Type extends string, Fields extends z.ZodRawShape>(
  type: Type,
  fields: Fields,
) {
  return z.object({ type: z.literal(type), ...fields });
}

export const DESKTOP_EVENT_MEMBERS = [
  // Jobs, chat and inbox
  event("agent-updated", { agent: AgentDescriptorSchema }),
  event("agent-removed", { agentId }),
  /** A job's first transcript, whole. */
  event("chat-seeded", transcript),
  /** The whole transcript, which no longer continues the one that was sent last. */
  event("chat-rewound", transcript),
  event("chat-appended", { agentId, message: ChatMessageSchema }),
  event("chat-updated", { agentId, messageId: text, parts: z.array(ChatPartSchema) }),
  /** Something was typed or sent in a field that any page may show. */
  event("words-changed", FieldChangeSchema.shape),
  event("inbox-updated", { items: z.array(InboxItemSchema) }),

  // Documents and files
  /** With a change when the app itself saved or restored a document. */
  event("fs-changed", {
    agentId,
    root: text,
    change: z
      .object({ docPath: text, version: z.number(), origin: z.enum(["ui.save", "restore"]) })
      .optional(),
  }),
  /** The save before a turn found the file changed on disk. */
  event("document-conflict", { agentId, docPath: text, disk: DiskRevisionSchema }),
  event("document-edited", {}),
  /** How far the job's documents are prepared for the agent. */
  event("document-index", { agentId, report: DocumentIndexReportSchema }),
  event("external-document-open-requested", {
    agentId,
    docPath: text.min(1).max(16_384),
    readOnly: z.boolean(),
  }),
  event("live-host-unavailable", { reason: text }),
  /** The account can't pay for showing the document. */
  event("viewer-meter-refused", { docPath: text, message: text }),

  // The application menu
  event("save-requested", {}),
  event("settings-requested", {}),
  event("new-task-requested", {}),

  // Pages and presentation
  event("app-action-requested", { action: AppActionSchema }),
  /** What the overlay shows of the selected job; null hides it. */
  event("chat-overlay-changed", {
    agentId: agentId.optional(),
    kind: z.enum(["pill", "card"]).nullable(),
    unread: z.boolean(),
  }),

  // Account, keys, models and MCP servers
  event("auth-changed", { status: TavriAuthStatusSchema }),
  event("billing-completed", {}),
  event("tavri-refused", { refusal: TavriRefusalSchema }),
  event("api-key-changed", { status: TavriApiKeyStatusSchema }),
  event("vud-api-key-changed", { status: VudApiKeyStatusSchema }),
  event("model-auth-changed", { status: ModelAuthStatusSchema }),
  event("codex-login", { event: CodexLoginEventSchema }),
  /** A job started without these servers. */
  event("mcp-servers-skipped", {
    reason: z.enum(["sign-in", "unreachable"]),
    serverNames: z.array(text),
  }),

  // Updates
  event("update-downloaded", { version: text }),
] as const;

export const DESKTOP_EVENT_SCHEMA = z.discriminatedUnion("type", DESKTOP_EVENT_MEMBERS);
export type DesktopEvent = z.infer<typeof DESKTOP_EVENT_SCHEMA>;
export type DesktopEventType = DesktopEvent["type"];
