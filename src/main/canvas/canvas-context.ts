import { isViewOnlyFormat } from "@kyr/agent-protocol/documents.ts";
import { type CanvasContext, isCanvasOnScreen } from "@kyr/desktop-protocol/records.ts";

type DocumentContext = Extract<CanvasContext, { kind: "document" }>;

/** What each job's canvas shows, as the main page last reported it. */
export interface CanvasContextRegistry {
  get(agentId: string): CanvasContext | null;
  /** The documents that the person can change in native viewers now, or once those have loaded. */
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
  const { docPath, viewerKind, editable } = context;
  // Until its viewer has loaded, or failed to, nothing is reported.
  const isReadOnly = isViewOnlyFormat(docPath) || editable === false;
  return ["pdf", "inkwright"].includes(viewerKind) && !isReadOnly && isCanvasOnScreen(context);
}
