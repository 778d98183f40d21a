import { revisionOf } from "@kyr/agent-protocol/live-document-paths.ts";
import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import type {
  FileExistence,
  OpenDocumentObservation,
  OpenDocumentState,
  SaveOutcome,
  SettleOutcome,
} from "@kyr/desktop-protocol/results.ts";
import { MalformedPdfError } from "@kyr/docbundle/errors.ts";
import { enumeratePdfRevisions, type PdfRevision } from "@kyr/docbundle/pdf-revisions.ts";
import { isMissing, unlessMissing } from "@kyr/node-kit/files.ts";
import { JoiningQueue } from "@kyr/node-kit/keyed-queue.ts";
import type { BaseRevision } from "../live-documents/disk-revisions.ts";
import type { LiveSaveOutcome, SaveOptions } from "../live-documents/live-document-save.ts";
import type { DocumentSource } from "../live-documents/page-document-source.ts";
import type { NativeDialogs } from "../window/native-dialogs.ts";
import { spelledAsOnDisk } from "../workspaces/external-links.ts";
import {
  createDocumentOpener,
  createDocumentReader,
  type DocumentOpenerServices,
} from "./document-reader.ts";
import { createVersionRestorer, type RestoreServices } from "./version-restore.ts";
import type { WiringContext } from "./wiring-context.ts";

/** What the methods on documents need. */
export interface DocumentServices
  extends RestoreServices,
    DocumentOpenerServices,
    Pick<NativeDialogs, "askAboutUnsavedChanges"> {
  /** The sources of the main page and of the native viewers, in order of priority. */
  windowSources: readonly DocumentSource[];
  /** Both resolve with null when no document is on screen. */
  saveOnScreen(options?: SaveOptions): Promise<LiveSaveOutcome | null>;
  dirtyOnScreen(): Promise<OpenDocumentState | null>;
  settleForPage(mayAsk: boolean, givenUp?: string): Promise<SettleOutcome>;
  keepEdits(): Promise<void>;
}

type DocumentMethods = Pick<
  DesktopApi,
  | "readFileBytes"
  | "readDocumentBytes"
  | "openDocumentBytes"
  | "fsExists"
  | "observeOpenDocument"
  | "listDocumentVersions"
  | "readDocumentVersion"
  | "restoreDocumentVersion"
  | "saveOpenDocument"
  | "openDocumentDirty"
  | "settleEdits"
  | "keepEdits"
  | "confirmDiscardUnsavedChanges"
  | "setLiveDocument"
>;

