import type { CanvasContext } from "@kyr/desktop-protocol/records.ts";

/** What each job's canvas shows, as the main page last reported it. */
export interface CanvasContextRegistry {
  get(agentId: string): CanvasContext | null;
  /** Null removes the job's entry. */
  set(agentId: string, context: CanvasContext | null): void;
  /** Forgets every job's context, because the page that reported them is gone. */
  resetForNewWindow(): void;
}

/** Creates an empty registry. */
export function createCanvasContextRegistry(): CanvasContextRegistry {
  const contexts = new Map<string, CanvasContext>();
  return {
    get: (agentId) => contexts.get(agentId) ?? null,
    set(agentId, context) {
      if (context) contexts.set(agentId, context);
      else contexts.delete(agentId);
    },
    resetForNewWindow: () => contexts.clear(),
  };
}
