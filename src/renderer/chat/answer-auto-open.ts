import type { ChatMessage } from "@kyr/desktop-protocol/records.ts";
import { selectedCanvas, topDocument } from "../canvas/canvas-store.ts";
import { deskRoot } from "../desk/desk-listing.ts";
import { latestAnswer, singleDocumentAnswerCitation } from "../desk/desk-state.ts";
import { isReadingBehind } from "../desk/read-messages.ts";
import { reportAs } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { chatMessages, selectedAgent, selectedAgentId } from "../shared/selection.ts";
import { stopAll, watch } from "../shared/store.ts";
import { handleCitationClick } from "./citation-navigation.ts";
import { targetOf } from "./citation-records.ts";

/**
 * Opens the document of an answer that cites only one. This happens once for each answer that
 * finishes while on screen, and never when the job already has a canvas or the person has closed the
 * document meanwhile. Returns the function that stops it.
 */
export function startAnswerAutoOpen(): () => void {
  let awaitedJob: string | undefined;
  /** The documents that have been on the canvas since the answer was begun. */
  let shown = new Set<string>();
  const noteShown = () => {
    const document = topDocument.get();
    if (document) shown.add(document.docPath);
  };
  const check = () => {
    const agent = selectedAgent.get();
    if (awaitedJob !== agent?.id) awaitedJob = undefined;
    if (agent?.state === "working" || agent?.state === "needs-input") {
      if (awaitedJob === undefined) shown = new Set();
      awaitedJob = agent.id;
      noteShown();
      return;
    }
    if (!agent || awaitedJob === undefined) return;
    if (latestAnswer(chatMessages.get()).some(isStreaming) || isReadingBehind.get()) return;
    awaitedJob = undefined;
    if (agent.state === "idle") void openSingleDocument(agent.id, shown);
  };
  return stopAll(
    topDocument.subscribe(noteShown),
    watch(selectedAgent, check),
    chatMessages.subscribe(check),
    isReadingBehind.subscribe(check),
  );
}

async function openSingleDocument(agentId: string, shown: ReadonlySet<string>): Promise<void> {
  const citation = singleDocumentAnswerCitation(chatMessages.get(), deskRoot.get());
  if (!citation) return;
  const { path } = citation;
  const isWanted = () =>
    selectedAgentId.get() === agentId && !selectedCanvas.get() && !shown.has(path);
  if (!isWanted()) return;
  const file = await desktop().fsExists(agentId, path).catch(reportAs("fsExists"));
  if (!file?.exists || file.kind !== "file" || !isWanted()) return;
  await handleCitationClick(targetOf(citation), path, { unprompted: true, isWanted });
}

function isStreaming({ parts }: ChatMessage): boolean {
  return parts.some((part) => part.kind === "text" && part.streaming);
}
