import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { CanvasHostRequest } from "@kyr/desktop-protocol/ipc.ts";
import { guardPageUntilPressed } from "@kyr/node-kit/press-guard.ts";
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
import { takeKeyboard } from "./document-keyboard.ts";
import type { DirtyCheckOutcome } from "./on-screen.ts";
import { isPersonAtWork, waitForPause } from "./person-pause.ts";

const OPEN_DOCUMENT = "the open document";

/** Serves one of the agent's canvas requests, once what it displaces may leave. */
export async function handleCanvasRequest(request: CanvasHostRequest): Promise<unknown> {
  const { agentId } = request;
  const [all, selected] = [canvases.get(), selectedAgentId.get()];
  if (request.op === "closeTab") {
    const { activeTabId } = canvasToClose(all, agentId);
    if (closeTabUnmountsADocument(all, selected, request)) {
      const displaced = { subject: "the document on this tab", action: "closed" };
      const outcome = await settleInPause(agentId, displaced, () => askAboutEdits(agentId));
      if (outcome === "kept")
        return closeTabResponse(false, canvasToClose(canvases.get(), agentId));
      assertEditsSettled(outcome, displaced);
    }
    return serve({ ...request, tabId: request.tabId ?? activeTabId });
  }
  if (request.op === "openDocument" && openDocumentUnmountsADocument(all, selected, request)) {
    const displaced = { subject: OPEN_DOCUMENT, action: "opened" };
    assertEditsSettled(
      await settleInPause(agentId, displaced, () => askAboutEdits(agentId)),
      displaced,
    );
  }
  if (request.op === "render" && entryOnScreen(all, selected, agentId)) {
    await makeWayForPage(request);
  }
  return serve(request);
}

/** A request to show a page. */
type RenderRequest = Extract<CanvasHostRequest, { op: "render" }>;

/** By job and page, the pages that appear once the person has answered about the edits in their place. */
const waitingPages = new Map<string, Map<string, RenderRequest>>();

/**
 * Saves the edits on screen before a page takes their place. The main process waits only seconds for a page,
 * too short for the person to answer. So the agent is refused when they have to be asked, and the page
 * appears after their answer.
 */
async function makeWayForPage(request: RenderRequest): Promise<void> {
  const { agentId, pageId } = request;
  const displaced = { subject: OPEN_DOCUMENT, action: "shown" };
  let reason: string | undefined;
  const noteReason = (error: unknown) => {
    reason = describeError(error);
  };
  if (!waitingPages.has(agentId)) {
    const outcome = await settleInPause(agentId, displaced, () =>
      withEditsSavedThen(() => {}, noteReason),
    );
    if (outcome !== "kept") return assertEditsSettled(outcome, displaced, reason);
    if (!waitingPages.has(agentId)) void showAfterAnswer(agentId, displaced);
  }
  waitingPages.get(agentId)?.set(pageId, request);
  throw new Error(
    "the person is being asked whether to save the open document's edits first; the page appears when they agree, so don't show it again",
  );
}

async function showAfterAnswer(agentId: string, displaced: Displaced): Promise<void> {
  const pages = new Map<string, RenderRequest>();
  waitingPages.set(agentId, pages);
  try {
    // The agent has its answer, and counts on the page.
    const ask = () => askAboutEdits(agentId, Infinity);
    const outcome = await settleInPause(agentId, displaced, ask, Infinity);
    if (outcome === "proceeded") for (const page of pages.values()) serve(page);
  } finally {
    waitingPages.delete(agentId);
  }
}

/** What a request takes off the screen, and what it does, as its refusal names them. */
interface Displaced {
  subject: string;
  action: string;
}

/** Settles the edits on screen once the person pauses, and again if they go on working meanwhile. */
async function settleInPause(
  agentId: string,
  { subject, action }: Displaced,
  settle: () => Promise<DirtyCheckOutcome>,
  longestWaitMs?: number,
): Promise<DirtyCheckOutcome> {
  for (;;) {
    if (!(await waitForPause(agentId, longestWaitMs))) {
      throw new Error(
        `the person is typing in ${subject}, so nothing was ${action}; try again later`,
      );
    }
    // The person may have turned to another task, where nothing leaves the screen.
    if (selectedAgentId.get() !== agentId) return "proceeded";
    const outcome = await settle();
    if (selectedAgentId.get() !== agentId) continue;
    if (outcome !== "proceeded") return outcome;
    if (!(await isPersonAtWork(agentId))) {
      await takeKeyboard();
      return outcome;
    }
  }
}

/** Works on the canvases as they are now, which may be long after the request arrived. */
function serve(request: CanvasHostRequest): unknown {
  const { agentId } = request;
  const shown = () => entryOnScreen(canvases.get(), selectedAgentId.get(), agentId)?.kind;
  const before = shown();
  const served = serveCanvasRequest(canvases.get(), selectedAgentId.get(), request, {
    documentContext: announcedContext(agentId),
  });
  canvases.set(served.canvases);
  // A page or script of the agent can have the person click at the very place where the chat appears now.
  const now = shown();
  if (before && before !== now && now !== "page") guardPageUntilPressed();
  return served.response;
}

function askAboutEdits(agentId: string, longestWaitMs?: number): Promise<DirtyCheckOutcome> {
  return withDirtyCheckThen(
    () => {},
    async () => {
      if (!(await waitForPause(agentId, longestWaitMs))) return false;
      if (selectedAgentId.get() !== agentId) return false;
      updateCanvas(agentId, (canvas) => withCollapsed(canvas, false));
      return true;
    },
  );
}

function assertEditsSettled(
  outcome: DirtyCheckOutcome,
  { subject, action }: Displaced,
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
