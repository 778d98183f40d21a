import { withinTime } from "@kyr/node-kit/within-time.ts";
import type { JobWorkerCore } from "./job-worker-core.ts";
import type { ReplicaUpdate } from "./replica.ts";

/** Whoever a worker's news is for. */
export interface WorkerOwner {
  onUpdate(update: ReplicaUpdate): void;
  onFault(message: string): void;
  onExit(code: number | null): void;
}

/** A worker that is ready, with the handlers that were on it from the start. */
export interface WorkerLink {
  worker: JobWorkerCore;
  unsubscribe(): void;
  /** Sends the worker's news to this owner from now on; returns what it missed. */
  bind(owner: WorkerOwner): { fault?: string; exit?: { code: number | null } };
}

/** How long a process may take to get ready. A long conversation is read in a few seconds. */
const READY_TIMEOUT_MS = 60_000;

/**
 * Waits until a worker that was just started is ready. A start that fails ends the worker, and tells
 * what the worker itself had to say about it.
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
