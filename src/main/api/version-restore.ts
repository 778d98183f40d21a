/*
 * Cuts a PDF in a task's workspace back to one of its earlier revisions and tells the rest of the
 * app about it. The restorer first refuses files that are outside the workspace or open in the
 * main page, then checks and rewrites the file within the queue that diskRevisions keeps for it.
 * What follows the write, refreshing the store and notifying the agent, can fail without failing
 * the restore: those errors travel in the result. The broadcast comes last.
 */
import { resolve } from "node:path";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { AgentManager } from "@kyr/agent-runtime/tasks/agent-manager.ts";
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import { markOutsideWorkspace } from "@kyr/desktop-protocol/ipc-errors.ts";
import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import {
  enumeratePdfRevisions,
  type PdfRevision,
  sliceRevision,
} from "@kyr/docbundle/pdf-revisions.ts";
import { readForUpdate } from "@kyr/node-kit/atomic-write.ts";
import { isReadOnly } from "@kyr/node-kit/files.ts";
import type { PageDocumentSource } from "../live-documents/page-document-source.ts";
import { type DocumentReaderServices, requireRevision } from "./document-reader.ts";
import type { WiringContext } from "./wiring-context.ts";

/** What restoring a version needs. */
export interface RestoreServices extends DocumentReaderServices {
  /** The source that stands for the main page. */
  windowDocumentSource: PageDocumentSource;
  agentManager: Pick<AgentManager, "postNotice">;
  broadcast: (event: DesktopEvent) => void;
}

/** The version to go back to, and what the person's version list said about the file. */
interface Restore {
  subpath: string;
  version: number;
  /**
   * The hash that the chosen revision had in the list. It must still match when the file is cut.
   */
  expectedHash: string;
  /**
   * The number of revisions in the whole list, which catches revisions added after it was read.
   */
  expectedCount: number;
}

/** Creates the desktop method that cuts a PDF back to an earlier revision. */
export function createVersionRestorer(
  services: RestoreServices,
  context: WiringContext,
): DesktopApi["restoreDocumentVersion"] {
  const { fsBroker, diskRevisions } = services;

  // Compares resolved paths, so "./a.pdf" and "a.pdf" under the same root count as one document.
  // It is false when the main page shows nothing or its task has no known root.
  function isOpenInMainPage(root: string, subpath: string): boolean {
    const live = services.windowDocumentSource.announcement();
    const liveRoot = live && context.workspaceRootByAgent.get(live.agentId);
    return !!live && !!liveRoot && resolve(liveRoot, live.docPath) === resolve(root, subpath);
  }

  return async (agentId, subpath, version, expectedHash, expectedCount) => {
    const root = context.requireWorkspaceRoot(agentId);
    if ((await context.outsidePath(root, subpath)) !== undefined) {
      throw markOutsideWorkspace(
        new Error(`"${subpath}" is outside this task's workspace, so it is read-only here.`),
      );
    }
    if (isOpenInMainPage(root, subpath)) {
      throw new Error(
        `"${subpath}" is open in the viewer, which holds the document in memory. Restoring version ${version} underneath it would leave that copy describing content no longer on disk, and its next save would write the restore back out. Close the document first.`,
      );
    }
    const path = await fsBroker.resolve(root, subpath);
    // Reading, checking and writing happen inside one queued step, so other work queued under the
    // same key can't come between them.
    const { hash, size } = await diskRevisions.serialize(
      await diskRevisions.keyFor(root, subpath),
      () => cutBack(path, { subpath, version, expectedHash, expectedCount }),
    );

    // From here on the file is already cut. A throw would tell the caller that the restore failed,
    // so errors are collected instead.
    const storeRefreshError = await failureOf(() =>
      context.bundleServiceForAgent(agentId).forFile(subpath),
    );
    const agentNoticeError = await failureOf(() =>
      services.agentManager.postNotice(
        agentId,
        `${subpath} was cut back to revision ${version} of its version history. Revisions after ${version} are now gone from the file. Anything you know about this document from before now may no longer hold — re-read it before acting on it.`,
      ),
    );
    const change = { docPath: subpath, version, origin: "restore" } as const;
    services.broadcast({ type: "fs-changed", agentId, root, change });
    // The chosen revision is now the last one in the file, hence isCurrent. The error fields are
    // present only when their step failed.
    return {
      version,
      hash,
      size,
      isCurrent: true,
      ...(agentNoticeError !== undefined && { agentNoticeError }),
      ...(storeRefreshError !== undefined && { storeRefreshError }),
    };
  };
}

async function cutBack(path: string, restore: Restore): Promise<PdfRevision> {
  const { subpath, version, expectedHash, expectedCount } = restore;
  if (await isReadOnly(path)) throw new Error(`"${subpath}" is read-only. Nothing was written.`);
  const file = await readForUpdate(path);
  const revisions = enumeratePdfRevisions(file.bytes);
  // A matching hash alone isn't enough. If the list had 3 revisions and the file now has 4,
  // revision 2 may be unchanged, yet cutting back to it would also drop a fourth that the person
  // never saw.
  if (revisions.length !== expectedCount) {
    throw new Error(
      `"${subpath}" now has ${revisions.length} revision(s); the caller's listing had ${expectedCount}. Re-open the version list and try again.`,
    );
  }
  const revision = requireRevision(subpath, revisions, version);
  // The count can stay the same while the content differs, for example when the file was replaced
  // by another with as many revisions.
  if (revision.hash !== expectedHash) {
    throw new Error(
      `"${subpath}" changed since its version list was read; version ${version} no longer has the expected content. Re-open the version list and try again.`,
    );
  }
  // If another program wrote the file meanwhile, repeat the checks on its new content.
  return (await file.replace(sliceRevision(file.bytes, revision)))
    ? revision
    : cutBack(path, restore);
}

/** The message of a step that may fail without undoing the restore. */
async function failureOf(step: () => Promise<unknown>): Promise<string | undefined> {
  // Gives undefined on success, which the caller uses to leave the field out of its result.
  try {
    await step();
    return undefined;
  } catch (error) {
    return describeError(error);
  }
}
