import { realpath } from "node:fs/promises";
import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import { checkDocuments, importDroppedDocuments } from "../workspaces/document-import.ts";
import {
  isSupportedExternalFileLinkTarget,
  localFileLinkPath,
} from "../workspaces/external-links.ts";
import { readSampleAgreement } from "../workspaces/sample-agreement.ts";
import type { WiringContext } from "./wiring-context.ts";

type DeskMethods = Pick<
  DesktopApi,
  | "chooseWorkspaceRoot"
  | "documentThumbnail"
  | "checkDocuments"
  | "prepareSampleAgreement"
  | "chooseDocument"
  | "importDroppedDocuments"
  | "openExternalLink"
>;

/**
 * The desktop methods that bring folders and documents in, and those that lead out of the app. A page
 * may name any path, so each thing that the person picked or that the app listed is remembered.
 */
export function createDeskMethods(context: WiringContext): DeskMethods {
  const { documentImport, deskFiles, outsideDocuments } = context;

  async function acceptForNewTask(paths: readonly string[]): Promise<string[]> {
    const accepted = await checkDocuments(documentImport, paths, { forExistingJob: false });
    for (const path of accepted) deskFiles.add(path);
    return accepted;
  }

  return {
    async chooseWorkspaceRoot() {
      const chosen = await context.chooseDirectory();
      if (chosen === null) return null;
      const root = await realpath(chosen);
      context.assertNotManagedWorkspace(root);
      context.assertNotDeniedWorkspace(root);
      context.chosenFolders.add(root);
      return root;
    },

    async documentThumbnail(file) {
      if (!deskFiles.has(file)) {
        throw new Error(`documentThumbnail: ${file} is not a document this app listed or checked`);
      }
      return context.renderThumbnail(await outsideDocuments.resolvePreview(file));
    },

    checkDocuments: acceptForNewTask,

    /** Fails when the sample task could not be started. */
    async prepareSampleAgreement() {
      await readSampleAgreement(context.sampleAgreementPath);
    },

    async chooseDocument() {
      const chosen = await context.chooseDocumentFile();
      if (chosen === null) return null;
      const [accepted] = await acceptForNewTask([chosen]);
      if (accepted !== undefined) return accepted;
      throw new Error(`chooseDocument: checking ${chosen} answered nothing`);
    },

    async importDroppedDocuments(paths, workspaceRoot) {
      const added = await importDroppedDocuments(documentImport, paths, workspaceRoot);
      for (const [agentId, root] of context.workspaceRootByAgent) {
        if (root === added.workspaceRoot) {
          context.agentManager.refreshGrantsBeforeNextTurn(agentId);
        }
      }
      return added;
    },

    /** With a task, a document that the app can show opens in the app. */
    async openExternalLink(target, agentId) {
      if (agentId === undefined || !isSupportedExternalFileLinkTarget(target)) {
        return context.openExternalLink(target);
      }
      const root = context.requireWorkspaceRoot(agentId);
      const docPath = localFileLinkPath(target);
      const outside = await context.outsidePath(root, docPath);
      if (outside === undefined) await context.fsBroker.resolve(root, docPath);
      context.broadcast({
        type: "external-document-open-requested",
        agentId,
        docPath,
        readOnly: outside !== undefined,
      });
    },
  };
}
