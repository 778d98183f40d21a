import { mkdir, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { FsBroker } from "@kyr/agent-runtime/files/fs-broker.ts";
import type { WatchEvent } from "@kyr/agent-runtime/files/fs-watch.ts";
import type { AgentManager } from "@kyr/agent-runtime/tasks/agent-manager.ts";
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import type { AgentDescriptor } from "@kyr/desktop-protocol/records.ts";
import { hasCode } from "@kyr/node-kit/files.ts";
import { assertAnswers } from "@kyr/node-kit/folder-state.ts";
import { removeTree } from "@kyr/node-kit/remove-tree.ts";
import type { HarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import {
  createFilesModeWorkspace,
  removeFilesModeWorkspace,
} from "../workspaces/document-import.ts";
import { createManagedWorkspace, removeManagedWorkspace } from "../workspaces/managed-workspace.ts";
import { readSampleAgreement, SAMPLE_AGREEMENT_NAME } from "../workspaces/sample-agreement.ts";
import { documentsIn } from "../workspaces/task-documents.ts";
import type { WiringContext } from "./wiring-context.ts";

/** What managing the workspaces of jobs needs. */
export interface JobWorkspaceServices {
  agentManager: AgentManager;
  fsBroker: FsBroker;
  harnessPaths: HarnessPaths;
  /** The scratch folder of each workspace, by its absolute path. The file broker reads this map. */
  workspaceScratchByRoot: Map<string, string>;
  sampleAgreementPath: string;
  broadcast: (event: DesktopEvent) => void;
}

/** What an app-managed workspace starts with: picked documents, the sample, or nothing. */
export interface WorkspacePurpose {
  documents?: readonly string[] | undefined;
  sampleAgreement?: true | undefined;
}

/**
 * The folders in which jobs work. Those that the app made itself end with their job, and have a
 * scratch folder beside them; a folder of the person's own is never touched.
 */
export function createJobWorkspaces(services: JobWorkspaceServices, context: WiringContext) {
  const { agentManager, fsBroker, harnessPaths, workspaceScratchByRoot, broadcast } = services;
  const { workspaceRootByAgent } = context;
  const { scratchDir } = harnessPaths.state;
  const { isOwn, remove, startInOwn } = createOwnWorkspaces(services, context);
  const unwatchByAgent = new Map<string, () => void>();

  /** Notes where a job works, and returns its scratch folder if it has one. */
  function registerRoot(agentId: string, root: string): string | undefined {
    workspaceRootByAgent.set(agentId, root);
    if (!isOwn(root)) return undefined;
    const scratch = join(scratchDir, agentId);
    workspaceScratchByRoot.set(resolve(root), scratch);
    return scratch;
  }

  /**
   * Broadcasts every change in the job's folders, and every failure of their watchers. When all
   * programs together have used up the system's watches, the job goes on without: its documents are
   * compared with the disk before they are saved in any case.
   */
  async function watch(agentId: string, root: string, scratch: string | undefined) {
    const report = (event: WatchEvent) => {
      if (event.type === "error") console.warn(`[main] changes in ${event.root} go unseen`, event);
      broadcast({ type: "fs-changed", agentId, root });
    };
    const stopped = new AbortController();
    const stopAll = () => stopped.abort();
    unwatch(agentId);
    unwatchByAgent.set(agentId, stopAll);
    const follow = async (folder: string) => {
      try {
        const stop = await fsBroker.watch(folder, report);
        if (stopped.signal.aborted) stop();
        else stopped.signal.addEventListener("abort", stop);
      } catch (error) {
        if (!hasCode(error, "ENOSPC", "EMFILE")) throw error;
        console.warn(`[main] changes in ${folder} go unseen`, error);
      }
    };
    try {
      await follow(root);
      if (scratch === undefined) return;
      await mkdir(scratch, { recursive: true });
      await follow(scratch);
    } catch (error) {
      stopAll();
      if (unwatchByAgent.get(agentId) === stopAll) unwatchByAgent.delete(agentId);
      throw error;
    }
  }

  /**
   * Follows the folders of a job whose agent can't start, for example without a sign-in: its documents
   * are read and edited all the same. Never rejects.
   */
  async function watchWithoutAgent(agentId: string): Promise<void> {
    const root = workspaceRootByAgent.get(agentId);
    if (root === undefined || unwatchByAgent.has(agentId)) return;
    try {
      if ((await assertAnswers(root)) === "folder")
        await watch(agentId, root, registerRoot(agentId, root));
    } catch (error) {
      console.warn(`[main] changes in ${root} go unseen`, error);
    }
  }

  /** Follows the folders of a job once it is open. If that fails, the job is closed again. */
  async function attachWorkspaceWatch(
    pending: Promise<AgentDescriptor>,
    { newJob }: { newJob: boolean },
  ): Promise<AgentDescriptor> {
    const agent = await pending;
    const { id, workspaceRoot: root } = agent;
    const scratch = registerRoot(id, root);
    try {
      await watch(id, root, scratch);
      return agent;
    } catch (error) {
      // A saved job goes on to exist, perhaps with documents on screen.
      if (newJob) context.forgetJob(id);
      await agentManager.closeAgent(id).catch((failure) => {
        console.error(`[main] the task ${id} could not be closed`, failure);
      });
      if (scratch !== undefined) {
        workspaceScratchByRoot.delete(resolve(root));
        if (newJob) await removeTree(scratch);
      }
      throw error;
    }
  }

  function unwatch(agentId: string): void {
    unwatchByAgent.get(agentId)?.();
    unwatchByAgent.delete(agentId);
  }

  async function rootOf(agentId: string): Promise<string | undefined> {
    const known = workspaceRootByAgent.get(agentId);
    if (known !== undefined) return known;
    const agents = await agentManager.listAgents();
    return agents.find(({ id }) => id === agentId)?.workspaceRoot;
  }

  /** The documents that are deleted with a job, because the app made their folder. */
  async function documentsOf(agentId: string): Promise<string[]> {
    const root = await rootOf(agentId);
    if (root === undefined || !isOwn(root)) return [];
    return (await documentsIn([join(scratchDir, agentId), root])).map(({ name }) => name);
  }

  /**
   * Forgets a deleted job and removes what the app made for it. A workspace in which another job
   * works stays.
   */
  async function release(agentId: string, root: string | undefined): Promise<void> {
    unwatch(agentId);
    context.forgetJob(agentId);
    if (root === undefined || !isOwn(root)) return;
    const agents = await agentManager.listAgents();
    const heir = agents.find(({ workspaceRoot }) => resolve(workspaceRoot) === resolve(root));
    if (heir) {
      workspaceScratchByRoot.set(resolve(root), join(scratchDir, heir.id));
    } else {
      workspaceScratchByRoot.delete(resolve(root));
      // A second deletion of the job may have been faster.
      if (isOwn(root)) await remove(root);
    }
    await removeTree(join(scratchDir, agentId));
  }

  return {
    registerRoot,
    attachWorkspaceWatch,
    watchWithoutAgent,
    unwatch,
    rootOf,
    documentsOf,
    release,
    startInOwn,
  };
}

/** Recognises, creates and removes the workspaces that the app makes itself. */
function createOwnWorkspaces(services: JobWorkspaceServices, context: WiringContext) {
  const { documentImport, isManagedWorkspace } = context;
  const { jobWorkspacesDir } = services.harnessPaths.state;

  const isOwn = (root: string) => documentImport.isLinkedRoot(root) || isManagedWorkspace(root);

  async function remove(root: string): Promise<void> {
    if (documentImport.isLinkedRoot(root)) await removeFilesModeWorkspace(root);
    else await removeManagedWorkspace(root, jobWorkspacesDir);
  }

  /** Makes a workspace and starts a job in it. If that fails, the workspace goes again. */
  async function startInOwn(
    { documents = [], sampleAgreement }: WorkspacePurpose,
    start: (workspaceRoot: string) => Promise<AgentDescriptor>,
  ): Promise<AgentDescriptor> {
    const root =
      documents.length > 0
        ? (await createFilesModeWorkspace(documentImport, documents)).workspaceRoot
        : await createManagedWorkspace(jobWorkspacesDir, sampleAgreement === true);
    try {
      if (sampleAgreement) {
        const bytes = await readSampleAgreement(services.sampleAgreementPath);
        await writeFile(join(root, SAMPLE_AGREEMENT_NAME), bytes, { flag: "wx", mode: 0o600 });
      }
      return await start(root);
    } catch (cause) {
      await remove(root).catch((error: unknown) => {
        throw new AggregateError([cause, error], describeError(cause), { cause });
      });
      throw cause;
    }
  }

  return { isOwn, remove, startInOwn };
}
