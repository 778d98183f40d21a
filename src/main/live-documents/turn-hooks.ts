import type { ViewerKind } from "@kyr/agent-protocol/documents.ts";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import {
  type CanvasContext,
  isCanvasMounted,
  isCanvasOnScreen,
} from "@kyr/desktop-protocol/records.ts";
import type { OpenDocumentState } from "@kyr/desktop-protocol/results.ts";
import type { ViewerAttention } from "@kyr/desktop-protocol/viewer-attention.ts";

/** The agent reads these kinds from disk; the others it reaches in their viewers. */
const FLUSHED_KINDS: readonly ViewerKind[] = ["markdown", "text"];

type CanvasLookup = (agentId: string) => CanvasContext | null;

/** Creates the step before a turn that saves the text which the person is editing for this job. */
export function createTurnFlush(deps: {
  canvasContext: CanvasLookup;
  dirtyOnScreen(): Promise<OpenDocumentState | null>;
  saveOnScreen(): Promise<void>;
}): (agentId: string) => Promise<void> {
  return async (agentId) => {
    const context = currentDocumentOf(deps.canvasContext(agentId));
    if (!context || !isCanvasMounted(context) || !FLUSHED_KINDS.includes(context.viewerKind))
      return;
    if (!(await deps.dirtyOnScreen())?.dirty) return;
    await deps.saveOnScreen().catch((cause) => {
      const problem = describeError(cause).replace(/\.$/, "");
      throw new Error(`${problem}, so your message wasn't sent.`, { cause });
    });
  };
}

/** Creates the step that asks what the person points at in this job's document. It never rejects. */
export function createTurnAttention(deps: {
  canvasContext: CanvasLookup;
  attentionOnScreen(): Promise<ViewerAttention | null>;
}): (agentId: string) => Promise<ViewerAttention | null> {
  return async (agentId) => {
    const context = currentDocumentOf(deps.canvasContext(agentId));
    if (!context || !isCanvasOnScreen(context)) return null;
    return deps.attentionOnScreen().catch(() => null);
  };
}

/** The context, if it shows a document as it is now and not a historical version. */
function currentDocumentOf(context: CanvasContext | null) {
  return context?.kind === "document" && context.version === undefined ? context : undefined;
}
