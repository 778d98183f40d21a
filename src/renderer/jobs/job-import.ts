import type { Projection } from "@kyr/agent-ui/inbox/external-session-picker.tsx";
import type { ExternalSession } from "@kyr/desktop-protocol/results.ts";
import { desktop } from "../shared/desktop.ts";
import { findAgent } from "../shared/jobs.ts";
import { undoDelete } from "./job-deletion.ts";
import { selectAgent, watchScreen } from "./navigation.ts";

/**
 * Copies a conversation of another assistant into a new job, and shows it if the person still waits for
 * it. Rejects when a step fails.
 */
export async function importExternalSession(
  { source, file, workdir }: ExternalSession,
  projection: Projection,
  allowDuplicate: boolean,
): Promise<void> {
  const isAwaited = watchScreen();
  const job = await desktop().importExternalSession(
    source,
    file,
    workdir,
    projection,
    allowDuplicate,
  );
  await resumeAndSelect(job.id, isAwaited);
}

/** Shows the job that an earlier import of either source made, even while its deletion is pending. */
export async function openImportedClaudeCodeSession(agentId: string): Promise<void> {
  if (!findAgent(agentId)) return resumeAndSelect(agentId);
  undoDelete(agentId);
  selectAgent(agentId);
}

async function resumeAndSelect(agentId: string, isAwaited = watchScreen()): Promise<void> {
  await desktop().resumeAgent(agentId);
  if (isAwaited()) selectAgent(agentId, { alreadyLive: true });
}
