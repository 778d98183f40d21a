import { withinTime } from "@kyr/node-kit/within-time.ts";
import type { JobWorkerCore } from "./job-worker-core.ts";
import type { ReplicaUpdate } from "./replica.ts";

/** The listeners for a worker's updates, faults and exit. */
export interface WorkerOwner {
  onUpdate(update: ReplicaUpdate): void;
  onFault(message: string): void;
  onExit(code: number | null): void;
}

/** A worker that is ready, with the handlers that were on it from the start. */
export interface WorkerLink {
  worker: JobWorkerCore;
  unsubscribe(): void;
  /**
   * Routes the worker's events to this owner from now on; returns the fault and exit that came
   * earlier.
   */
  bind(owner: WorkerOwner): { fault?: string; exit?: { code: number | null } };
}

/** How long a process may take to get ready. A long conversation is read in a few seconds. */
const READY_TIMEOUT_MS = 60_000;

/**
 * Waits until a worker that was just started is ready. When that fails, the worker is ended, and
 * its own fault message is thrown if it reported one.
 */
export async function linkWhenReady(
  worker: JobWorkerCore,
  timeoutMs = READY_TIMEOUT_MS,
): Promise<WorkerLink> {
  const missed: { fault?: string; exit?: { code: number | null } } = {};
  let owner: WorkerOwner = {
    onUpdate() {},
    onFault(fault) {
      missed.fault = fault;
    },
    onExit(code) {
      missed.exit = { code };
    },
  };
  const subscriptions = [
    worker.onUpdate((update) => owner.onUpdate(update)),
    worker.onFault((message) => owner.onFault(message)),
    worker.onExit((code) => owner.onExit(code)),
  ];
  const unsubscribe = () => {
    for (const remove of subscriptions) remove();
  };
  try {
    const late = `The harness was not ready within ${timeoutMs / 1000} seconds.`;
    await withinTime(worker.ready(), timeoutMs, late);
  } catch (cause) {
    unsubscribe();
    await worker.dispose();
    throw missed.fault === undefined ? cause : new Error(missed.fault, { cause });
  }
  return {
    worker,
    unsubscribe,
    bind(newOwner) {
      owner = newOwner;
      return missed;
    },
  };
}
