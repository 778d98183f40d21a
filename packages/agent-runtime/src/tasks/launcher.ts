import type { JobWorkerCore } from "../worker/job-worker-core.ts";
import { linkWhenReady, type WorkerLink } from "../worker/worker-launch.ts";
import type { SessionSummary } from "./session-store.ts";

/** How a job's harness is started. */
export interface SpawnOptions {
  title: string;
  workspaceRoot: string;
  /** Continue the saved job. */
  resume?: boolean;
  /** The model's id. */
  model?: string;
  thinkingLevel?: string;
  /** Leave the agent free to reach beyond the job's folder. */
  unsafe?: boolean;
}

/** Starts the harness of a job and returns its worker, which need not be ready yet. */
export type WorkerFactory = (agentId: string, options: SpawnOptions) => Promise<JobWorkerCore>;

/** The options that continue a saved job, sandboxed. */
export function resumeOptions({ title, workspaceRoot, model }: SessionSummary): SpawnOptions {
  return { title, workspaceRoot, resume: true, ...(model !== undefined && { model }) };
}

/** The one place where workers are started. It owns each until the worker is ready. */
export class Launcher {
  readonly #factory: WorkerFactory;
  /** The workers that are not ready yet, with the ids of their jobs. */
  readonly #starting = new Map<JobWorkerCore, string>();

  constructor(factory: WorkerFactory) {
    this.#factory = factory;
  }

  async launch(agentId: string, options: SpawnOptions): Promise<WorkerLink> {
    const worker = await this.#factory(agentId, options);
    this.#starting.set(worker, agentId);
    try {
      const link = await linkWhenReady(worker);
      if (this.#starting.has(worker)) return link;
      await discard(link);
      throw new Error("This task was closed while it was starting.");
    } finally {
      this.#starting.delete(worker);
    }
  }

  /** Ends the workers that are still starting, of one job or of all. Their launches fail. */
  async cancel(agentId?: string): Promise<void> {
    const workers = [...this.#starting]
      .filter(([, id]) => agentId === undefined || id === agentId)
      .map(([worker]) => worker);
    for (const worker of workers) this.#starting.delete(worker);
    await Promise.all(workers.map((worker) => worker.dispose()));
  }
}

/** Detaches a worker's listeners and ends its process. */
export async function discard({ worker, unsubscribe }: WorkerLink): Promise<void> {
  unsubscribe();
  await worker.dispose();
}
