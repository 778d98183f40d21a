import { classifyDocument, type DocumentKind } from "@kyr/agent-protocol/documents.ts";
import type {
  CanvasEntry,
  CanvasTab,
  ChatPresentation,
  DocumentEntry,
  JobCanvas,
} from "@kyr/agent-ui/viewer/shared/canvas.ts";
import type { MountReport } from "@kyr/agent-ui/viewer/shared/mounted.ts";
import type { CanvasTabSummary, ChatPart } from "@kyr/desktop-protocol/records.ts";

/**
 * Pure operations on the jobs' canvases. An operation that changes nothing returns its argument,
 * so that an unchanged result is recognised by identity.
 */

/** The canvas of every job that has one, by job id. */
export type Canvases = ReadonlyMap<string, JobCanvas>;

const TAB_ID_LENGTH = 8;

/** Returns eight random base-36 digits. */
export function newTabId(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(TAB_ID_LENGTH));
  return Array.from(bytes, (byte) => (byte % 36).toString(36)).join("");
}

/** An expanded canvas with the entry on its only tab, and the chat docked. */
function newCanvas(entry: CanvasEntry): JobCanvas {
  const tab = { id: newTabId(), entry };
  return { tabs: [tab], activeTabId: tab.id, collapsed: false, chat: "docked", unread: false };
}

/** The tab on top. Throws when the record is inconsistent. */
export function activeTab(canvas: JobCanvas): CanvasTab {
  const tab = canvas.tabs.find(({ id }) => id === canvas.activeTabId);
  if (tab) return tab;
  throw new Error(
    `canvas: activeTabId "${canvas.activeTabId}" does not name any of this task's own tabs.`,
  );
}

/** The entry of the tab on top; none without a canvas. */
export function topEntryOf(canvas: JobCanvas | undefined): CanvasEntry | undefined {
  return canvas && activeTab(canvas).entry;
}

/** The entry of the tab on top, when that is a document. */
export function topDocumentOf(canvas: JobCanvas | undefined): DocumentEntry | undefined {
  const entry = topEntryOf(canvas);
  return entry?.kind === "document" ? entry : undefined;
}

/** Replaces the entry of the tab on top. */
function updateActiveTab(
  canvas: JobCanvas,
  update: (entry: CanvasEntry) => CanvasEntry,
): JobCanvas {
  const active = activeTab(canvas);
  const entry = update(active.entry);
  if (entry === active.entry) return canvas;
  return { ...canvas, tabs: canvas.tabs.map((tab) => (tab === active ? { ...tab, entry } : tab)) };
}

/** Whether the entry shows the current file at this path, and not a historical version. */
export function showsCurrent(entry: CanvasEntry | undefined, docPath: string): boolean {
  return entry?.kind === "document" && entry.docPath === docPath && entry.version === undefined;
}

/** Sets a job's canvas; null removes it. */
export function setCanvas(canvases: Canvases, agentId: string, canvas: JobCanvas | null): Canvases {
  if (canvas) return new Map(canvases).set(agentId, canvas);
  if (!canvases.has(agentId)) return canvases;
  const rest = new Map(canvases);
  rest.delete(agentId);
  return rest;
}

/** Updates a job's canvas, if it has one. An update that returns null removes it. */
export function mapCanvas(
  canvases: Canvases,
  agentId: string,
  update: (canvas: JobCanvas) => JobCanvas | null,
): Canvases {
  const canvas = canvases.get(agentId);
  if (!canvas) return canvases;
  const updated = update(canvas);
  return updated === canvas ? canvases : setCanvas(canvases, agentId, updated);
}

/** The mount report for a document that is opened: it is kept when the document is already on top. */
function mountForReopen(existingTop: CanvasEntry | undefined, docPath: string): MountReport {
  const isOnTop = existingTop?.kind === "document" && showsCurrent(existingTop, docPath);
  return isOnTop ? existingTop.mount : { known: false };
}

/** The tabs as the agent sees them. */
export function summarizeTabs(canvas: JobCanvas): CanvasTabSummary[] {
  return canvas.tabs.map(({ id, entry }) => ({
    id,
    shows:
      entry.kind === "document"
        ? { kind: "document", docPath: entry.docPath }
        : { kind: "page", title: entry.page.title },
  }));
}

/** Folds the canvas to a strip, or unfolds it. */
export function withCollapsed(canvas: JobCanvas, collapsed: boolean): JobCanvas {
  return canvas.collapsed === collapsed ? canvas : { ...canvas, collapsed };
}

/** Floating or hiding the chat expands the canvas, and showing the chat marks it read. */
export function withChat(state: JobCanvas, chat: ChatPresentation): JobCanvas {
  if (state.chat === chat) return state;
  return {
    ...state,
    chat,
    collapsed: chat === "docked" && state.collapsed,
    unread: chat === "hidden" && state.unread,
  };
}

/** Whether the agent waits for the person to answer one of these parts. */
function awaitsDecision(parts: readonly ChatPart[]): boolean {
  return parts.some((part) => part.kind === "permission" && part.resolved !== true);
}

