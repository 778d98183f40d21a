import { z } from "zod";
import {
  type DiskRevision,
  ExternalSessionSourceSchema,
  type ModelProviderId,
  type SkillHandle,
  type TavriEndpointSettings,
} from "./records.ts";

/**
 * The return types of the desktop methods, apart from those in `records`, `billing` and
 * `grounding`. The main process makes these values itself, so only what comes from outside has a
 * schema. An optional member that has no value is left out.
 */

// Conversations of other assistants

const ExternalSessionSchema = z.object({
  source: ExternalSessionSourceSchema,
  /** The file in which the other assistant keeps the conversation. */
  file: z.string(),
  sessionId: z.string().nullable(),
  title: z.string().nullable(),
  /** The folder in which it worked. */
  workdir: z.string(),
  /** Milliseconds since the Unix epoch. */
  lastActivityAt: z.number(),
  sizeBytes: z.number(),
  /** The other assistant's version. */
  version: z.string().nullable(),
  /** The job that an earlier import made. */
  importedAs: z.string().nullable(),
});
export type ExternalSession = z.infer<typeof ExternalSessionSchema>;

export const ExternalSessionCatalogSchema = z.object({
  sessions: z.array(ExternalSessionSchema),
  /** How many are left out because their folder is gone. */
  hiddenMissingWorkspace: z.number(),
  unreadable: z.array(
    z.object({ source: ExternalSessionSourceSchema, file: z.string(), reason: z.string() }),
  ),
});
export type ExternalSessionCatalog = z.infer<typeof ExternalSessionCatalogSchema>;

// Files and documents

export type FileExistence =
  | { exists: false }
  | {
      exists: true;
      kind: "file" | "dir";
      /** Its path as the disk spells it, where that differs from the path that was asked for. */
      path?: string;
      /** Outside the job's workspace. */
      readOnly?: true;
    };

export interface DocumentBytes {
  bytes: Uint8Array;
  /** The number of incremental revisions; only of a PDF. */
  version?: number;
  /** Outside the job's workspace. */
  readOnly?: true;
}

export interface OpenedDocumentBytes extends DocumentBytes {
  revision: DiskRevision;
  /**
   * When the agent began its work, in milliseconds since 1970, if it alone has changed the file since that was
   * last opened or saved here.
   */
  agentSince?: number;
  /** The bytes are not those of the file: an editor that has ended left edits which are not saved. */
  hasUnsavedEdits?: true;
}

/** The file on disk, against the revision at which the app opened it. */
export type OpenDocumentObservation =
  | { kind: "not-open" }
  | { kind: "missing" }
  | { kind: "unchanged" }
  | { kind: "moved"; disk: DiskRevision };

/** An incremental revision of a PDF. */
export interface DocumentVersion {
  /** Counted from 1, the oldest. */
  version: number;
  /** SHA-256 of the revision's bytes. */
  hash: string;
  size: number;
  isCurrent: boolean;
}

export interface RestoredVersion extends DocumentVersion {
  isCurrent: true;
  /** The document is restored, but the notice to its agent failed. */
  agentNoticeError?: string;
  /** The document is restored, but what is stored about it is out of date. */
  storeRefreshError?: string;
}

export type SaveOutcome =
  | { status: "conflict"; docPath: string; disk: DiskRevision }
  | { status: "unchanged"; docPath: string; markSavedError?: string }
  | {
      status: "saved";
      docPath: string;
      /** The number of bytes written. */
      bytes: number;
      /** The number of revisions after the save; only of a PDF. */
      version?: number;
      markSavedError?: string;
    };

/** The person's part in the viewer or the agent's page on the canvas, which have frames of their own. */
export interface CanvasKeyboard {
  /** The person has just pressed something there. Somebody who only clicks may leave the keyboard elsewhere. */
  isActive: boolean;
  hasFocus: boolean;
  /** The person has just pressed something anywhere in the window. */
  isWindowActive: boolean;
}

export interface OpenDocumentState {
  docPath: string;
  dirty: boolean;
}

export type UnsavedChangesAnswer = "save" | "discard" | "cancel";

/** Whether the open documents may leave the screen: only once they are "settled". */
export type SettleOutcome =
  /** With `hasDiscarded`, the person has given up what had edits. */
  | { status: "settled"; hasDiscarded?: true }
  /** The person wants to stay. */
  | { status: "kept" }
  /** There are edits that nobody has asked to write, and the person must not be asked now. */
  | { status: "needs-consent" }
  /** The file has changed on disk, and the person has to choose between the two versions. */
  | { status: "conflict"; docPath: string; disk: DiskRevision };

// The desk

