import { type CanvasContext, isCanvasOnScreen } from "@kyr/desktop-protocol/records.ts";

type DocumentContext = Extract<CanvasContext, { kind: "document" }>;

/** What each job's canvas shows, as the main page last reported it. */
export interface CanvasContextRegistry {
  get(agentId: string): CanvasContext | null;
  /** The documents, as they are now, that the person sees in native viewers. */
  documentsInView(): DocumentContext[];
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
    documentsInView: () => [...contexts.values()].filter(isDocumentInView),
    set(agentId, context) {
      if (context) contexts.set(agentId, context);
      else contexts.delete(agentId);
    },
    resetForNewWindow: () => contexts.clear(),
  };
}

function isDocumentInView(context: CanvasContext): context is DocumentContext {
  if (context.kind !== "document" || context.version !== undefined) return false;
  return ["pdf", "inkwright"].includes(context.viewerKind) && isCanvasOnScreen(context);
}
