import type { ExternalSessionSource } from "@kyr/desktop-protocol/records.ts";
import type {
  DeskListing,
  ExternalSession,
  ExternalSessionCatalog,
  ModelOption,
} from "@kyr/desktop-protocol/results.ts";
import type { ReactNode } from "react";
import type { PreviewHost } from "../files/desk-preview.tsx";
import type { RecentFolder } from "../files/recent-desk.tsx";
import type { ThumbnailSource } from "../lib/desk-model.ts";
import type { Draft } from "../lib/draft.ts";
import type { Projection } from "./external-session-picker.tsx";

/** What a new job works on. */
export type WorkspaceChoice =
  { sampleAgreement: true } | { documents: string[] } | { folder: string } | { empty: true };

/** A model with the level at which it thinks. */
export interface ModelChoice {
  modelId: string;
  thinkingLevel: string;
}

/** What the start screen needs to continue a conversation of another assistant. */
export interface SessionImportHost {
  onListExternalSessions?: (source: ExternalSessionSource) => Promise<ExternalSessionCatalog>;
  onImportExternalSession?: (
    session: ExternalSession,
    projection: Projection,
    allowDuplicate: boolean,
  ) => Promise<unknown>;
  /** Opens the job that an earlier import made, of either source. */
  onOpenImportedClaudeCodeSession?: (agentId: string) => Promise<unknown>;
}

/** The start screen calls no desktop method itself, and offers only what it has a callback for. */
export interface NewJobComposerProps extends SessionImportHost {
  /** Opens the folder chooser. Resolves to null when nothing was chosen. */
  onBrowse: () => Promise<string | null>;
  /** `unsafe` asks for full access; `previewPath` is passed only while a document is previewed. */
  onCreate: (
    title: string,
    workspace: WorkspaceChoice,
    request: string,
    model: ModelChoice | undefined,
    unsafe: boolean,
    previewPath?: string,
  ) => void;
  modelOptions?: readonly ModelOption[];
  /** The model in effect while the person has chosen none. */
  defaultModel?: string;
  /** Checks dropped files, and resolves to their absolute paths. */
  onDropDocuments?: (files: File[]) => Promise<string[]>;
  /** Opens the document chooser. Resolves to a checked path, or null. */
  onChooseDocument?: () => Promise<string | null>;
  /** Makes the sample agreement ready. */
  onPrepareSample?: () => Promise<unknown>;
  /** A checked document that lies on the desk when the screen opens. */
  initialDocument?: string;
  onInitialDocumentUsed?: () => void;
  /** Holds the request; without it the request goes with the screen. */
  request?: Draft;
  /** Opens a document that can't be previewed. */
  onOpenDocument?: (absolutePath: string) => void;
  preview?: PreviewHost;
  /** Takes the place of the request while the job is being created. */
  starting?: ReactNode;
  onOpenMcpServers?: () => void;
  /** A new function lists the folder again. */
  onDeskListing?: (
    folder: string,
    options?: { directory: string; filter: string },
  ) => Promise<DeskListing>;
  /** Without it there is no desk, and the screen is a plain composer. */
  onThumbnail?: ThumbnailSource;
  recentFolders?: readonly RecentFolder[];
}
