import { realpath } from "node:fs/promises";
import { join } from "node:path";
import type { FsBroker } from "@kyr/agent-runtime/files/fs-broker.ts";
import type { AgentManager } from "@kyr/agent-runtime/tasks/agent-manager.ts";
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import type { NativeDialogs } from "../window/native-dialogs.ts";
import { type DeskListingOptions, listDesk, withFilesBefore } from "../workspaces/desk.ts";
import { checkDocuments, importDroppedDocuments } from "../workspaces/document-import.ts";
import type { OutsideDocuments } from "../workspaces/external-links.ts";
import {
  documentOpenPath,
  isSupportedExternalFileLinkTarget,
  localFileLinkPath,
} from "../workspaces/external-links.ts";
import { readSampleAgreement } from "../workspaces/sample-agreement.ts";
import { documentsIn } from "../workspaces/task-documents.ts";
import type { WiringContext } from "./wiring-context.ts";

/** What the methods of the desk need. */
export interface DeskServices
  extends Pick<NativeDialogs, "chooseDirectory" | "chooseDocumentFile"> {
  agentManager: Pick<AgentManager, "listAgents" | "refreshGrantsBeforeNextTurn">;
  fsBroker: FsBroker;
  outsideDocuments: OutsideDocuments;
  /** Returns a PNG data URL. */
  renderThumbnail: (path: string) => Promise<string>;
  sampleAgreementPath: string;
  /** Opens a file or an address in the program that the system has for it. */
  openExternalLink: (target: string) => Promise<void>;
  broadcast: (event: DesktopEvent) => void;
}

type DeskMethods = Pick<
  DesktopApi,
  | "chooseWorkspaceRoot"
  | "deskListing"
  | "documentThumbnail"
  | "checkDocuments"
  | "prepareSampleAgreement"
  | "chooseDocument"
  | "importDroppedDocuments"
  | "openExternalLink"
>;

const NOTHING_LISTED = {
  groups: [],
  truncated: false,
  summary: { documentCount: 0, folderCount: 0, countsTruncated: false },
};

/**
 * The desktop methods that bring in folders and documents, and that open things outside the app. A
 * page can pass any path, so the paths that the person picked or the app listed are remembered.
 */
export function createDeskMethods(services: DeskServices, context: WiringContext): DeskMethods {
  const { documentImport, deskFiles } = context;

  async function acceptForNewJob(paths: readonly string[]): Promise<string[]> {
    const accepted = await checkDocuments(documentImport, paths, { forExistingJob: false });
    for (const path of accepted) deskFiles.add(path);
    return accepted;
  }

  async function isKnownFolder(folder: string): Promise<boolean> {
    if (context.chosenFolders.has(folder)) return true;
    if (context.workspaceRootByAgent.values().some((root) => root === folder)) return true;
    const agents = await services.agentManager.listAgents();
    return agents.some(({ workspaceRoot }) => workspaceRoot === folder);
  }

  /**
   * Lists a folder, and with one that the app made for a task also the documents that only the task has,
   * wherever they lie. Of a task without a folder, the desk shows nothing else.
   */
  async function listFolder(folder: string, options: DeskListingOptions = {}) {
    const listing = await listDesk(folder, options);
    const scratch = services.fsBroker.scratchFor(folder);
    if (scratch === undefined || options.directory) return listing;
    const documents = (await documentsIn([scratch, folder])).map(({ folder: place, name }) => {
      const absolutePath = join(place, name);
      return { name, path: place === folder ? name : absolutePath, absolutePath };
    });
    const own = context.isManagedWorkspace(folder) ? { ...listing, ...NOTHING_LISTED } : listing;
    return withFilesBefore(own, documents, options.filter);
  }

  return {
    async chooseWorkspaceRoot() {
      const chosen = await services.chooseDirectory();
      if (chosen === null) return null;
      const root = await realpath(chosen);
      context.assertNotManagedWorkspace(root);
      await context.assertNotDeniedWorkspace(root);
      context.chosenFolders.add(root);
      return root;
    },

    async deskListing(folder, options) {
      if (!(await isKnownFolder(folder))) {
        throw new Error(
          `deskListing: ${folder} is not a folder the person chose or a task works in`,
        );
      }
      const listing = await listFolder(folder, options);
      const { groups, workingFiles = [] } = listing;
      for (const file of [...groups.flatMap(({ files }) => files), ...workingFiles]) {
        if (!file.missing) deskFiles.add(file.absolutePath);
      }
      return listing;
    },

    async documentThumbnail(file) {
      if (!deskFiles.has(file)) {
        throw new Error(`documentThumbnail: ${file} is not a document this app listed or checked`);
      }
      return services.renderThumbnail(await services.outsideDocuments.resolvePreview(file));
    },

    checkDocuments: acceptForNewJob,

    /** Throws when the sample job could not be started. */
    async prepareSampleAgreement() {
      await readSampleAgreement(services.sampleAgreementPath);
    },

    async chooseDocument() {
      const chosen = await services.chooseDocumentFile();
      if (chosen === null) return null;
      const [accepted] = await acceptForNewJob([chosen]);
      if (accepted !== undefined) return accepted;
      throw new Error(`chooseDocument: checking ${chosen} answered nothing`);
    },

    async importDroppedDocuments(paths, workspaceRoot) {
      const added = await importDroppedDocuments(documentImport, paths, workspaceRoot);
      for (const [agentId, root] of context.workspaceRootByAgent) {
        if (root === added.workspaceRoot) {
          services.agentManager.refreshGrantsBeforeNextTurn(agentId);
        }
      }
      return added;
    },

    /** With a job, a document that the app can show opens in the app. */
    async openExternalLink(target, agentId) {
      if (agentId === undefined || !isSupportedExternalFileLinkTarget(target)) {
        return services.openExternalLink(target);
      }
      const root = context.requireWorkspaceRoot(agentId);
      const { fsBroker, outsideDocuments } = services;
      const path = localFileLinkPath(target);
      const document = await documentOpenPath(fsBroker, outsideDocuments, root, path);
      services.broadcast({ type: "external-document-open-requested", agentId, ...document });
    },
  };
}
