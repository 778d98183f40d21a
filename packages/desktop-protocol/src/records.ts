import { CanvasTabSummarySchema, LinkRectSchema } from "@kyr/agent-protocol/domain.ts";
import { SERVICE_ADDRESSES } from "@kyr/agent-protocol/service-addresses.ts";
import { z } from "zod";
import { CANVAS_VIEWER_KINDS } from "./canvas-messages.ts";
import { TavriProductNameSchema } from "./products.ts";

/**
 * The records that cross between the main process and its pages. Optional members that have no
 * value are left out, never null or undefined; unknown members are dropped when a record is
 * checked, unless it is strict.
 */

export * from "@kyr/agent-protocol/domain.ts";

// Documents and citations

const SHA256_HEX = /^[0-9a-f]{64}$/;

/** A file's content on disk, named by the SHA-256 of its bytes. */
export const DiskRevisionSchema = z
  .string({ error: "a disk revision is a sha256 hex digest" })
  .regex(SHA256_HEX, "a disk revision is a sha256 hex digest");
export type DiskRevision = z.infer<typeof DiskRevisionSchema>;

/** One cited place in a document. */
const CitationPassageSchema = z.object({
  /** Counted from 0. */
  pageIndex: z.number(),
  rects: z.array(LinkRectSchema),
  /** The cited lines of a text document, counted from 1. */
  lines: z.object({ start: z.number(), end: z.number() }).optional(),
  /** What the agent was shown of a text document, in which those lines are, and the number of its first. */
  shown: z.object({ first: z.number(), text: z.string() }).optional(),
  /** The cited block's id. */
  block: z.string().optional(),
  /** Where the block lies in the document's own addressing, once it has been found. */
  pointer: z.string().optional(),
  blockText: z.string().optional(),
  /** The row around a table's cell, with a "|" between the cells. */
  row: z.string().optional(),
  /** The text by which the viewer finds the block on its page, once the PDF has changed. */
  textOnPage: z.string().optional(),
  /** Identifies the citation within its chat. */
  citationId: z.string().optional(),
});
export type CitationPassage = z.infer<typeof CitationPassageSchema>;

/** A passage to open, with the other citations of its document that the viewer marks too. */
export const CitationTargetSchema = CitationPassageSchema.extend({
  /** The passages are marked, but the document stays where the person has left it. */
  keepsPlace: z.literal(true).optional(),
  marks: z
    .object({
      citations: z.array(CitationPassageSchema).min(1),
      activeIndex: z.int().min(0),
    })
    .refine(({ citations, activeIndex }) => activeIndex < citations.length, {
      error: "active citation must be in the collection",
    })
    .optional(),
});
export type CitationTarget = z.infer<typeof CitationTargetSchema>;

/** What the main page holds open for live work. */
export const LiveDocumentAnnouncementSchema = z.object({
  /** Relative to the job's workspace. */
  docPath: z.string(),
  agentId: z.string(),
  kind: z.enum(["pdf", "inkwright", "unrecognized"]),
  /** Whether the page can export the current bytes, and run operations on the open document. */
  capabilities: z.array(z.enum(["current-bytes", "operate-in-place"])),
});
export type LiveDocumentAnnouncement = z.infer<typeof LiveDocumentAnnouncementSchema>;

// Requests between pages

/** What the menu or one page asks of the pages. */
export const AppActionSchema = z.discriminatedUnion("kind", [
  z.object({
    kind: z.literal("chat-presentation"),
    presentation: z.enum(["docked", "overlay", "hidden"]),
    /** The sender has already changed its own presentation; the others only follow. */
    applied: z.literal(true).optional(),
    agentId: z.string().optional(),
  }),
  z.object({ kind: z.literal("open-personal-file"), agentId: z.string() }),
  z.object({
    kind: z.literal("open-citation"),
    target: CitationTargetSchema,
    docPath: z.string(),
  }),
  z.object({ kind: z.literal("open-mcp-servers") }),
  z.object({ kind: z.literal("open-model-providers") }),
  /** A desktop method has failed in the floating chat, which has no place to say so. */
  z.object({ kind: z.literal("report-failure"), method: z.string(), message: z.string() }),
  /** Closes the tab on top of the canvas, whose native viewer may have the keyboard. */
  z.object({ kind: z.literal("close-tab"), isInViewer: z.boolean() }),
  /** The native viewer that had the keyboard has crashed. */
  z.object({ kind: z.literal("await-caret") }),
  /** The floating chat has loaded, and waits for the event that says what it shows. */
  z.object({ kind: z.literal("report-chat-overlay") }),
]);
export type AppAction = z.infer<typeof AppActionSchema>;

