import { statSync } from "node:fs";
import { basename } from "node:path";
import type { AgentDescriptor } from "@kyr/agent-protocol/domain.ts";
import type { AgentRecord } from "./agent-record.ts";
import type { SessionSummary } from "./session-store.ts";

/** What distinguishes the workspaces that the app itself makes. */
export interface WorkspaceTests {
  /** Whether a folder holds links to documents that were picked by hand. */
  isLinkedRoot(root: string): boolean;
  /** Whether the app made a folder for a task that had none. */
  isEmptyWorkspaceRoot(root: string): boolean;
}

/** The members of a descriptor that tell what kind of workspace a task has. */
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

/** Describes a task that is open, whether or not its process still runs. */
export function toDescriptor(record: AgentRecord): AgentDescriptor {
  const { id, title, workspaceRoot, accessMode, lastActivityAt, seen } = record;
  const { state, ...details } = record.runtime;
  const { model, thinkingLevel } = record.worker.snapshot().agent ?? {};
  return {
    id,
    title,
    workspaceRoot,
    ...record.workspaceKind,
    status: "running",
    accessMode,
    state,
    lastActivityAt,
    seen,
    ...details,
    ...(model && { model: model.modelId }),
    ...(typeof thinkingLevel === "string" && { thinkingLevel }),
  };
}

/** Describes a task that is only saved. */
export function toIdleDescriptor(
  summary: Omit<SessionSummary, "sessionPath">,
  tests: WorkspaceTests,
): AgentDescriptor {
  const { agentId, title, workspaceRoot, lastActivityAt, model } = summary;
  return {
    id: agentId,
    title,
    workspaceRoot,
    ...workspaceKind(workspaceRoot, tests),
    status: isFolder(workspaceRoot) ? "idle-resumable" : "disappeared",
    lastActivityAt,
    seen: true,
    ...(model !== undefined && { model }),
  };
}

function isFolder(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
}
