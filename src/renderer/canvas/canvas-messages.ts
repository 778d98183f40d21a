import { classifyDocument } from "@kyr/agent-protocol/documents.ts";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { CanvasPage } from "@kyr/agent-ui/viewer/shared/canvas.ts";
import {
  CANVAS_ERROR_MESSAGE_MAX_LENGTH,
  CANVAS_SUBMIT_MAX_NOTES_PER_PAGE,
  CANVAS_SUBMIT_MAX_RUNS_PER_PAGE,
  type CanvasMessage,
  type CanvasReply,
  type CanvasSubmitMessage,
} from "@kyr/desktop-protocol/canvas-messages.ts";
import type { CanvasPageViewer } from "@kyr/desktop-protocol/records.ts";
import { guardPageUntilPressed } from "@kyr/node-kit/press-guard.ts";
import { reportAs, reportIpcError } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { createStore, derive, type Store, watch } from "../shared/store.ts";
import { resolveCanvasOpenDocument } from "./canvas-links.ts";
import { openDocument } from "./canvas-operations.ts";
import { panelError, topEntry } from "./canvas-store.ts";
import { pageViewers } from "./context-announcer.ts";
import {
  dropSentFields,
  fieldsAtSubmission,
  giveBackFields,
  keepFields,
  savedFields,
  sentFields,
} from "./page-fields.ts";

/** What the app does with the messages of a canvas page, whose script it does not trust. */

const SUBMIT_LIMITS = {
  run: CANVAS_SUBMIT_MAX_RUNS_PER_PAGE,
  note: CANVAS_SUBMIT_MAX_NOTES_PER_PAGE,
};

/**
 * How many messages of each type (links, errors, viewers) a page may send while it stays on top.
 */
const FLOOD_LIMIT = 200;

type Counts = ReadonlyMap<string, number>;

/** By page id and mode, for the life of the window. */
const submissionCounts = createStore<Counts>(new Map());

/** By message type, of the page on top. */
const messageCounts = createStore<Counts>(new Map());

const topPageId = derive([topEntry], (entry) =>
  entry?.kind === "page" ? entry.page.pageId : undefined,
);

/** Withdraws the viewers of a page that has left the screen. Returns the function that stops it. */
export function startPagePruning(): () => void {
  return watch(topPageId, (onTop) => {
    messageCounts.set(new Map());
    for (const [pageId, { agentId }] of pageViewers.get()) {
      if (pageId === onTop) continue;
      setPageViewers(pageId, agentId, []);
      desktop().withdrawCanvasViewer(agentId, pageId, null).catch(reportAs("withdrawCanvasViewer"));
    }
  });
}

/**
 * Acts on a message of the page on screen, and resolves to the reply if there is one. The page id in
 * the message itself is ignored.
 */
export function handleCanvasMessage(
  message: CanvasMessage,
  page: CanvasPage,
): Promise<CanvasReply | undefined> | undefined {
  if (message.type === "canvas:resize") return;
  const isWithinLimit = () => countUpTo(FLOOD_LIMIT, messageCounts, message.type);
  if (message.type === "canvas:error") {
    if (isWithinLimit()) panelError.set(message.message);
    return;
  }
  const agentId = selectedAgentId.get();
  if (agentId === undefined) return;
  switch (message.type) {
    case "canvas:ready":
      return savedFields(agentId, page);
    case "canvas:fields":
      keepFields(agentId, page, message.fields);
      break;
    case "canvas:submit":
      return submit(agentId, page, message);
    case "canvas:open-document":
      if (isWithinLimit()) void followLink(agentId, page, message.href);
      break;
    case "canvas:viewer-announced":
      if (isWithinLimit())
        announceViewer(agentId, page, { docPath: message.docPath, kind: message.kind });
      break;
    case "canvas:viewer-withdrawn":
      withdrawViewer(agentId, page, message.docPath);
      break;
    default:
      throw new Error(`unhandled CanvasMessage type: ${JSON.stringify(message satisfies never)}`);
  }
}