// Skills, MCP servers, other assistants

export const SkillHandleSchema = z.object({
  layer: z.enum(["user", "workspace"]),
  name: z.string(),
  /** For the workspace layer. */
  workspaceRoot: z.string().optional(),
});
export type SkillHandle = z.infer<typeof SkillHandleSchema>;

export const McpServerSchema = z.object({
  url: z.string(),
  /** True: the server needs no sign-in. */
  public: z.boolean().optional(),
});
export type McpServer = z.infer<typeof McpServerSchema>;

/** The assistants whose conversations can be imported. */
export const EXTERNAL_SESSION_SOURCES = ["claude-code", "codex"] as const;
export const ExternalSessionSourceSchema = z.enum(EXTERNAL_SESSION_SOURCES);
export type ExternalSessionSource = z.infer<typeof ExternalSessionSourceSchema>;

export const EXTERNAL_SOURCE_LABELS: Readonly<Record<ExternalSessionSource, string>> = {
  "claude-code": "Claude Code",
  codex: "Codex",
};

// The canvas beside the chat

/** A document viewer inside a canvas page. */
export const CanvasPageViewerSchema = z.object({
  docPath: z.string(),
  kind: z.enum(CANVAS_VIEWER_KINDS),
});
export type CanvasPageViewer = z.infer<typeof CanvasPageViewerSchema>;

const CanvasVisibilitySchema = z.discriminatedUnion("state", [
  /** The job is selected and its canvas open; the size is the canvas pane's. */
  z.object({
    state: z.literal("visible"),
    width: z.number().optional(),
    height: z.number().optional(),
  }),
  /** The job is selected, its canvas closed. */
  z.object({ state: z.literal("collapsed") }),
  /** Another job is selected. */
  z.object({ state: z.literal("background") }),
  /** No job is selected. */
  z.object({ state: z.literal("unselected") }),
]);
export type CanvasVisibility = z.infer<typeof CanvasVisibilitySchema>;

const canvasOfJob = { agentId: z.string(), visibility: CanvasVisibilitySchema };
const canvasTabs = { tabs: z.array(CanvasTabSummarySchema), activeTabId: z.string() };

/** What a job's canvas shows. */
export const CanvasContextSchema = z.discriminatedUnion("kind", [
  z.object({
    kind: z.literal("document"),
    ...canvasOfJob,
    ...canvasTabs,
    docPath: z.string(),
    viewerKind: z.enum(["pdf", "markdown", "text", "inkwright", "none"]),
    /** Set while an older version is shown. */
    version: z.number().optional(),
    /** Counted from 0. */
    pageIndex: z.number().optional(),
    pageCount: z.number().optional(),
    /** Whether the viewer can run operations on the open document; absent while it loads. */
    editable: z.boolean().optional(),
  }),
  z.object({
    kind: z.literal("page"),
    ...canvasOfJob,
    ...canvasTabs,
    title: z.string(),
    sourceFile: z.string().optional(),
    contentHash: z.string().optional(),
    /** The viewers inside the page; left out when there are none. */
    viewers: z.array(CanvasPageViewerSchema).optional(),
  }),
  z.object({ kind: z.literal("empty"), ...canvasOfJob, tabs: z.tuple([]) }),
]);
export type CanvasContext = z.infer<typeof CanvasContextSchema>;

/** Whether the canvas is mounted in the window, open or closed. */
export function isCanvasMounted(context: Pick<CanvasContext, "visibility">): boolean {
  return isCanvasOnScreen(context) || context.visibility.state === "collapsed";
}

/** Whether the person sees the canvas. */
export function isCanvasOnScreen(context: Pick<CanvasContext, "visibility">): boolean {
  return context.visibility.state === "visible";
}

// Settings, accounts and models

const ENDPOINT_RULE =
  "Use an HTTP or HTTPS server URL without a path, credentials, query, or fragment.";

/** The address of a server, which becomes its origin: "https://api.example:8443". */
export const developerEndpointSchema = z
  .string()
  .trim()
  .pipe(z.url({ abort: true }))
  .refine(isBareServerUrl, { error: ENDPOINT_RULE })
  .transform((value) => new URL(value).origin);

