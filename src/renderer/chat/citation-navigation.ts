import {
  classifyDocument,
  resolveViewerKind,
  usesEngineView,
  type ViewerKind,
} from "@kyr/agent-protocol/documents.ts";
import { waitForLayoutMotion } from "@kyr/agent-ui/chat/chat-overlay-slot.tsx";
import type { FocusedCitation } from "@kyr/agent-ui/chat/markdown/citation-contexts.ts";
import type { ConversationCitation } from "@kyr/agent-ui/chat/markdown/conversation-citations.ts";
import { errorMessage } from "@kyr/agent-ui/lib/error-message.ts";
import type { CitationPassage, CitationTarget } from "@kyr/desktop-protocol/records.ts";
import type { DeskFile } from "@kyr/desktop-protocol/results.ts";
import { showsCurrent } from "../canvas/canvas.ts";
import { expandCanvas, openDocument, openFile } from "../canvas/canvas-operations.ts";
import { panelError, selectedCanvas, topDocument } from "../canvas/canvas-store.ts";
import { beginChoice, enterDocument, latestChoice } from "../canvas/document-keyboard.ts";
import { onScreen } from "../canvas/on-screen.ts";
import { showCitation, showCitationOnceLoaded } from "../canvas/viewer-mount.ts";
import { deskNow } from "../desk/desk-activity.ts";
import { deskRoot } from "../desk/desk-listing.ts";
import { workspaceDocumentPath } from "../desk/desk-state.ts";
import { deskFor, showDeskAt } from "../desk/use-desk.ts";
import { pushToast, reportAs } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { createStore } from "../shared/store.ts";
import { setChatPresentation } from "./chat-presentation.ts";
import {
  activateCitation,
  citationsOnScreen,
  resolveCitationPresentation,
  targetOf,
  unverifiedCitation,
} from "./citation-records.ts";

/** One navigation from a citation to the cited place. */
interface Navigation {
  agentId: string;
  docPath: string;
  readOnly: boolean;
  /** The person clicked a citation of a file that exists. */
  clicked: boolean;
  /** False once the person has chosen something else or another job is selected. */
  isCurrent(): boolean;
}

/** The citation that the selected job's chat scrolls to and marks. Each request has a new `requestId`. */
export const focusedCitation = createStore<FocusedCitation | undefined>(undefined);

const focusRequests = createStore(0);

// The chat scrolls once for a request, not again each time the person comes back to the job.
selectedAgentId.subscribe(() => focusedCitation.set(undefined));

interface NavigationOptions {
  /** The person did not click the citation itself. */
  unprompted?: boolean;
  /** For what opens by itself: it supersedes no click, and stops as soon as this is false. */
  isWanted?: () => boolean;
}

/** Shows a cited place that the person has chosen, and takes them into its document. */
export function followCitation(
  target: CitationPassage,
  citedPath: string,
  options?: Pick<NavigationOptions, "unprompted">,
): void {
  void enterDocument(handleCitationClick(target, citedPath, options));
}

/** Shows a cited place of the selected job: a folder on the desk, a document on the canvas. */
export async function handleCitationClick(
  target: CitationPassage,
  citedPath: string,
  { unprompted = false, isWanted }: NavigationOptions = {},
): Promise<void> {
  const agentId = selectedAgentId.get();
  if (agentId === undefined) return;
  const isLatest = isWanted ? latestChoice() : await beginChoice();
  const openPath = topDocument.get()?.docPath;
  const isCurrent = () => isLatest() && selectedAgentId.get() === agentId && isWanted?.() !== false;

  const file = await desktop().fsExists(agentId, citedPath).catch(reportAs("fsExists"));
  if (!file || !isCurrent()) return;
  const docPath = (file.exists && file.path) || citedPath;
  if (file.exists && file.kind === "dir") return revealDirectory(agentId, docPath);

  activateCitation(target, agentId, docPath);
  const readOnly = file.exists && file.readOnly === true;
  const clicked = file.exists && !unprompted;
  // The person may close or leave the document before the place in it is shown.
  const isStillWanted = () =>
    isCurrent() && (openPath !== docPath || topDocument.get()?.docPath === docPath);
  const navigation = { agentId, docPath, readOnly, clicked, isCurrent: isStillWanted };
  try {
    await openCitedDocument(target, navigation);
  } catch (error) {
    if (isStillWanted()) panelError.set(errorMessage(error));
  }
}

/** Opens a citation that was chosen on the desk, and points it out in the chat. */
export function openDeskCitation(citation: ConversationCitation): void {
  focusInChat(citation);
  followCitation(targetOf(citation), citation.path);
}

