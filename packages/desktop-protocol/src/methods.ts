import { AccessModeSchema, UiDecisionSchema } from "@kyr/agent-protocol/domain.ts";
import { z } from "zod";
import { type BillingCatalogResult, BillingPeriodSchema } from "./billing.ts";
import { CanvasSubmissionSchema } from "./canvas-messages.ts";
import type { CitationResolution } from "./grounding.ts";
import { paddedTuple } from "./padded-tuple.ts";
import {
  type AgentDescriptor,
  AppActionSchema,
  CanvasContextSchema,
  CanvasPageViewerSchema,
  type ChatMessage,
  CitationTargetSchema,
  DiskRevisionSchema,
  ExternalSessionSourceSchema,
  LiveDocumentAnnouncementSchema,
  McpServerSchema,
  type ModelAuthStatus,
  SkillHandleSchema,
  type TavriApiKeyStatus,
  type TavriAuthStatus,
  TavriEndpointSettingsSchema,
  type VudApiKeyStatus,
} from "./records.ts";
import type * as result from "./results.ts";
import { FieldChangeSchema, type KeptText } from "./typed-words.ts";
import { type TypedPiece, TypedPieceSchema, type ViewerPageReport } from "./viewer-attention.ts";

/**
 * Everything that a page may ask of the main process: the arguments of each method, and what it
 * answers. The server, the client and their types are made from this one table.
 *
 * A `path` is relative to the job's workspace. Where a method reads, shows or checks a document, an
 * absolute path may name one outside of it, which is then read-only.
 */

type ArgumentTuple = z.ZodType<readonly unknown[], readonly unknown[]>;

export interface DesktopMethod<Args extends ArgumentTuple = ArgumentTuple, Result = unknown> {
  args: Args;
  /** Whether the method drives the native viewer views and the chat overlay. */
  scope: "core" | "native-viewer";
  /** Never set: it only carries the type of the result. */
  answers?: () => Result;
}

/** `core(arguments)<Answer>()` */
function core<Args extends ArgumentTuple>(args: Args) {
  return <Result>(): DesktopMethod<Args, Result> => ({ args, scope: "core" });
}

function nativeViewer<Args extends ArgumentTuple>(args: Args) {
  return <Result>(): DesktopMethod<Args, Result> => ({ args, scope: "native-viewer" });
}

const text = z.string();
const agentId = text;
const path = text;
/** Whose words are kept: a job, or `NEW_TASK`. */
const owner = text;
const slot = z.number();
const endpoint = z.string().min(1).max(2048);
const none = z.tuple([]);
const ofAgent = z.tuple([agentId]);
const ofDocument = z.tuple([agentId, path]);

const newJob = {
  title: text,
  model: text.optional(),
  thinkingLevel: text.optional(),
  /** Start with full access instead of sandboxed. */
  unsafe: z.boolean().optional(),
};
/** A job in a chosen folder, over hand-picked documents, or in a folder that the app makes. */
const NewJobSchema = z.union([
  z.strictObject({ ...newJob, workspaceRoot: text }),
  z.strictObject({ ...newJob, documents: z.array(text).min(1) }),
  z.strictObject({ ...newJob, sampleAgreement: z.literal(true).optional() }),
]);

const GroundingQuerySchema = z.object({
  blockId: text,
  claim: text.optional(),
  sentence: z.array(z.object({ docPath: text, blockId: text })).optional(),
});

/** In the page's CSS pixels. */
const rectangle = { x: z.number(), y: z.number(), width: z.number(), height: z.number() };

const ChatOverlaySchema = z.object({
  kind: z.enum(["pill", "card"]),
  unread: z.boolean(),
  ...rectangle,
});
export type ChatOverlay = z.infer<typeof ChatOverlaySchema>;