/** New chat parts mark a hidden chat unread, or bring it forward when they await a decision. */
export function noticeActivity(state: JobCanvas, parts: readonly ChatPart[]): JobCanvas {
  if (state.chat !== "hidden") return state;
  if (awaitsDecision(parts)) return withChat(state, "overlay");
  return state.unread ? state : { ...state, unread: true };
}

/** Shows the entry on a new last tab of the job's canvas, which is created or expanded for it. */
export function openCanvasTab(canvases: Canvases, agentId: string, entry: CanvasEntry): Canvases {
  const canvas = canvases.get(agentId);
  const opened = canvas ? withCollapsed(appendTab(canvas, entry), false) : newCanvas(entry);
  return setCanvas(canvases, agentId, opened);
}

function appendTab(canvas: JobCanvas, entry: CanvasEntry): JobCanvas {
  const tab = { id: newTabId(), entry };
  return { ...canvas, tabs: [...canvas.tabs, tab], activeTabId: tab.id };
}

/** Activates a tab that shows the entry's current file, and appends one when there is none. */
function placeLinkedDocument(canvas: JobCanvas, entry: DocumentEntry): JobCanvas {
  if (showsCurrent(activeTab(canvas).entry, entry.docPath)) return canvas;
  const showing = canvas.tabs.find((tab) => showsCurrent(tab.entry, entry.docPath));
  return showing ? { ...canvas, activeTabId: showing.id } : appendTab(canvas, entry);
}

/** Adds a tab behind the one on top, unless one shows the file already. */
export function withTabBehind(canvas: JobCanvas, document: DocumentToOpen): JobCanvas {
  if (canvas.tabs.some(({ entry }) => showsCurrent(entry, document.docPath))) return canvas;
  const { activeTabId } = canvas;
  return { ...appendTab(canvas, documentEntry(document, { known: false })), activeTabId };
}

/** A file to show on a canvas. */
export interface DocumentToOpen {
  readonly docPath: string;
  /** By default the kind of the path. */
  readonly docKind?: DocumentKind;
  readonly readOnly?: boolean;
}

function documentEntry(
  { docPath, docKind = classifyDocument(docPath), readOnly }: DocumentToOpen,
  mount: MountReport,
): DocumentEntry {
  return { kind: "document", docPath, docKind, ...(readOnly && { readOnly }), mount };
}

/** Brings the current file to the top of the job's canvas, which is created or expanded for it. */
export function showDocument(
  canvases: Canvases,
  agentId: string,
  document: DocumentToOpen,
): Canvases {
  const canvas = canvases.get(agentId);
  const entry = documentEntry(document, mountForReopen(topEntryOf(canvas), document.docPath));
  if (!canvas) return setCanvas(canvases, agentId, newCanvas(entry));
  return mapCanvas(canvases, agentId, () =>
    withCollapsed(placeLinkedDocument(canvas, entry), false),
  );
}

/**
 * Removes a tab; the left neighbour takes the place of the active one. Returns null when it was the
 * only tab, and throws when there is no such tab.
 */
export function removeCanvasTab(state: JobCanvas, tabId: string): JobCanvas | null {
  const index = state.tabs.findIndex(({ id }) => id === tabId);
  if (index < 0) {
    const ids = state.tabs.map(({ id }) => id).join(", ");
    throw new Error(`no tab "${tabId}" on this canvas; its tabs are ${ids}`);
  }
  const tabs = state.tabs.toSpliced(index, 1);
  const neighbour = tabs[Math.max(index - 1, 0)];
  if (!neighbour) return null;
  const activeTabId = tabId === state.activeTabId ? neighbour.id : state.activeTabId;
  return { ...state, tabs, activeTabId };
}

/** Records which revision is on screen, if the tab on top still shows this document and version. */
export function withMount(
  canvas: JobCanvas,
  { docPath, version }: Pick<DocumentEntry, "docPath" | "version">,
  mount: MountReport,
): JobCanvas {
  return updateActiveTab(canvas, (entry) =>
    entry.kind === "document" && entry.docPath === docPath && entry.version === version
      ? { ...entry, mount }
      : entry,
  );
}

/** Loads the document or page on top again. */
export function withReload(canvas: JobCanvas): JobCanvas {
  return updateActiveTab(canvas, (entry) => {
    if (entry.kind === "document") return { ...entry, reload: (entry.reload ?? 0) + 1 };
    return { ...entry, page: { ...entry.page, version: entry.page.version + 1 } };
  });
}

/** Shows a revision of the document on top, or its current file. */
export function withVersion(canvas: JobCanvas, version: number | undefined): JobCanvas {
  const top = topDocumentOf(canvas);
  if (!top) return canvas;
  const { version: _, ...current } = top;
  const entry: DocumentEntry =
    version === undefined ? { ...current, mount: { known: false } } : { ...current, version };
  return updateActiveTab(canvas, () => entry);
}