/** Counts one more under the key. Returns false instead when the count has reached the limit. */
function countUpTo(limit: number, counts: Store<Counts>, key: string): boolean {
  const count = counts.get().get(key) ?? 0;
  if (count < limit) counts.update((all) => new Map(all).set(key, count + 1));
  return count < limit;
}

async function submit(
  agentId: string,
  page: CanvasPage,
  submission: CanvasSubmitMessage,
): Promise<CanvasReply> {
  const { mode, trigger, payload } = submission;
  const filled = fieldsAtSubmission(agentId, page, submission);
  const sent = sentFields(filled, submission);
  const limit = SUBMIT_LIMITS[mode];
  if (!countUpTo(limit, submissionCounts, `${page.pageId} ${mode}`)) {
    panelError.set(
      `This page has made ${limit} "${mode}" submissions and is now refused. Close it if it is not stopping.`,
    );
    return giveBackFields(agentId, page, filled);
  }
  panelError.set(undefined);
  const { pageId, title: pageTitle, sourceFile } = page;
  const origin = { pageId, pageTitle, ...(sourceFile !== undefined && { sourceFile }) };
  try {
    await desktop().submitFromCanvas(agentId, { ...origin, mode, trigger, payload });
    return dropSentFields(agentId, page, sent);
  } catch (error) {
    reportIpcError("submitFromCanvas", error);
    return giveBackFields(agentId, page, filled);
  }
}

async function followLink(agentId: string, page: CanvasPage, href: string): Promise<void> {
  // The first link that opens takes the page off the screen, so a burst of them opens one tab.
  const isOnTop = () => topPageId.get() === page.pageId;
  try {
    const linked = resolveCanvasOpenDocument(href).document.documentId;
    panelError.set(undefined);
    const file = await desktop().fsExists(agentId, linked);
    const readOnly = file.exists && file.readOnly;
    if (!isOnTop()) return;
    const path = (file.exists && file.path) || linked;
    // The page may have followed the link by itself, while the person goes on clicking in it.
    const options = { readOnly, isWanted: isOnTop, onShown: guardPageUntilPressed };
    void openDocument(agentId, path, classifyDocument(path), options);
  } catch (error) {
    // The message quotes the link, which may be of any length.
    if (isOnTop()) panelError.set(describeError(error).slice(0, CANVAS_ERROR_MESSAGE_MAX_LENGTH));
  }
}

function announceViewer(agentId: string, page: CanvasPage, viewer: CanvasPageViewer): void {
  const { pageId } = page;
  const others = viewersOf(pageId).filter(({ docPath }) => docPath !== viewer.docPath);
  setPageViewers(pageId, agentId, [...others, viewer]);
  desktop()
    .announceCanvasViewer(agentId, pageId, viewer)
    .catch((error) => {
      withdrawViewer(agentId, page, viewer.docPath);
      if (topPageId.get() === pageId) panelError.set(describeError(error));
    });
}

function withdrawViewer(agentId: string, { pageId }: CanvasPage, docPath: string): void {
  const viewers = viewersOf(pageId);
  const others = viewers.filter((viewer) => viewer.docPath !== docPath);
  if (others.length === viewers.length) return;
  setPageViewers(pageId, agentId, others);
  desktop().withdrawCanvasViewer(agentId, pageId, docPath).catch(reportAs("withdrawCanvasViewer"));
}

function viewersOf(pageId: string): readonly CanvasPageViewer[] {
  return pageViewers.get().get(pageId)?.viewers ?? [];
}

function setPageViewers(pageId: string, agentId: string, viewers: CanvasPageViewer[]): void {
  const records = new Map(pageViewers.get());
  if (viewers.length > 0) records.set(pageId, { agentId, viewers });
  else records.delete(pageId);
  pageViewers.set(records);
}
