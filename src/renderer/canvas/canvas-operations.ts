import type { DocumentKind } from "@kyr/agent-protocol/documents.ts";
import type { JobCanvas } from "@kyr/agent-ui/viewer/shared/canvas.ts";
import { deskFor } from "../desk/use-desk.ts";
import { reportAs } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { selectedAgentId } from "../shared/selection.ts";
import {
  removeCanvasTab,
  showDocument,
  showsCurrent,
  topDocumentOf,
  topEntryOf,
  withChat,
  withCollapsed,
  withMount,
  withReload,
  withTabBehind,
  withVersion,
} from "./canvas.ts";
import { openDocumentUnmountsADocument } from "./canvas-requests.ts";
import { canvases, selectedCanvas, updateCanvas } from "./canvas-store.ts";
import { withDirtyCheckThen } from "./dirty-check.ts";
import { reloadInNewViewer } from "./disk-reload.ts";
import { beginChoice, countChoice, isTextWaiting } from "./document-keyboard.ts";
import { onScreen } from "./on-screen.ts";

/** What the person does with a canvas. */

interface OpenOptions {
  readonly readOnly?: boolean | undefined;
  /** Runs as soon as the document is on top. */
  readonly onShown?: () => void;
  /** False once the document isn't to be opened any more. */
  readonly isWanted?: () => boolean;
  /** False once the person has chosen something else. The document then gets a tab behind that. */
  readonly isLatest?: () => boolean;
}

/**
 * Shows a document on a job's canvas and tells the agent, unless what would leave the screen keeps its
 * unsaved edits. Resolves when that is decided.
 */
export async function openDocument(
  agentId: string,
  docPath: string,
  docKind: DocumentKind,
  { readOnly = false, onShown, isWanted = () => true, isLatest = () => true }: OpenOptions = {},
): Promise<void> {
  const open = () => {
    if (!isWanted()) return;
    const opened = { docPath, docKind, readOnly };
    if (!isLatest()) return updateCanvas(agentId, (canvas) => withTabBehind(canvas, opened));
    if (!showsCurrent(topEntryOf(canvases.get().get(agentId)), docPath)) {
      desktop().notifyCanvasOpened(agentId, docPath).catch(reportAs("notifyCanvasOpened"));
    }
    canvases.update((all) => showDocument(all, agentId, opened));
    if (agentId === selectedAgentId.get()) retryFailedLoading();
    onShown?.();
  };
  const request = { agentId, docPath };
  const displaces = openDocumentUnmountsADocument(canvases.get(), selectedAgentId.get(), request);
  if (displaces) await withDirtyCheckThen(open);
  else open();
  // Earlier, it would show the document before this one, which might get what is typed now.
  if (isWanted() && isLatest()) deskFor.set(undefined);
}

/** Lays the selected job's desk over its documents, or takes it away from them. */
export async function toggleDesk(): Promise<void> {
  const agentId = selectedAgentId.get();
  if (deskFor.get() === agentId) return deskFor.set(undefined);
  const isLatest = await beginChoice();
  if (isLatest()) deskFor.set(agentId);
}

/** Shows a document that the person has chosen. */
export async function openFile(
  path: string,
  kind: DocumentKind,
  { agentId = selectedAgentId.get(), readOnly }: { agentId?: string; readOnly?: boolean } = {},
): Promise<void> {
  if (agentId === undefined) return;
  const isLatest = isTextWaiting() ? await beginChoice() : countChoice();
  await openDocument(agentId, path, kind, { readOnly, isLatest });
}

/** Closes a tab of the selected job. The canvas goes away with its last tab. */
export async function closeTab(tabId: string): Promise<void> {
  const remove = (canvas: JobCanvas) =>
    hasTab(canvas, tabId) ? removeCanvasTab(canvas, tabId) : canvas;
  if (selectedCanvas.get()?.activeTabId === tabId) await withDirtyCheck(remove);
  else updateCanvas(selectedAgentId.get(), remove);
}

/** Closes the selected job's tab on top, if there is one. */
export async function closeActiveTab(): Promise<void> {
  const activeTabId = selectedCanvas.get()?.activeTabId;
  if (activeTabId !== undefined) await closeTab(activeTabId);
}

/** Brings a tab of the selected job to the top, unless the person chooses something else while a save is awaited. */
export async function selectTab(tabId: string): Promise<void> {
  const isLatest = await beginChoice();
  if (selectedCanvas.get()?.activeTabId === tabId) {
    retryFailedLoading();
    return;
  }
  // The agent may close the tab while the person is being asked.
  await withDirtyCheck((canvas) =>
    isLatest() && hasTab(canvas, tabId) ? { ...canvas, activeTabId: tabId } : canvas,
  );
}

/** Loads the document on screen again if it could not be opened: its file may be back. */
function retryFailedLoading(): void {
  if (onScreen.get()?.hasFailedToLoad) updateCanvas(selectedAgentId.get(), withReload);
}

/**
 * Shows a revision of the PDF on top, or without one its current file. Choosing the shown one loads it
 * afresh.
 */
export function selectVersion(version: number | undefined): void {
  const activeTabId = selectedCanvas.get()?.activeTabId;
  if (topDocumentOf(selectedCanvas.get())?.version === version) {
    void withDirtyCheckThen(() => void reloadInNewViewer());
    return;
  }
  void withDirtyCheck((canvas) =>
    canvas.activeTabId === activeTabId ? withVersion(canvas, version) : canvas,
  );
}

/** Unfolds the selected job's canvas. */
export function expandCanvas(): void {
  updateCanvas(selectedAgentId.get(), (canvas) => withCollapsed(canvas, false));
}

/** Docks the selected job's chat and folds its canvas to a strip. */
export function collapseCanvas(): void {
  updateCanvas(selectedAgentId.get(), (canvas) => withCollapsed(withChat(canvas, "docked"), true));
}

/** Notes the revision that a save or a restore has given a job's document, if that is on top. */
export function recordFileChange(
  agentId: string,
  change: { docPath: string; version: number },
): void {
  const { docPath, version } = change;
  updateCanvas(agentId, (canvas) => withMount(canvas, { docPath }, { known: true, version }));
}

/** Drops the canvas of a job that was removed. */
export function removeCanvas(agentId: string): void {
  updateCanvas(agentId, () => null);
}

function hasTab({ tabs }: JobCanvas, tabId: string): boolean {
  return tabs.some(({ id }) => id === tabId);
}

/** Updates the selected job's canvas, once its document may leave the screen. */
function withDirtyCheck(update: (canvas: JobCanvas) => JobCanvas | null): Promise<unknown> {
  const agentId = selectedAgentId.get();
  return withDirtyCheckThen(() => updateCanvas(agentId, update));
}