/** The desktop methods that read, save and restore documents. Pages never touch the disk. */
export function createDocumentMethods(
  services: DocumentServices,
  context: WiringContext,
): DocumentMethods {
  const { fsBroker, diskRevisions, windowDocumentSource } = services;
  const { requireWorkspaceRoot: rootOf } = context;
  const reader = createDocumentReader(services, context);
  const openDocument = createDocumentOpener(services, context);
  const observations = new JoiningQueue<OpenDocumentObservation>();

  /** Reads the file inside the document's queue, so that no save of it is half done. */
  async function observe(agentId: string, subpath: string): Promise<OpenDocumentObservation> {
    const root = rootOf(agentId);
    try {
      const key = await diskRevisions.keyFor(root, subpath);
      return await diskRevisions.serialize(key, async () => {
        const base = baseOnScreen(services, key, agentId, subpath);
        if (!base) return { kind: "not-open" };
        const disk = revisionOf((await reader.readDocumentFile(root, subpath)).bytes);
        if (disk === base.revision) return { kind: "unchanged" };
        // The person may soon be asked which version survives, and until then nothing is saved.
        void services.keepEdits();
        return { kind: "moved", disk };
      });
    } catch (error) {
      if (isMissing(error)) return { kind: "missing" };
      throw error;
    }
  }

  return {
    readFileBytes: async (agentId, subpath) => fsBroker.readFileBytes(rootOf(agentId), subpath),
    readDocumentBytes: async (agentId, subpath) =>
      reader.readCurrentDocumentBytes(rootOf(agentId), subpath),

    async openDocumentBytes(agentId, subpath) {
      const root = rootOf(agentId);
      const opened = await openDocument(root, subpath);
      const { recordBase, agentSince, damage, uncount, ...read } = opened;
      if (damage) throw damage;
      // A text editor can open any text.
      uncount?.();
      const key = await diskRevisions.keyFor(root, subpath);
      const since = agentSince(diskRevisions.base(key, windowDocumentSource.id)?.revision);
      recordBase(windowDocumentSource.id);
      return { ...read, ...(since !== undefined && { agentSince: since }) };
    },

    async fsExists(agentId, subpath) {
      const root = rootOf(agentId);
      const path = await spelledAsOnDisk(root, subpath);
      const outside = await unlessMissing(context.outsidePath(root, path));
      if (outside === null) return { exists: false };
      const found: FileExistence =
        outside === undefined
          ? await fsBroker.exists(root, path)
          : { exists: true, kind: "file", readOnly: true };
      return found.exists && path !== subpath ? { ...found, path } : found;
    },

    // In a busy folder, looks at a large document would otherwise queue up before its saves.
    observeOpenDocument: (agentId, subpath) =>
      observations.run(`${agentId} ${subpath}`, () => observe(agentId, subpath)),

    async listDocumentVersions(agentId, subpath) {
      const { bytes } = await reader.readDocumentFile(rootOf(agentId), subpath);
      return revisionsIfKnown(bytes).map(({ hash, size }, index, { length }) => ({
        version: index + 1,
        hash,
        size,
        isCurrent: index === length - 1,
      }));
    },
    readDocumentVersion: async (agentId, subpath, version) =>
      reader.readVersionBytes(rootOf(agentId), subpath, version),
    restoreDocumentVersion: createVersionRestorer(services, context),

    async saveOpenDocument(options) {
      const outcome = await services.saveOnScreen(options);
      return outcome && saveAnswerOf(outcome);
    },
    openDocumentDirty: () => services.dirtyOnScreen(),
    settleEdits: (mayAsk, givenUp) => services.settleForPage(mayAsk, givenUp),
    keepEdits: () => services.keepEdits(),
    confirmDiscardUnsavedChanges: (docPath) => services.askAboutUnsavedChanges(docPath),
    setLiveDocument: async (live) => windowDocumentSource.announce(live),
  };
}

/** The revisions of a PDF; none when it is too damaged to tell them apart. */
function revisionsIfKnown(bytes: Uint8Array): PdfRevision[] {
  try {
    return enumeratePdfRevisions(bytes);
  } catch (error) {
    if (error instanceof MalformedPdfError) return [];
    throw error;
  }
}

/**
 * The base revision of the copy on screen, taken from the source that announces the document. A
 * read-only document is never announced, so the first source that opened it is used instead.
 */
function baseOnScreen(
  { windowSources, diskRevisions }: DocumentServices,
  key: string,
  agentId: string,
  subpath: string,
): BaseRevision | undefined {
  const openers = windowSources.filter(({ id }) => diskRevisions.base(key, id));
  const holder = openers.find((source) => {
    const announcement = source.current()?.announcement;
    return announcement?.agentId === agentId && announcement.docPath === subpath;
  });
  const source = holder ?? openers[0];
  return source && diskRevisions.base(key, source.id);
}

function saveAnswerOf(outcome: LiveSaveOutcome): SaveOutcome {
  if (outcome.status === "conflict") {
    return { status: "conflict", docPath: outcome.docPath, disk: outcome.disk };
  }
  const { path: docPath, bytes, version, markSavedError } = outcome.result;
  const common = { docPath, ...(markSavedError !== undefined && { markSavedError }) };
  if (outcome.status === "unchanged") return { status: "unchanged", ...common };
  return { status: "saved", ...common, bytes, ...(version !== undefined && { version }) };
}