/** Opens a file of the desk, at its first citation if it has one. */
export function openDeskFile({ path, name }: DeskFile): void {
  const { passages, citations } = deskNow.get();
  const first = passages.get(path)?.[0] ?? citations.get(path)?.[0];
  if (first) followCitation(targetOf(first), path, { unprompted: true });
  else void enterDocument(openFile(path, classifyDocument(name)));
}

/** Turns to one of the citations of the document on screen. */
export function selectCitationOnScreen(index: number): void {
  const [citation, entry] = [citationsOnScreen.get()?.citations[index], topDocument.get()];
  if (citation && entry) void handleCitationClick(targetOf(citation), entry.docPath);
}

/** Docks the chat at the reply that holds the active citation of the document on screen. */
export function showCitingReply(): void {
  const shown = citationsOnScreen.get();
  if (!shown) return;
  setChatPresentation("docked");
  focusInChat(shown.citations[shown.activeIndex]!, true);
}

/** Opens a link of a document. One to a document that the app can show comes back as an event. */
export function handleOpenExternalLink(target: string): void {
  desktop().openExternalLink(target, selectedAgentId.get()).catch(reportAs("openExternalLink"));
}

async function openCitedDocument(target: CitationPassage, navigation: Navigation): Promise<void> {
  const { agentId, docPath, isCurrent } = navigation;
  const presentation = await resolveCitationPresentation(target, agentId, docPath);
  if (!isCurrent()) return;
  const docKind = classifyDocument(docPath);
  const viewerKind = resolveViewerKind(docPath, docKind);
  const explain = () => {
    if (navigation.clicked && isCurrent()) explainMissingPlace(presentation, viewerKind);
  };

  if (showsCurrent(topDocument.get(), docPath)) {
    const shown = await showInMountedViewer(presentation, viewerKind, navigation);
    if (!isCurrent()) return;
    if (shown) {
      deskFor.set(undefined);
      return explain();
    }
  }
  const onShown = () => {
    showCitationOnceLoaded(presentation);
    panelError.set(undefined);
    explain();
  };
  const { readOnly } = navigation;
  await openDocument(agentId, docPath, docKind, { readOnly, onShown, isWanted: isCurrent });
}

/** Shows the place in the viewer of the document on top. Resolves to false if none has mounted yet. */
async function showInMountedViewer(
  presentation: CitationTarget,
  viewerKind: ViewerKind,
  { isCurrent }: Navigation,
): Promise<boolean> {
  if (selectedCanvas.get()?.collapsed) {
    // A folded viewer stays mounted, but can't scroll to a place until it has its size again.
    expandCanvas();
    await waitForLayoutMotion(document.body);
    if (!isCurrent()) return false;
  }
  if (usesEngineView(viewerKind)) {
    panelError.set(undefined);
    return desktop().showViewerCitation(presentation);
  }
  const viewer = onScreen.get()?.viewer;
  if (viewer) showCitation(viewer, presentation);
  return viewer !== undefined;
}

/** Tells of a citation that names no place in its document, or one that can't be found again. */
function explainMissingPlace(presentation: CitationTarget, viewerKind: ViewerKind): void {
  const { block, lines, rects, pointer, blockText, textOnPage } = presentation;
  const hasPlace = rects.length > 0 || (lines ?? pointer ?? blockText ?? textOnPage) !== undefined;
  if (hasPlace || !usesEngineView(viewerKind)) return;
  const isPdf = viewerKind === "pdf";
  if (block === undefined) {
    pushToast({
      kind: "info",
      title: "This citation names a page, not a passage",
      body: isPdf
        ? "The document opens on that page with nothing highlighted."
        : "The document opens at its start: this editor cannot turn to a page.",
    });
  } else if (unverifiedCitation.get() === undefined) {
    pushToast({
      kind: "info",
      title: "The cited passage could not be found again",
      body: isPdf
        ? "The document may have changed since the answer. It opens on the cited page, without the passage marked."
        : "The document may have changed since the answer. You are not taken to the passage: search for its words.",
    });
  }
}

function revealDirectory(agentId: string, docPath: string): void {
  const root = deskRoot.get();
  if (root === undefined) return;
  const folder = docPath.replace(/(?<!\/)\/+$/, "");
  const isRoot = folder === "" || folder === "." || folder === root;
  const directory = isRoot ? "" : workspaceDocumentPath(folder, root);
  if (directory === null) {
    pushToast({
      kind: "error",
      title: `The desk cannot show ${docPath}`,
      body: "That folder is hidden, or outside this task's folder.",
    });
    return;
  }
  showDeskAt(agentId, directory);
  expandCanvas();
}

function focusInChat(citation: ConversationCitation, takesKeyboard = false): void {
  if (selectedAgentId.get() === undefined) return;
  focusRequests.update((count) => count + 1);
  focusedCitation.set({ ...citation, requestId: focusRequests.get(), takesKeyboard });
}