export interface DeskFile {
  name: string;
  /** Relative to the listed root, with "/" between folders; absolute for a document that lies elsewhere. */
  path: string;
  absolutePath: string;
  /** Set on a working document that no longer exists. */
  missing?: true;
}

export interface DeskFolder {
  path: string;
  /** Documents in it at any depth. */
  documentCount: number;
  /** The count is incomplete. */
  countsTruncated: boolean;
}

export interface DeskGroup {
  /** The folder's name; empty for the loose pages. */
  name: string;
  files: DeskFile[];
  folder?: DeskFolder;
}

export interface DeskListing {
  groups: DeskGroup[];
  /** There is more than the listing shows. */
  truncated: boolean;
  /** Present when working documents were asked for. */
  workingFiles?: DeskFile[];
  /** Counts for the whole listed folder, ignoring the filter. */
  summary: { documentCount: number; folderCount: number; countsTruncated: boolean };
}

export interface AddedFiles {
  workspaceRoot: string;
  /** The documents' names in that workspace. */
  fileNames: string[];
}

// Native viewers

export interface ViewerTerms {
  metered: boolean;
  /** With a trailing slash. */
  hostedBaseUrl: string;
}

/** What a document that comes back is shown with: the view as the person left it, or only its page or caret. */
export type Resumed = "view" | "page";

export type MountedDocument = { resumed?: Resumed } & (
  | { known: false }
  | {
      known: true;
      /** The PDF's number of revisions, or the historical revision that was asked for. */
      version: number;
    }
);

// The app

export interface AppInfo {
  name: string;
  version: string;
  packaged: boolean;
  platform: string;
  arch: string;
  osVersion: string;
  shellVersion: string;
  chromiumVersion: string;
  runtimeVersion: string;
  harnessHome: string;
}

export interface StartupNotices {
  /** `failure` says why the host did not start. */
  liveHost: { running: boolean; failure: string | null };
  /** A data folder of the app's earlier place that was left behind. */
  strandedUserData: string | null;
  /** Documents whose last edits an earlier run could not save, each with the file that holds them. */
  recoveredEdits: readonly { path: string; copy: string }[];
}

export type UpdateCheckResult =
  { status: "available"; version: string } | { status: "up-to-date" | "failed"; version: null };

export interface UpdateStatus {
  /** The version that is downloaded and waits for a restart. */
  downloadedVersion: string | null;
}

export type ResetOutcome =
  | { status: "cancelled" }
  | {
      status: "reset";
      /** How many places were deleted, and how many did not exist. */
      removed: number;
      absent: number;
    };

// Settings

export interface PrivacyPreferences {
  shareChats: boolean;
  sendErrorReports: boolean;
  noticeSeen: boolean;
}

export interface SandboxPreferences {
  certificateService: boolean;
}

export interface DeveloperSettingsStatus {
  active: TavriEndpointSettings;
  saved: TavriEndpointSettings;
  /** `saved` differs from `active`. */
  restartRequired: boolean;
}

// Models

export interface OllamaStatus {
  endpoint: string;
  configured: boolean;
  modelCount: number;
}

/** Models by id. */
export interface AiGatewayStatus {
  enabled: boolean;
  endpoint: string;
  keySaved: boolean;
  chatModels: string[];
  unsyncedChatModels: string[];
  systemOneModels: string[];
}

/** US dollars for a million tokens. */
export interface ModelCost {
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
}

/** A model that a job may use. */
export interface ModelOption {
  id: string;
  provider: ModelProviderId;
  name: string;
  shortName: string;
  /** In tokens. */
  contextWindow: number;
  cost: ModelCost;
  /** Where the cost comes from. */
  rateSource: string;
  /** The levels that can be chosen; never "off". */
  thinkingLevels: string[];
  /** Thinking has no levels: it can only be switched, or only runs at the model's default. */
  thinkingControl?: "toggle" | "default";
  isProviderDefault: boolean;
}

// Packages, skills and MCP servers

export interface RuntimePackage {
  name: string;
  description: string;
  /** The skill that comes with it. */
  skill?: string;
  /** Whether the package is installed. */
  available: boolean;
  enabled: boolean;
}

export interface SkillEntry {
  name: string;
  description: string;
  layer: "build" | SkillHandle["layer"];
  /** The root folder of the workspace layer. */
  workspaceRoot?: string;
  enabled: boolean;
  editable: boolean;
  readable: boolean;
}

export interface McpServerListing {
  servers: {
    name: string;
    url: string;
    /** Needs no sign-in. */
    public: boolean;
    signedIn: boolean;
  }[];
}

// The canvas

export interface RegisteredCanvasPage {
  pageId: string;
  url: string;
}
