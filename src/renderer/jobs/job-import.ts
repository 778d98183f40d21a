import type { Projection } from "@kyr/agent-ui/inbox/external-session-picker.tsx";
import type { ExternalSession } from "@kyr/desktop-protocol/results.ts";
import { desktop } from "../shared/desktop.ts";
import { findAgent } from "../shared/jobs.ts";
import { undoDelete } from "./job-deletion.ts";
import { selectAgent } from "./navigation.ts";

/** Copies a conversation of another assistant into a new job and shows it. Rejects when a step fails. */
export async function importExternalSession(
  { source, file, workdir }: ExternalSession,
  projection: Projection,
  allowDuplicate: boolean,
): Promise<void> {
  const job = await desktop().importExternalSession(
    source,
    file,
    workdir,
    projection,
    allowDuplicate,
  );
  await resumeAndSelect(job.id);
}

/** Shows the job that an earlier import of either source made, even while its deletion is pending. */
export async function openImportedClaudeCodeSession(agentId: string): Promise<void> {
  if (!findAgent(agentId)) return resumeAndSelect(agentId);
  undoDelete(agentId);
  selectAgent(agentId);
}

async function resumeAndSelect(agentId: string): Promise<void> {
  await desktop().resumeAgent(agentId);
  selectAgent(agentId, { alreadyLive: true });
}
