import { join } from "node:path";
import { onTestFinished, vi } from "vitest";
import { AgentManager, type AgentManagerOptions } from "../tasks/agent-manager.ts";
import type { SpawnOptions } from "../tasks/launcher.ts";
import { NO_SESSION_STORE, type SessionSummary } from "../tasks/session-store.ts";
import { JobWorker, type JobWorkerOptions } from "../worker/job-worker.ts";

/**
 * A manager over the small agent, whose store lists every job that was ever started. Its processes
 * end with the running test, and what they write to the standard error stream is not shown.
 */
export function startManager(
  options: Partial<AgentManagerOptions> = {},
  workerOptions: Partial<JobWorkerOptions> = {},
) {
  const saved: SessionSummary[] = [];
  const launches: SpawnOptions[] = [];
  const workers: JobWorker[] = [];
  const notes: unknown[][] = [];
  /** Called at each start of a process, before that is ready. */
  const onLaunch = vi.fn();
  const manager = new AgentManager({
    async workerFactory(jobId, launch) {
      const { title, workspaceRoot, resume, model, thinkingLevel } = launch;
      launches.push(launch);
      if (!resume) {
        const sessionPath = `/sessions/${jobId}`;
        saved.push({ agentId: jobId, sessionPath, workspaceRoot, title, lastActivityAt: 1 });
      }
      const worker = new JobWorker({
        jobId,
        workspaceRoot,
        ...(!resume && { create: { title } }),
        ...(model !== undefined && { model }),
        ...(thinkingLevel !== undefined && { thinkingLevel }),
        bin: join(import.meta.dirname, "conversing-agent.ts"),
        ...workerOptions,
      });
      workers.push(worker);
      onLaunch();
      return worker;
    },
    sessionStore: {
      ...NO_SESSION_STORE,
      listAll: async () => [...saved],
      appendNote: async (...note) => void notes.push(note),
      delete: async (path) => {
        saved.splice(
          saved.findIndex(({ sessionPath }) => sessionPath === path),
          1,
        );
      },
    },
    ...options,
  });
  const stderr = vi.spyOn(process.stderr, "write").mockReturnValue(true);
  onTestFinished(async () => {
    await manager.disposeAll();
    stderr.mockRestore();
  });
  return { manager, saved, launches, workers, notes, onLaunch };
}
