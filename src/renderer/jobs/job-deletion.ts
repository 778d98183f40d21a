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
  /** Whether the person is being asked about the documents that would go with it. */
  isAsked: boolean;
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
 * first, because that document outlives the job. If they can't be, or if documents would be deleted with the
 * job, the person decides.
 */
export function requestDelete(agentId: string): void {
  if (isPending(agentId)) return;
  const agent = findAgent(agentId);
  if (!agent) throw new Error(`requestDelete: no task ${agentId} in the list`);
  const hide = async () => {
    if (isPending(agentId)) return;
    const entry = { id: agentId, title: agent.title, isAsked: true, committed: false };
    pendingDeletes.update((list) => [...list, entry]);
    const isKept = await desktop()
      .askToKeepJob(agentId)
      .catch((error) => {
        reportIpcError("askToKeepJob", error);
        return true;
      });
    // It may have been opened meanwhile.
    if (!pendingDeletes.get().includes(entry)) return;
    if (isKept) return undoDelete(agentId);
    deselectAgent(agentId);
    updateEntry(agentId, { isAsked: false });
  };
  if (selectedAgentId.get() === agentId) void withDirtyCheckThen(() => void hide());
  else void hide();
}

/** Drops a job's pending deletion: the person has undone it, it has failed, or the job is gone. */
export function undoDelete(agentId: string): void {
  pendingDeletes.update((list) => list.filter(({ id }) => id !== agentId));
}

/** Deletes a job for good. If that fails, the job is listed again. */
export function commitDelete(agentId: string): void {
  updateEntry(agentId, { committed: true });
  desktop()
    .deleteJob(agentId)
    .catch((error) => {
      undoDelete(agentId);
      reportIpcError("deleteJob", error);
    });
}

function updateEntry(agentId: string, change: Partial<PendingDelete>): void {
  pendingDeletes.update((list) =>
    list.map((entry) => (entry.id === agentId ? { ...entry, ...change } : entry)),
  );
}

function isPending(agentId: string): boolean {
  return pendingDeletes.get().some(({ id }) => id === agentId);
}
