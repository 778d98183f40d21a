import { basename, resolve } from "node:path";
import type { FsBroker } from "@kyr/agent-runtime/files/fs-broker.ts";
import { markOutsideWorkspace } from "@kyr/desktop-protocol/ipc-errors.ts";
import type { AgentDescriptor } from "@kyr/desktop-protocol/records.ts";
import { filesModeWorkdirMatcher } from "@kyr/harness/added-files.ts";
import { isDeniedRead } from "@kyr/harness/sandbox/manifest.ts";
import { realpathDeepest } from "@kyr/node-kit/files.ts";
import { assertAnswers } from "@kyr/node-kit/folder-state.ts";
import type { HarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";

import type { DocumentImportContext } from "../workspaces/document-import.ts";
import { type OutsideDocuments, outsideDocumentPath } from "../workspaces/external-links.ts";
import type { JobRegister } from "../workspaces/job-register.ts";
import { managedWorkspaceMatcher } from "../workspaces/managed-workspace.ts";

/** The services needed by the state that all groups of desktop methods share. */
export interface ContextServices {
  harnessPaths: HarnessPaths;
  fsBroker: FsBroker;
  outsideDocuments: OutsideDocuments;
  jobRegister: JobRegister;
}

export type WiringContext = ReturnType<typeof createWiringContext>;

/** Creates the state and the guards that the desktop methods share for one run of the app. */
export function createWiringContext(services: ContextServices) {
  const { harnessPaths, fsBroker, outsideDocuments, jobRegister } = services;
  const { addedFilesDir, jobWorkspacesDir } = harnessPaths.state;
  const isManagedWorkspace = managedWorkspaceMatcher(jobWorkspacesDir);
  const documentImport: DocumentImportContext = {
    addedFilesParent: addedFilesDir,
    isLinkedRoot: filesModeWorkdirMatcher(addedFilesDir),
    harnessHome: harnessPaths.root,
    deniedReads: outsideDocuments.deniedReads,
  };
  const resumesInFlight = new Map<string, Promise<AgentDescriptor>>();

  /** A job that is being resumed can be worked with once that is over, however it ends. */
  async function afterResume(agentId: string): Promise<void> {
    await Promise.allSettled([resumesInFlight.get(agentId)]);
  }

  return {
    ...jobRegister,
    documentImport,
    isManagedWorkspace,
    /** Real paths of the folders that the person has picked. */
    chosenFolders: new Set<string>(),
    /** Absolute paths of the files that the desk may show. */
    deskFiles: new Set<string>(),

    afterResume,

    /** The same operation on a job, which waits for a resume of the job that is under way. */
    onceResumed:
      <Args extends unknown[], Result>(
        operation: (agentId: string, ...args: Args) => Promise<Result>,
      ) =>
      async (agentId: string, ...args: Args): Promise<Result> => {
        await afterResume(agentId);
        return operation(agentId, ...args);
      },

    /** Resumes a job, unless that is under way: then the caller gets the outcome of that. */
    joinResume(agentId: string, resume: () => Promise<AgentDescriptor>): Promise<AgentDescriptor> {
      const inFlight = resumesInFlight.get(agentId);
      if (inFlight) return inFlight;
      const resumed = resume().finally(() => resumesInFlight.delete(agentId));
      resumesInFlight.set(agentId, resumed);
      return resumed;
    },

    assertNotManagedWorkspace(root: string): void {
      if (!isManagedWorkspace(root)) return;
      refuseFolder(
        "This folder belongs to an existing task. Open that task or choose a different folder.",
      );
    },

    async assertNotDeniedWorkspace(root: string): Promise<void> {
      await assertAnswers(root);
      const real = realpathDeepest(resolve(root));
      if (!isDeniedRead(real, outsideDocuments.deniedReads())) return;
      refuseFolder(
        `${basename(root)} is in a location Tessary keeps from its tools. Choose a different folder.`,
      );
    },

    /** The real path of a document outside the workspace; undefined for one inside. */
    outsidePath: (root: string, subpath: string) =>
      outsideDocumentPath(fsBroker, outsideDocuments, root, subpath),
  };
}

function refuseFolder(message: string): never {
  throw markOutsideWorkspace(new Error(message));
}
