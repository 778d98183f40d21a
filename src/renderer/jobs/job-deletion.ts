import { withDirtyCheckThen } from "../canvas/dirty-check.ts";
import { reportIpcError } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { agents, findAgent } from "../shared/jobs.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { createStore, derive } from "../shared/store.ts";
import { deselectAgent } from "./navigation.ts";

/** A job that is hidden while its deletion can be undone, or is being carried out. */
interface PendingDelete {
  id: string;
  /** The job's title when the deletion was asked. */
  title: string;
  committed: boolean;
}

/** In the order asked, at most one for each job. A reload forgets them, and the jobs stay. */
export const pendingDeletes = createStore<readonly PendingDelete[]>([]);

/** The jobs that the sidebar shows. */
export const listedAgents = derive([agents, pendingDeletes], (all, pending) =>
  all.filter(({ id }) => !pending.some((entry) => entry.id === id)),
);

/**
 * Hides a job until its deletion is undone or committed. Edits to the document on its screen are saved
 * first, because that document outlives the job. If they can't be, the person decides.
 */
export function requestDelete(agentId: string): void {
  if (isPending(agentId)) return;
  const agent = findAgent(agentId);
  if (!agent) throw new Error(`requestDelete: no task ${agentId} in the list`);
  const hide = () => {
    if (isPending(agentId)) return;
    deselectAgent(agentId);
    pendingDeletes.update((list) => [
      ...list,
      { id: agentId, title: agent.title, committed: false },
    ]);
  };
  if (selectedAgentId.get() === agentId) void withDirtyCheckThen(hide);
  else hide();
}

/** Drops a job's pending deletion: the person has undone it, it has failed, or the job is gone. */
export function undoDelete(agentId: string): void {
  pendingDeletes.update((list) => list.filter(({ id }) => id !== agentId));
}

/** Deletes a job for good. If that fails, the job is listed again. */
export function commitDelete(agentId: string): void {
  pendingDeletes.update((list) =>
    list.map((entry) => (entry.id === agentId ? { ...entry, committed: true } : entry)),
  );
  desktop()
    .deleteJob(agentId)
    .catch((error) => {
      undoDelete(agentId);
      reportIpcError("deleteJob", error);
    });
}

function isPending(agentId: string): boolean {
  return pendingDeletes.get().some(({ id }) => id === agentId);
}
