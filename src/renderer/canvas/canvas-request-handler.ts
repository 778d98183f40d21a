import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { CanvasHostRequest } from "@kyr/desktop-protocol/ipc.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { withCollapsed } from "./canvas.ts";
import {
  canvasToClose,
  closeTabResponse,
  closeTabUnmountsADocument,
  entryOnScreen,
  openDocumentUnmountsADocument,
  serveCanvasRequest,
} from "./canvas-requests.ts";
import { canvases, updateCanvas } from "./canvas-store.ts";
import { announcedContext } from "./context-announcer.ts";
import { withDirtyCheckThen, withEditsSavedThen } from "./dirty-check.ts";
import type { DirtyCheckOutcome } from "./on-screen.ts";

const OPEN_DOCUMENT = "the open document";

/** Serves one of the agent's canvas requests, once the document that it displaces may leave. */
export async function handleCanvasRequest(request: CanvasHostRequest): Promise<unknown> {
  const { agentId } = request;
  const [all, selected] = [canvases.get(), selectedAgentId.get()];
  if (request.op === "closeTab") {
    const { activeTabId } = canvasToClose(all, agentId);
    if (closeTabUnmountsADocument(all, selected, request)) {
      const outcome = await askAboutEdits(agentId);
      if (outcome === "kept")
        return closeTabResponse(false, canvasToClose(canvases.get(), agentId));
      assertEditsSettled(outcome, "the document on this tab", "closed");
    }
    return serve({ ...request, tabId: request.tabId ?? activeTabId });
  }
  if (request.op === "openDocument" && openDocumentUnmountsADocument(all, selected, request)) {
    const outcome = await askAboutEdits(agentId);
    assertEditsSettled(outcome, OPEN_DOCUMENT, "opened");
  }
  // The main process waits only seconds for a render, too short to ask the person.
  if (request.op === "render" && entryOnScreen(all, selected, agentId)) {
    let reason: string | undefined;
    const noteReason = (error: unknown) => {
      reason = describeError(error);
    };
    const outcome = await withEditsSavedThen(() => {}, noteReason);
    assertEditsSettled(outcome, OPEN_DOCUMENT, "shown", reason);
  }
  return serve(request);
}

/** Works on the canvases as they are now, which may be long after the request arrived. */
function serve(request: CanvasHostRequest): unknown {
  const served = serveCanvasRequest(canvases.get(), selectedAgentId.get(), request, {
    documentContext: announcedContext(request.agentId),
  });
  canvases.set(served.canvases);
  return served.response;
}

function askAboutEdits(agentId: string): Promise<DirtyCheckOutcome> {
  const bringIntoView = () => updateCanvas(agentId, (canvas) => withCollapsed(canvas, false));
  return withDirtyCheckThen(() => {}, bringIntoView);
}

function assertEditsSettled(
  outcome: DirtyCheckOutcome,
  subject: string,
  action: string,
  reason?: string,
): void {
  if (outcome === "kept") {
    throw new Error(`the person kept ${subject}'s unsaved edits, so nothing was ${action}`);
  }
  if (outcome === "refused") {
    throw new Error(
      `${subject} changed on disk since it was opened, so its edits were not saved and nothing was ${action}; the person is being asked which version to keep`,
    );
  }
  if (outcome === "failed") {
    const refusal = `could not confirm whether ${subject} has unsaved edits, so nothing was ${action}`;
    throw new Error(reason ? `${refusal}: ${reason}` : refusal);
  }
}