function isBareServerUrl(value: string): boolean {
  const url = URL.parse(value);
  return (
    url !== null &&
    /^https?:$/.test(url.protocol) &&
    !url.hostname.includes("*") &&
    `${url.username}${url.password}${url.search}${url.hash}` === "" &&
    url.pathname === "/"
  );
}

export const TavriEndpointSettingsSchema = z.strictObject({
  tavriApiBaseUrl: developerEndpointSchema,
  authServerUrl: developerEndpointSchema,
});
export type TavriEndpointSettings = z.infer<typeof TavriEndpointSettingsSchema>;

const MODEL_PROVIDER_IDS = [
  "anthropic",
  "openai-codex",
  "openai",
  "ollama",
  "veltrane-gateway",
] as const;
const ModelProviderIdSchema = z.enum(MODEL_PROVIDER_IDS);
export type ModelProviderId = z.infer<typeof ModelProviderIdSchema>;

/** The thinking level of a job that names none. */
export const DEFAULT_THINKING_LEVEL = "medium";

/** The Ollama server that is offered while none is saved. */
export const DEFAULT_OLLAMA_ENDPOINT = SERVICE_ADDRESSES.ollama;

const TavriProductUsageSchema = z.object({
  product: TavriProductNameSchema,
  used: z.number().optional(),
  total: z.number().optional(),
  /** What is counted, such as "credits". */
  unit: z.string().optional(),
});
export type TavriProductUsage = z.infer<typeof TavriProductUsageSchema>;

/** Amounts in US dollars. */
const TavriUsdUsageSchema = z.object({ used: z.number(), total: z.number() });
export type TavriUsdUsage = z.infer<typeof TavriUsdUsageSchema>;

const TavriAccountSummarySchema = z.object({
  /** Credits of the product "processor", like `totalCredits`. */
  usedCredits: z.number().optional(),
  totalCredits: z.number().optional(),
  products: z.array(TavriProductUsageSchema).optional(),
  /** What all products draw on: the plan's allowance and the pay-as-you-go wallet. */
  shared: z
    .object({
      allowance: TavriUsdUsageSchema.optional(),
      wallet: TavriUsdUsageSchema.optional(),
    })
    .optional(),
});
export type TavriAccountSummary = z.infer<typeof TavriAccountSummarySchema>;

const TavriSessionIdentitySchema = z.object({
  organizationId: z.string().optional(),
  subject: z.string().optional(),
  email: z.string().optional(),
});
export type TavriSessionIdentity = z.infer<typeof TavriSessionIdentitySchema>;

export const TavriAuthStatusSchema = z.object({
  signedIn: z.boolean(),
  required: z.boolean(),
  /** Milliseconds since the Unix epoch. */
  expiresAt: z.number().optional(),
  account: TavriAccountSummarySchema.optional(),
  identity: TavriSessionIdentitySchema.optional(),
});
export type TavriAuthStatus = z.infer<typeof TavriAuthStatusSchema>;

export const TavriApiKeyStatusSchema = z.object({ source: z.enum(["stored", "unset"]) });
export type TavriApiKeyStatus = z.infer<typeof TavriApiKeyStatusSchema>;

export const VudApiKeyStatusSchema = z.object({
  source: z.enum(["environment", "stored", "unset"]),
  /** Whether a key is stored, even when the environment's one is used. */
  storedPresent: z.boolean(),
});
export type VudApiKeyStatus = z.infer<typeof VudApiKeyStatusSchema>;

export const ModelAuthStatusSchema = z.object({
  providers: z.array(
    z.object({
      provider: ModelProviderIdSchema,
      configured: z.boolean(),
      source: z.string().optional(),
    }),
  ),
  /** The model that a new job would get; null when no provider is configured. */
  model: z.string().nullable(),
});
export type ModelAuthStatus = z.infer<typeof ModelAuthStatusSchema>;

/** A step of the ChatGPT sign-in for the person. */
export const CodexLoginEventSchema = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("auth-url"), url: z.string() }),
  z.object({
    kind: z.literal("device-code"),
    userCode: z.string(),
    verificationUri: z.string(),
  }),
  z.object({ kind: z.literal("manual-code"), message: z.string() }),
  z.object({ kind: z.literal("message"), message: z.string() }),
]);
export type CodexLoginEvent = z.infer<typeof CodexLoginEventSchema>;
