import { basename } from "node:path";
import type { AgentDescriptor } from "@kyr/agent-protocol/domain.ts";
import { folderState } from "@kyr/node-kit/folder-state.ts";
import type { SessionSummary } from "./session-store.ts";

/** What distinguishes the workspaces that the app itself makes. */
export interface WorkspaceTests {
  /** Whether a folder holds links to documents that were picked by hand. */
  isLinkedRoot(root: string): boolean;
  /** Whether the app made a folder for a job that had none. */
  isEmptyWorkspaceRoot(root: string): boolean;
}

/** The members of a descriptor that say what kind of workspace a job has. */
export function workspaceKind(root: string, tests: WorkspaceTests): Partial<AgentDescriptor> {
  return {
    ...(tests.isLinkedRoot(root) && { linkedFiles: true }),
    ...managedFields(root, tests),
  };
}

function managedFields(root: string, tests: WorkspaceTests): Partial<AgentDescriptor> {
  if (!tests.isEmptyWorkspaceRoot(root)) return {};
  const isSample = basename(root).startsWith("job-sample-");
  return { emptyWorkspace: true, ...(isSample && { sampleAgreement: true }) };
}

/** How long the list of jobs waits for a folder. */
const PATIENCE_MS = 300;

/** Describes a job that is only saved. A folder that doesn't answer counts as being there. */
export async function toIdleDescriptor(
  summary: Omit<SessionSummary, "sessionPath">,
  tests: WorkspaceTests,
): Promise<AgentDescriptor> {
  const { agentId, title, workspaceRoot, lastActivityAt, model } = summary;
  const state = await folderState(workspaceRoot, PATIENCE_MS);
  return {
    id: agentId,
    title,
    workspaceRoot,
    ...workspaceKind(workspaceRoot, tests),
    status: state === "other" ? "disappeared" : "idle-resumable",
    lastActivityAt,
    seen: true,
    ...(model !== undefined && { model }),
  };
}