export const DESKTOP_METHODS = {
  // Jobs
  listAgents: core(none)<AgentDescriptor[]>(),
  createAgent: core(z.tuple([NewJobSchema]))<AgentDescriptor>(),
  closeAgent: core(ofAgent)<void>(),
  resumeAgent: core(ofAgent)<AgentDescriptor>(),
  /** Asks the person whether to keep the job, if documents would be deleted with it. */
  askToKeepJob: core(ofAgent)<boolean>(),
  deleteJob: core(ofAgent)<void>(),
  sendPrompt: core(z.tuple([agentId, text]))<void>(),
  setAgentAccessMode: core(z.tuple([agentId, AccessModeSchema]))<void>(),
  /** (job, message): goes back to before that message of the person and returns its text. */
  rewindToMessage: core(z.tuple([agentId, text]))<{ text: string }>(),
  abortAgent: core(ofAgent)<void>(),
  /** What has been typed and not sent yet, by field (see `typed-words.ts`). */
  readWords: core(z.tuple([owner]))<Record<string, KeptText>>(),
  /** Returns false when the field has changed meanwhile, and must be read again. */
  changeWords: core(z.tuple([FieldChangeSchema]))<boolean>(),
  /** (job, request, decision) */
  respondToRequest: core(z.tuple([agentId, text, UiDecisionSchema]))<void>(),
  markSeen: core(ofAgent)<void>(),
  getChat: core(ofAgent)<ChatMessage[]>(),
  /** (job, model, thinking level) */
  setAgentModel: core(z.tuple([agentId, text, text.optional()]))<void>(),
  listExternalSessions: core(
    z.tuple([ExternalSessionSourceSchema]),
  )<result.ExternalSessionCatalog>(),
  /** (source, file, working folder, projection, whether it may be imported a second time) */
  importExternalSession: core(
    z.tuple([
      ExternalSessionSourceSchema,
      text,
      text,
      z.enum(["narrated", "verbatim"]),
      z.boolean(),
    ]),
  )<AgentDescriptor>(),

  // Files, documents and versions
  /** (target, job): with a job, a link to a document opens in the app. */
  openExternalLink: core(paddedTuple([z.string().min(1).max(16_384), agentId.optional()]))<void>(),
  fsExists: core(ofDocument)<result.FileExistence>(),
  readFileBytes: core(ofDocument)<Uint8Array>(),
  readDocumentBytes: core(ofDocument)<result.DocumentBytes>(),
  /** Also notes the revision against which later saves are checked. */
  openDocumentBytes: core(ofDocument)<result.OpenedDocumentBytes>(),
  observeOpenDocument: core(ofDocument)<result.OpenDocumentObservation>(),
  listDocumentVersions: core(ofDocument)<result.DocumentVersion[]>(),
  readDocumentVersion: core(z.tuple([agentId, path, z.number()]))<Uint8Array>(),
  /** (job, path, version, its hash, the number of versions that the caller knows of) */
  restoreDocumentVersion: core(
    z.tuple([agentId, path, z.number(), text, z.number()]),
  )<result.RestoredVersion>(),
  /**
   * Null when nothing is open. `overwrite` names the disk revision that may be lost, and `docPath` one
   * of the documents in a canvas page.
   */
  saveOpenDocument: core(
    paddedTuple([
      z
        .strictObject({
          overwrite: DiskRevisionSchema.optional(),
          docPath: path.optional(),
          isUnasked: z.boolean().optional(),
        })
        .optional(),
    ]),
  )<result.SaveOutcome | null>(),
  openDocumentDirty: core(none)<result.OpenDocumentState | null>(),
  /**
   * Saves all edits before their documents leave the screen: (whether the person may be asked about
   * those that can't be saved, a document whose edits they have given up already)
   */
  settleEdits: core(paddedTuple([z.boolean(), path.optional()]))<result.SettleOutcome>(),
  /** Keeps the edits in open documents, in case the app ends before they are saved. */
  keepEdits: core(none)<void>(),
  confirmDiscardUnsavedChanges: core(z.tuple([path]))<result.UnsavedChangesAnswer>(),
  setLiveDocument: core(z.tuple([LiveDocumentAnnouncementSchema.nullable()]))<void>(),

  // Citations
  /** (job, path, block) */
  resolveCitationBlock: core(z.tuple([agentId, path, text]))<CitationResolution>(),
  /** One result for each query, in order. */
  resolveCitationBlocks: core(z.tuple([agentId, path, z.array(GroundingQuerySchema)]))<
    CitationResolution[]
  >(),
  /** Returns whether a native viewer shows the citation's document. */
  showViewerCitation: core(z.tuple([CitationTargetSchema]))<boolean>(),

  // Desk and document import
  chooseWorkspaceRoot: core(none)<string | null>(),
  deskListing: core(
    paddedTuple([
      text,
      z
        .strictObject({
          directory: text.optional(),
          filter: text.optional(),
          documents: z.array(text).optional(),
        })
        .optional(),
    ]),
  )<result.DeskListing>(),
  /** Returns a PNG data URL. */
  documentThumbnail: core(z.tuple([path]))<string>(),
  checkDocuments: core(z.tuple([z.array(path)]))<string[]>(),
  /** (documents, workspace) */
  importDroppedDocuments: core(z.tuple([z.array(path), text]))<result.AddedFiles>(),
  prepareSampleAgreement: core(none)<void>(),
  chooseDocument: core(none)<string | null>(),

  // Native viewers and the chat overlay
  openViewerDocument: core(ofDocument)<result.ViewerTerms>(),
  /** (slot, job, path, mount key, version, page to resume from 0) */
  mountViewerDocument: nativeViewer(
    paddedTuple([slot, agentId, path, text, z.number().optional(), z.int().min(0).optional()]),
  )<result.MountedDocument>(),
  /** (slot, file, mount key) */
  previewDeskDocument: nativeViewer(z.tuple([slot, path, text]))<void>(),
  /** (slot, whether a document with unsaved edits stays). Returns whether the slot is empty now. */
  releaseViewerDocument: nativeViewer(paddedTuple([slot, z.boolean().optional()]))<boolean>(),
  /** (job, mount key) of each document that has had a tab. Views that were left for others are closed. */
  setDocumentTabs: nativeViewer(z.tuple([z.array(z.tuple([agentId, text]))]))<void>(),
  viewerPage: nativeViewer(z.tuple([slot]))<ViewerPageReport | null>(),
  canvasKeyboard: nativeViewer(none)<result.CanvasKeyboard>(),
  /** Resolves when the document is drawn, so that its page can take the keyboard. */
  untilViewerDrawn: nativeViewer(z.tuple([slot]))<void>(),
  /** From now on, the document's text waits for what `writeInViewer` brings, but for a few seconds at most. */
  prepareViewerFocus: nativeViewer(z.tuple([slot]))<void>(),
  /** Gives the document the keyboard at once. Returns false if it can't take it now, or already has it. */
  focusViewer: nativeViewer(z.tuple([slot]))<boolean>(),
  /** Writes in the document what the person had typed for it before it got the keyboard. */
  writeInViewer: nativeViewer(z.tuple([slot, z.array(TypedPieceSchema)]))<void>(),
  /** What the person has typed in a native viewer or in the floating chat since they left it for a document. */
  typedSinceLeaving: nativeViewer(none)<TypedPiece[]>(),
  setViewerBounds: nativeViewer(z.tuple([slot, z.object(rectangle).nullable()]))<void>(),
  /** Where the page's toasts are, which a viewer would hide. */
  setViewerOpening: nativeViewer(z.tuple([z.object(rectangle).nullable()]))<void>(),
  setViewerCovered: nativeViewer(z.tuple([z.boolean()]))<void>(),
  setChatOverlay: nativeViewer(z.tuple([ChatOverlaySchema.nullable()]))<void>(),

  // App, window and updates
  setSelectedAgent: core(paddedTuple([agentId.optional()]))<void>(),
  requestAppAction: core(z.tuple([AppActionSchema]))<void>(),
  getStartupNotices: core(none)<result.StartupNotices>(),
  getAppInfo: core(none)<result.AppInfo>(),
  checkForUpdates: core(none)<result.UpdateCheckResult>(),
  getUpdateStatus: core(none)<result.UpdateStatus>(),
  installUpdate: core(none)<void>(),
  resetApplicationData: core(none)<result.ResetOutcome>(),

  // Preferences
  getPrivacyPreferences: core(none)<result.PrivacyPreferences>(),
  setPrivacyPreferences: core(
    z.tuple([
      z.strictObject({
        shareChats: z.boolean().optional(),
        sendErrorReports: z.boolean().optional(),
      }),
    ]),
  )<result.PrivacyPreferences>(),
  acknowledgePrivacyNotice: core(none)<result.PrivacyPreferences>(),
  getSandboxPreferences: core(none)<result.SandboxPreferences>(),
  setSandboxPreferences: core(
    z.tuple([z.strictObject({ certificateService: z.boolean() })]),
  )<result.SandboxPreferences>(),

  // Cloud account and its server
  getAuthStatus: core(none)<TavriAuthStatus>(),
  startSignin: core(none)<TavriAuthStatus>(),
  signOut: core(none)<void>(),
  getBillingPlans: core(z.tuple([BillingPeriodSchema]))<BillingCatalogResult>(),
  getDeveloperSettings: core(none)<result.DeveloperSettingsStatus>(),
  setDeveloperSettings: core(
    z.tuple([TavriEndpointSettingsSchema]),
  )<result.DeveloperSettingsStatus>(),

  // Model providers and keys
  getApiKeyStatus: core(none)<TavriApiKeyStatus>(),
  setApiKey: core(z.tuple([text]))<TavriApiKeyStatus>(),
  unsetApiKey: core(none)<TavriApiKeyStatus>(),
  getVudApiKeyStatus: core(none)<VudApiKeyStatus>(),
  setVudApiKey: core(z.tuple([text]))<VudApiKeyStatus>(),
  unsetVudApiKey: core(none)<VudApiKeyStatus>(),
  getOllamaStatus: core(none)<result.OllamaStatus>(),
  connectOllama: core(z.tuple([endpoint]))<result.OllamaStatus>(),
  disconnectOllama: core(none)<result.OllamaStatus>(),
  getAiGatewayStatus: core(none)<result.AiGatewayStatus>(),
  /** (endpoint, key) */
  connectAiGateway: core(z.tuple([endpoint, z.string().max(4096)]))<result.AiGatewayStatus>(),
  disableAiGateway: core(none)<result.AiGatewayStatus>(),
  getModelAuthStatus: core(none)<ModelAuthStatus>(),
  startCodexLogin: core(none)<ModelAuthStatus>(),
  submitCodexLoginCode: core(z.tuple([text]))<void>(),
  cancelCodexLogin: core(none)<void>(),
  signOutCodex: core(none)<ModelAuthStatus>(),
  listModelOptions: core(none)<result.ModelOption[]>(),

  // Runtime packages, skills and MCP servers; each change returns the new list
  listRuntimePackages: core(none)<result.RuntimePackage[]>(),
  setRuntimePackages: core(z.tuple([z.array(text)]))<result.RuntimePackage[]>(),
  listSkills: core(none)<result.SkillEntry[]>(),
  promoteSkill: core(z.tuple([SkillHandleSchema]))<result.SkillEntry[]>(),
  deleteSkill: core(z.tuple([SkillHandleSchema]))<result.SkillEntry[]>(),
  getMcpServers: core(none)<result.McpServerListing>(),
  setMcpServers: core(z.tuple([z.record(text, McpServerSchema)]))<result.McpServerListing>(),
  /** (name, address) */
  connectMcpServer: core(z.tuple([text, text]))<result.McpServerListing>(),
  signInMcpServer: core(z.tuple([text]))<result.McpServerListing>(),
  signOutMcpServer: core(z.tuple([text]))<result.McpServerListing>(),

  // The canvas
  /** (HTML, title) */
  registerCanvasPage: core(z.tuple([text, text]))<result.RegisteredCanvasPage>(),
  notifyCanvasOpened: core(ofDocument)<void>(),
  submitFromCanvas: core(z.tuple([agentId, CanvasSubmissionSchema]))<void>(),
  setCanvasContext: core(z.tuple([agentId, CanvasContextSchema.nullable()]))<void>(),
  /** (job, page, viewer) */
  announceCanvasViewer: core(z.tuple([agentId, text, CanvasPageViewerSchema]))<void>(),
  /** (job, page, document): null withdraws every viewer of the page. */
  withdrawCanvasViewer: core(z.tuple([agentId, text, path.nullable()]))<void>(),
} satisfies Record<string, DesktopMethod>;

type Methods = typeof DESKTOP_METHODS;
export type DesktopMethodName = keyof Methods;

/** The same table for look-ups by a name from outside. */
export const DESKTOP_METHOD_MAP: ReadonlyMap<string, DesktopMethod> = new Map(
  Object.entries(DESKTOP_METHODS),
);

/** What a method answers. */
export type DesktopResult<Name extends DesktopMethodName> = ReturnType<
  NonNullable<Methods[Name]["answers"]>
>;

/** The main process's side: one function for each method, with its checked arguments. */
export type DesktopApi = {
  [Name in DesktopMethodName]: (
    ...args: z.output<Methods[Name]["args"]>
  ) => Promise<DesktopResult<Name>>;
};

/** The page's side. */
export type DesktopCalls = {
  [Name in DesktopMethodName]: (
    ...args: z.input<Methods[Name]["args"]>
  ) => Promise<DesktopResult<Name>>;
};
